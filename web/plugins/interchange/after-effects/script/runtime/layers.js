/**
 * Creates the After Effects layers for exported records and, in a later pass, writes their
 * transforms. `createLayer` adds the source that fits the record's kind, formats it, sets its time
 * span and returns an entry with the record, the layer and an offset between the two coordinate
 * origins. Masks, effects, parenting and mattes work on these entries. `applyTransform` needs the
 * parent's entry as well, so it runs after the layers of the composition exist.
 */
var PLACEHOLDER = [0.8, 0.1, 0.1];

/**
 * Solids need whole sides of at least one pixel: 0.3 becomes 1 and 99.6 becomes 100.
 */
function side(length) {
  return Math.max(1, Math.round(length));
}

/**
 * Keeps the layer's name and place in the stack when its media could not be imported. The reason
 * recorded by `miss` goes into the layer's comment.
 */
function addPlaceholder(comp, rec) {
  var layer = comp.layers.addSolid(PLACEHOLDER, rec.name, 640, 360, 1);
  attempt(function () {
    layer.label = 1;
    layer.comment = "THIEU MEDIA (hinh giu cho mau do): " + (missingWhy[rec.media] || "khong co tep");
  });
  return layer;
}

function addSource(comp, rec) {
  if (rec.kind === "solid") {
    return comp.layers.addSolid(rec.color, rec.name, side(rec.w), side(rec.h), 1);
  }
  if (rec.kind === "null") {
    return comp.layers.addNull();
  }
  if (rec.kind === "text") {
    return comp.layers.addText(rec.text.text);
  }
  if (rec.kind === "shape") {
    return comp.layers.addShape();
  }
  if (rec.kind === "precomp") {
    // A composition that could not be created has no entry here. The error is caught in
    // `createLayers`, which warns and goes on with the next layer.
    if (!compObjs[rec.comp]) {
      throw new Error("thieu bo cuc long");
    }
    return comp.layers.add(compObjs[rec.comp]);
  }
  return items[rec.media] ? comp.layers.add(items[rec.media]) : addPlaceholder(comp, rec);
}

function setParagraph(doc, text) {
  // Bold Impact is thickened artificially because its name lacks "bold", while "Arial-BoldMT" is
  // left alone. Each setting below has its own `attempt`, so a refused one doesn't stop the
  // others.
  var bold = text.bold && !/bold/i.test(text.font);
  var italic = text.italic && !/italic/i.test(text.font);
  /* The font's own face is there already where its name says so. */
  attempt(function () {
    doc.fauxBold = bold;
  });
  attempt(function () {
    doc.fauxItalic = italic;
  });
  attempt(function () {
    doc.justification = ParagraphJustification.CENTER_JUSTIFY;
    if (text.align === "left") {
      doc.justification = ParagraphJustification.LEFT_JUSTIFY;
    }
    if (text.align === "right") {
      doc.justification = ParagraphJustification.RIGHT_JUSTIFY;
    }
  });
  attempt(function () {
    doc.autoLeading = false;
  });
  attempt(function () {
    doc.leading = text.leading;
  });
  attempt(function () {
    doc.tracking = 0;
  });
}

/* Half of the line lies below the letters. */
function setOutline(doc, text) {
  // The negated comparison also catches a missing width and NaN.
  if (!(text.strokeWidth > 0)) {
    doc.applyStroke = false;
    return;
  }
  doc.applyStroke = true;
  doc.strokeColor = text.stroke;
  // An outline of 3 is set as 6: the fill covers the inner half, and 3 remain visible outside the
  // letters.
  doc.strokeWidth = 2 * text.strokeWidth;
  attempt(function () {
    doc.strokeOverFill = false;
  });
}

function formatText(layer, rec) {
  var text = rec.text;
  try {
    var source = layer.property("ADBE Text Properties").property("ADBE Text Document");
    var doc = source.value;
    doc.text = text.text;
    doc.fontSize = text.size;
    doc.applyFill = true;
    doc.fillColor = text.color;
    var known = attempt(function () {
      doc.font = text.font;
    });
    if (!known) {
      warn('Font "' + text.font + '" khong co: dung font mac dinh');
    }
    setParagraph(doc, text);
    setOutline(doc, text);
    // The document read above is a separate value; the changes reach the layer only through this
    // call.
    source.setValue(doc);
  } catch (failure) {
    warn('Không đặt được định dạng chữ cho "' + rec.name + '": ' + msg(failure));
  }
}

/* The layer begins before it ends at every moment. */
function setSpan(layer, start, end) {
  // To move a span of 0–10 to 12–15, the end must go first, since a start of 12 would lie behind
  // the old end. For 2–5 the start goes first.
  if (start >= layer.outPoint) {
    layer.outPoint = end;
    layer.inPoint = start;
  } else {
    layer.inPoint = start;
    layer.outPoint = end;
  }
}

/* The point of the layer there that stands for the middle of the layer here. */
function middleOf(layer, rec) {
  var off = [0, 0];
  if (rec.kind === "shape") {
    return off;
  }
  if (rec.kind !== "text") {
    return [layer.width / 2, layer.height / 2];
  }
  // For text the offset is the distance between the centre of the measured box and the exported
  // middle of the letters. A box with left -50, top -40, width 100 and height 50 and a middle of
  // [0, 0] gives [0, -15]. If measuring fails, the offset stays zero.
  attempt(function () {
    var box = layer.sourceRectAtTime(0, false);
    var letters = rec.text.middle || off;
    off = [box.left + box.width / 2 - letters[0], box.top + box.height / 2 - letters[1]];
  });
  return off;
}

function setSwitches(layer, rec) {
  attempt(function () {
    layer.enabled = rec.enabled;
  });
  if (rec.label) {
    attempt(function () {
      layer.label = rec.label;
    });
  }
  if (rec.shy) {
    attempt(function () {
      layer.shy = true;
    });
  }
}

function createLayer(comp, rec) {
  var layer = addSource(comp, rec);
  var lost = rec.kind === "footage" && !items[rec.media];
  if (rec.kind === "text") {
    formatText(layer, rec);
  }
  layer.name = rec.name;
  if (rec.adjustment) {
    var adjusts = attempt(function () {
      layer.adjustmentLayer = true;
    });
    if (!adjusts) {
      warn('Khong dat duoc adjustmentLayer cho "' + rec.name + '"');
    }
  }
  // A layer that starts at 5 and skips 2 seconds of its source gets start time 3. This comes
  // before `setSpan` because moving the start time also moves the in and out points. A placeholder
  // has no source time to align.
  if (rec.hasSource && !lost) {
    attempt(function () {
      layer.startTime = rec.start - rec.srcOffset;
    });
  }
  setSpan(layer, rec.start, rec.start + rec.dur);
  setSwitches(layer, rec);
  stats.layers++;
  return { rec: rec, ae: layer, off: rec.noVisual ? [0, 0] : middleOf(layer, rec) };
}

function applyTransform(entry, parent) {
  var xf = entry.rec.xf;
  if (!xf) {
    return;
  }
  var group = entry.ae.transform;
  // The anchor lies in the layer's own coordinates and takes its own offset. The position lies in
  // the parent's coordinates and takes the parent's offset, or none without a parent.
  var around = parent ? parent.off : [0, 0];
  setProp(group.property("ADBE Anchor Point"), xf.anchor, shifted(entry.off), "spatial", "diem neo");
  setProp(group.property("ADBE Position"), xf.pos, shifted(around), "spatial", "vi tri");
  setProp(group.property("ADBE Scale"), xf.scale, ident, "multi", "ti le");
  setProp(group.property("ADBE Rotate Z"), xf.rotation, ident, "single", "xoay");
  setProp(group.property("ADBE Opacity"), xf.opacity, ident, "single", "do mo");
}
