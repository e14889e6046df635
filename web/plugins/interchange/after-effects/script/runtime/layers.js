var MODES = {
  add: MaskMode.ADD,
  subtract: MaskMode.SUBTRACT,
  intersect: MaskMode.INTERSECT,
  none: MaskMode.NONE
};
var PLACEHOLDER = [0.8, 0.1, 0.1];

function side(length) {
  return Math.max(1, Math.round(length));
}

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
    if (!compObjs[rec.comp]) {
      throw new Error("thieu bo cuc long");
    }
    return comp.layers.add(compObjs[rec.comp]);
  }
  return items[rec.media] ? comp.layers.add(items[rec.media]) : addPlaceholder(comp, rec);
}

function setParagraph(doc, text) {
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
  if (!(text.strokeWidth > 0)) {
    doc.applyStroke = false;
    return;
  }
  doc.applyStroke = true;
  doc.strokeColor = text.stroke;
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
    source.setValue(doc);
  } catch (failure) {
    warn('Không đặt được định dạng chữ cho "' + rec.name + '": ' + msg(failure));
  }
}

/* The layer begins before it ends at every moment. */
function setSpan(layer, start, end) {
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
  attempt(function () {
    var box = layer.sourceRectAtTime(0, false);
    off = [box.left + box.width / 2, box.top + box.height / 2];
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
  var around = parent ? parent.off : [0, 0];
  setProp(group.property("ADBE Anchor Point"), xf.anchor, shifted(entry.off), "spatial", "diem neo");
  setProp(group.property("ADBE Position"), xf.pos, shifted(around), "spatial", "vi tri");
  setProp(group.property("ADBE Scale"), xf.scale, ident, "multi", "ti le");
  setProp(group.property("ADBE Rotate Z"), xf.rotation, ident, "single", "xoay");
  setProp(group.property("ADBE Opacity"), xf.opacity, ident, "single", "do mo");
}

function shapeFrom(path, closed, off) {
  var shape = new Shape();
  var vertices = [];
  var inTangents = [];
  var outTangents = [];
  for (var i = 0; i + 5 < path.length; i += 6) {
    vertices.push([path[i] + off[0], path[i + 1] + off[1]]);
    inTangents.push([path[i + 2], path[i + 3]]);
    outTangents.push([path[i + 4], path[i + 5]]);
  }
  shape.vertices = vertices;
  shape.inTangents = inTangents;
  shape.outTangents = outTangents;
  shape.closed = closed;
  return shape;
}

function pathMaker(closed, off) {
  return function (path) {
    return shapeFrom(path, closed, off);
  };
}

/* References to siblings end whenever one of them is added or moved: they are looked up by name each time. */
function childNamed(parent, match, name) {
  for (var i = 1; i <= parent.numProperties; i++) {
    var child = parent.property(i);
    if (child.matchName === match && child.name === name) {
      return child;
    }
  }
  throw new Error('khong thay "' + name + '"');
}

/* `wanted`: match name and name of each child. */
function arrange(parent, wanted) {
  for (var k = 0; k < wanted.length; k++) {
    var child = childNamed(parent, wanted[k][0], wanted[k][1]);
    if (child.propertyIndex !== k + 1) {
      child.moveTo(k + 1);
    }
  }
}

function addMask(entry, rec) {
  var mask = entry.ae.property("ADBE Mask Parade").addProperty("ADBE Mask Atom");
  mask.name = rec.name;
  mask.maskMode = MODES[rec.mode] || MaskMode.ADD;
  mask.inverted = rec.inv;
  setProp(
    mask.property("ADBE Mask Shape"),
    rec.path,
    pathMaker(rec.closed, entry.off),
    "shape",
    'duong dan mat na "' + rec.name + '"'
  );
  setProp(mask.property("ADBE Mask Feather"), rec.feather, twice, "pair", "lam mo mat na");
  setProp(mask.property("ADBE Mask Opacity"), rec.opacity, ident, "single", "do mo mat na");
  setProp(mask.property("ADBE Mask Offset"), rec.expansion, ident, "single", "mo rong mat na");
  stats.masks++;
}

function applyMasks(entry) {
  var masks = entry.rec.masks || [];
  var made = [];
  for (var i = 0; i < masks.length; i++) {
    try {
      addMask(entry, masks[i]);
      made.push(["ADBE Mask Atom", masks[i].name]);
    } catch (failure) {
      warn('Không tạo được mặt nạ "' + masks[i].name + '" tren "' + entry.rec.name + '": ' + msg(failure));
    }
  }
  var arranged = attempt(function () {
    arrange(entry.ae.property("ADBE Mask Parade"), made);
  });
  if (made.length && !arranged) {
    warn('Không sắp xếp được thứ tự mặt nạ trên "' + entry.rec.name + '"');
  }
}

function added(parade, match) {
  var effect = null;
  if (match) {
    attempt(function () {
      effect = parade.addProperty(match);
    });
  }
  return effect;
}

function parameterOf(effect, rec) {
  var found = null;
  attempt(function () {
    found = effect.property(rec.match);
  });
  if (!found && rec.alt) {
    attempt(function () {
      found = effect.property(rec.alt);
    });
  }
  return found;
}

function applyEffect(entry, parade, rec) {
  var effect = added(parade, rec.match) || added(parade, rec.fallback);
  if (!effect) {
    warn('Khong them duoc hieu ung "' + (rec.name || rec.match) + '" cho "' + entry.rec.name + '"');
    return;
  }
  if (rec.name) {
    attempt(function () {
      effect.name = rec.name;
    });
  }
  for (var i = 0; i < rec.props.length; i++) {
    var label = rec.props[i].alt || rec.props[i].match;
    var prop = parameterOf(effect, rec.props[i]);
    if (prop) {
      setProp(prop, rec.props[i].rec, ident, "single", label);
    } else {
      warn('Khong tim thay "' + label + '" trong hieu ung cua "' + entry.rec.name + '"');
    }
  }
}

function applyEffects(entry) {
  var effects = entry.rec.effects || [];
  if (!effects.length) {
    return;
  }
  var parade = entry.ae.property("ADBE Effect Parade");
  if (!parade) {
    warn('Khong mo duoc Effect Parade cua "' + entry.rec.name + '"');
    return;
  }
  for (var i = 0; i < effects.length; i++) {
    applyEffect(entry, parade, effects[i]);
  }
}

function applyAudio(entry) {
  var rec = entry.rec;
  var layer = entry.ae;
  try {
    if (!layer.hasAudio) {
      return;
    }
    if (rec.muted) {
      layer.audioEnabled = false;
    }
    if (rec.audio) {
      var levels = layer.property("ADBE Audio Group").property("ADBE Audio Levels");
      setProp(levels, rec.audio, twice, "pair", "am luong");
    }
  } catch (failure) {
    warn('Không đặt được âm thanh của "' + rec.name + '": ' + msg(failure));
  }
}
