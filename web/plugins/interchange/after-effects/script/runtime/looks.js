/**
 * Puts masks, effects and audio levels on layers that were already created. Each part takes a
 * layer's entry, adds or finds the After Effects properties and hands the exported values to
 * `setProp` with a converter. Masks are put in order after creation, and effects are looked up
 * under several names because versions differ. Failures of single masks, effects or parameters
 * become warnings, so the rest of the layer is still imported.
 */
var MODES = {
  add: MaskMode.ADD,
  subtract: MaskMode.SUBTRACT,
  intersect: MaskMode.INTERSECT,
  none: MaskMode.NONE
};

/**
 * A path is a flat list with six numbers for each vertex: position, incoming tangent, outgoing
 * tangent. The offset is added to positions only, since tangents are relative to their vertex. An
 * incomplete group at the end is ignored: 13 numbers give two vertices.
 */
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

/**
 * Fixes the closing and the offset, so that `setProp` gets a converter that needs only the path.
 */
function pathMaker(closed, off) {
  return function (path) {
    return shapeFrom(path, closed, off);
  };
}

/* References to siblings end whenever one of them is added or moved: they are looked up by name each time. */
function childNamed(parent, match, name) {
  // Property groups count from 1, not 0.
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
    // Places are settled from the first to the last, so a move never disturbs the children already
    // placed. Entry 0 belongs at index 1, and a child that is there already isn't moved.
    var child = childNamed(parent, wanted[k][0], wanted[k][1]);
    if (child.propertyIndex !== k + 1) {
      child.moveTo(k + 1);
    }
  }
}

function addMask(entry, rec) {
  var mask = entry.ae.property("ADBE Mask Parade").addProperty("ADBE Mask Atom");
  mask.name = rec.name;
  // A mode outside the table falls back to Add.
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
      // Reached only if the mask was finished. Listing one that doesn't exist would make
      // `childNamed` throw and end the sorting.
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

/**
 * Returns null for an empty name or a refused effect, which lets `applyEffect` try one name after
 * another.
 */
function added(parade, match) {
  var effect = null;
  if (match) {
    attempt(function () {
      effect = parade.addProperty(match);
    });
  }
  return effect;
}

/* Versions of an effect number its parameters otherwise: where the name is another one, the name tells which is meant. */
function parameterOf(effect, rec) {
  var number = /-\d+$/.exec(rec.match);
  function named(name) {
    var found = null;
    attempt(function () {
      found = name ? effect.property(name) : null;
    });
    return found;
  }
  var found = named(rec.match);
  // The match name counts at once only if the parameter's display name agrees. Otherwise the
  // display name decides, then the match name alone, and last the number joined to this effect's
  // own match name: "Old-0002" on an effect "New" is looked up as "New-0002".
  if (found && found.name === rec.alt) {
    return found;
  }
  return named(rec.alt) || found || named(number && effect.matchName + number[0]);
}

function applyEffect(entry, parade, rec) {
  // The first name that After Effects accepts wins: match name, fallback, then display name.
  var effect = added(parade, rec.match) || added(parade, rec.fallback) || added(parade, rec.name);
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
    // Layers without sound are left without a warning, as audio is applied to every created layer.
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
