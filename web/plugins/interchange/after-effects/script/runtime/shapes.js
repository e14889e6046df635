/**
 * Builds the contents of a shape layer from its record: groups, and in them paths, trim, stroke
 * and fill. applyShape makes the groups, applyShapeGroup fills and places one, and the values go
 * through setProp, which handles keys and expressions. Parts are made first and put in order
 * afterwards by arrange, which gets pairs of match name and name. Failures end up as warnings, so
 * one refused part does not stop the rest.
 */
var GROUP = "ADBE Vector Group";
var ABOVE_PREVIOUS = 2;

/**
 * Naming the group and listing it for arrange both go through here, so that the pair in the list
 * fits the group that was made.
 */
function groupName(rec) {
  return rec.name || "Nhom 1";
}

/* Makes one part of a group; what After Effects refuses is told, and the others are made all the same. */
function part(contents, match, name, complaint, fill) {
  try {
    // The result is a list of one pair or none, so that callers can join it to their own and a
    // refused part drops out of the order. Pairs are used because After Effects may invalidate
    // references to neighbours when such a group changes.
    var made = contents.addProperty(match);
    made.name = name;
    fill(made);
    return [[match, name]];
  } catch (failure) {
    warn(complaint + ": " + msg(failure));
    return [];
  }
}

function addPath(contents, rec, layerName) {
  var complaint = 'Không tạo được đường dẫn "' + rec.name + '" trên "' + layerName + '"';
  return part(contents, "ADBE Vector Shape - Group", rec.name, complaint, function (made) {
    var convert = pathMaker(rec.closed, [0, 0]);
    setProp(made.property("ADBE Vector Shape"), rec.path, convert, "shape", 'duong dan "' + rec.name + '"');
  });
}

function addTrim(contents, trim, layerName) {
  var complaint = 'Không tạo được Trim Paths trên "' + layerName + '"';
  return part(contents, "ADBE Vector Filter - Trim", "Trim Paths 1", complaint, function (made) {
    setProp(made.property("ADBE Vector Trim Start"), trim.start, ident, "single", "trim bat dau");
    setProp(made.property("ADBE Vector Trim End"), trim.end, ident, "single", "trim ket thuc");
    setProp(made.property("ADBE Vector Trim Offset"), trim.offset, ident, "single", "trim do lech");
  });
}

/**
 * Dash and gap do not exist in a new stroke; they must be added before they can take a value.
 */
function addDashes(made, stroke) {
  var dashes = made.property("ADBE Vector Stroke Dashes");
  dashes.addProperty("ADBE Vector Stroke Dash 1").setValue(stroke.dash);
  dashes.addProperty("ADBE Vector Stroke Gap 1").setValue(stroke.gap);
}

function addStroke(contents, stroke, layerName, overFill) {
  var complaint = 'Không tạo được Stroke trên "' + layerName + '"';
  return part(contents, "ADBE Vector Graphic - Stroke", "Stroke 1", complaint, function (made) {
    // The colour is a bare value in the record and is wrapped as { v } to suit setProp.
    setProp(made.property("ADBE Vector Stroke Color"), { v: stroke.color }, ident, "single", "mau vien");
    setProp(made.property("ADBE Vector Stroke Width"), stroke.width, ident, "single", "do day vien");
    setProp(made.property("ADBE Vector Stroke Opacity"), stroke.opacity, ident, "single", "do mo vien");
    made.property("ADBE Vector Stroke Line Cap").setValue(stroke.cap);
    made.property("ADBE Vector Stroke Line Join").setValue(stroke.join);
    // Set when there is both a trim and a fill. The stroke then stands below the fill in the list
    // and would otherwise be painted under it.
    if (overFill) {
      made.property("ADBE Vector Composite Order").setValue(ABOVE_PREVIOUS);
    }
    if (stroke.dash > 0) {
      addDashes(made, stroke);
    }
  });
}

function addFill(contents, fill, layerName) {
  var complaint = 'Không tạo được Fill trên "' + layerName + '"';
  return part(contents, "ADBE Vector Graphic - Fill", "Fill 1", complaint, function (made) {
    setProp(made.property("ADBE Vector Fill Color"), { v: fill.color }, ident, "single", "mau to");
    setProp(made.property("ADBE Vector Fill Opacity"), fill.opacity, ident, "single", "do mo to");
  });
}

/**
 * Anchor and position go in as "multi"; setProp turns that into "spatial" where the property has a
 * path. Scale has none and keeps a speed for each dimension.
 */
function placeGroup(group, xf, name) {
  var own = group.property("ADBE Vector Transform Group");
  var of = ' nhom "' + name + '"';
  setProp(own.property("ADBE Vector Anchor"), xf.anchor, ident, "multi", "diem neo" + of);
  setProp(own.property("ADBE Vector Position"), xf.pos, ident, "multi", "vi tri" + of);
  setProp(own.property("ADBE Vector Scale"), xf.scale, ident, "multi", "ti le" + of);
  setProp(own.property("ADBE Vector Rotation"), xf.rotation, ident, "single", "xoay" + of);
  setProp(own.property("ADBE Vector Group Opacity"), xf.opacity, ident, "single", "do mo" + of);
}

/* What lies below a trim is cut by it. Only lines are cut here: the fill then lies above it and is drawn first. */
function fillGroup(contents, rec, layerName) {
  var parts = [];
  for (var i = 0; i < rec.paths.length; i++) {
    parts = parts.concat(addPath(contents, rec.paths[i], layerName));
  }
  var trim = rec.trim ? addTrim(contents, rec.trim, layerName) : [];
  var stroke = rec.stroke ? addStroke(contents, rec.stroke, layerName, rec.trim && rec.fill) : [];
  var fill = rec.fill ? addFill(contents, rec.fill, layerName) : [];
  // The order from top to bottom: paths, fill, trim, stroke with a trim, and paths, stroke, fill
  // without one. Parts that are absent or were refused are empty lists and leave no gap.
  parts = rec.trim ? parts.concat(fill, trim, stroke) : parts.concat(stroke, fill);
  var arranged = attempt(function () {
    arrange(contents, parts);
  });
  if (!arranged) {
    warn('Không sắp xếp được nội dung hình trên "' + layerName + '"');
  }
}

function applyShapeGroup(layerRec, layer, rec) {
  var name = groupName(rec);
  var group = null;
  var contents = null;
  try {
    group = layer.property("ADBE Root Vectors Group").addProperty(GROUP);
    group.name = name;
    contents = group.property("ADBE Vectors Group");
  } catch (failure) {
    // Without a group there is nothing to fill, and null keeps it out of the list in applyShape. A
    // transform that fails further down is only told, and the group stays.
    warn('Không tạo được nhóm hình trên "' + layerRec.name + '": ' + msg(failure));
    return null;
  }
  fillGroup(contents, rec, layerRec.name);
  if (rec.xf) {
    try {
      placeGroup(group, rec.xf, name);
    } catch (failure) {
      warn('Không đặt được biến đổi nhóm "' + name + '" trên "' + layerRec.name + '": ' + msg(failure));
    }
  }
  if (rec.hidden) {
    attempt(function () {
      group.enabled = false;
    });
  }
  return group;
}

/* The group that lies on top here is the first one there. */
function applyShape(entry) {
  var shape = entry.rec.shape;
  if (!shape) {
    return;
  }
  // A shape without groups is treated as one group. It has no xf, so its transform is left
  // untouched.
  var only = {
    name: "Nhom 1",
    paths: shape.paths || [],
    fill: shape.fill,
    stroke: shape.stroke,
    trim: shape.trim
  };
  var groups = shape.groups && shape.groups.length ? shape.groups : [only];
  var made = [];
  // Runs from the last group to the first: of A, B, C the list becomes C, B, A, and C, which lies
  // on top in the editor, comes first.
  for (var i = groups.length - 1; i >= 0; i--) {
    if (applyShapeGroup(entry.rec, entry.ae, groups[i])) {
      made.push([GROUP, groupName(groups[i])]);
    }
  }
  var arranged = attempt(function () {
    arrange(entry.ae.property("ADBE Root Vectors Group"), made);
  });
  if (!arranged) {
    warn('Không sắp xếp được các nhóm hình trên "' + entry.rec.name + '"');
  }
  // Counts shape layers, not groups.
  stats.shapes++;
}
