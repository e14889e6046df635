/* How steep the curve is where it leaves a key and where it reaches the next one, against its average. */
var SLOPES = { ease: [0, 0], easeIn: [0, 2], easeOut: [2, 0] };
/**
 * With an influence of a third on both sides, time runs evenly along the Bezier curve and the two
 * slopes alone give its shape: 0 and 0 make 3u² − 2u³, 0 and 2 make u².
 */
var INFLUENCE = 33.3333;
/**
 * Two keys at the same time would make speeds divide by 0; this is the least time it reckons with.
 */
var SHORTEST = 0.000000001;

function ident(value) {
  return value;
}

function twice(value) {
  return [value, value];
}

function shifted(by) {
  return function (value) {
    return [value[0] + by[0], value[1] + by[1]];
  };
}

function isEased(name) {
  return SLOPES.hasOwnProperty(name);
}

/**
 * A linear stretch needs slopes too when the key's other side is eased: 1 is the average speed,
 * which keeps it straight.
 */
function seg(name) {
  return isEased(name) ? SLOPES[name] : [1, 1];
}

function typeOut(name) {
  if (name === "hold") {
    return KeyframeInterpolationType.HOLD;
  }
  return isEased(name) ? KeyframeInterpolationType.BEZIER : KeyframeInterpolationType.LINEAR;
}

/**
 * Holding belongs to the key that a stretch leaves, so the key after a hold is reached as linear.
 */
function typeIn(name) {
  return isEased(name) ? KeyframeInterpolationType.BEZIER : KeyframeInterpolationType.LINEAR;
}

/**
 * Speed in units per second at one end of a stretch: the average speed times the slope. A
 * "spatial" place has one speed along its path: from [30, 40] to [60, 0] in 2 seconds is 50
 * pixels, so slope 2 gives 50. The values come in before convert, which may therefore shift them
 * but not scale them.
 */
function speeds(mode, a, b, time, slope) {
  var dt = Math.max(SHORTEST, time);
  if (mode === "shape") {
    return [0];
  }
  if (mode === "spatial") {
    var dx = b[0] - a[0];
    var dy = b[1] - a[1];
    return [(slope * Math.sqrt(dx * dx + dy * dy)) / dt];
  }
  if (mode === "multi") {
    return [(slope * (b[0] - a[0])) / dt, (slope * (b[1] - a[1])) / dt];
  }
  var speed = (slope * (b - a)) / dt;
  return mode === "pair" ? [speed, speed] : [speed];
}

/**
 * A single speed is repeated for each entry, several are filled up with 0: [5, 7] for three
 * entries becomes 5, 7, 0.
 */
function mkEase(list, count) {
  var eases = [];
  for (var k = 0; k < count; k++) {
    var speed = k < list.length ? list[k] : 0;
    if (list.length === 1) {
      speed = list[0];
    }
    eases.push(new KeyframeEase(speed, INFLUENCE));
  }
  return eases;
}

/* How many entries a property wants, only trying tells. */
function setEase(prop, index, into, out) {
  var counts = into.length > 1 ? [into.length, 3, 2, 1] : [1, 2, 3];
  var last = null;
  for (var i = 0; i < counts.length; i++) {
    try {
      prop.setTemporalEaseAtKey(index, mkEase(into, counts[i]), mkEase(out, counts[i]));
      return;
    } catch (failure) {
      last = failure;
    }
  }
  throw last;
}

/* Lines between the places, as they are drawn in the editor. */
function straighten(prop, index) {
  attempt(function () {
    prop.setSpatialAutoBezierAtKey(index, false);
    prop.setSpatialContinuousAtKey(index, false);
  });
  var done = attempt(function () {
    prop.setSpatialTangentsAtKey(index, [0, 0, 0], [0, 0, 0]);
  });
  if (!done) {
    attempt(function () {
      prop.setSpatialTangentsAtKey(index, [0, 0], [0, 0]);
    });
  }
}

/**
 * The first key has no stretch before it and the last none after it, so the missing side copies
 * the other. A key that stands alone becomes linear.
 */
function shapeKey(prop, index, keys, q, mode) {
  var key = keys[q];
  var prev = q > 0 ? keys[q - 1] : null;
  var next = q < keys.length - 1 ? keys[q + 1] : null;
  var out = next ? typeOut(key.i) : null;
  var into = prev ? typeIn(prev.i) : out;
  if (into === null) {
    into = KeyframeInterpolationType.LINEAR;
  }
  if (out === null) {
    out = into;
  }
  if (!prev && out === KeyframeInterpolationType.HOLD) {
    into = KeyframeInterpolationType.LINEAR;
  }
  if (into === KeyframeInterpolationType.BEZIER || out === KeyframeInterpolationType.BEZIER) {
    var before = prev ? speeds(mode, prev.v, key.v, key.t - prev.t, seg(prev.i)[1]) : null;
    var after = next ? speeds(mode, key.v, next.v, next.t - key.t, seg(key.i)[0]) : null;
    // Both sides are Bezier while the eases are set, and the real types come last. A key between
    // an ease and a hold thus ends as Bezier in and hold out.
    prop.setInterpolationTypeAtKey(index, KeyframeInterpolationType.BEZIER, KeyframeInterpolationType.BEZIER);
    setEase(prop, index, before || after, after || before);
  }
  prop.setInterpolationTypeAtKey(index, into, out);
}

function applyKeys(prop, keys, convert, mode) {
  var indices = [];
  var q;
  for (q = 0; q < keys.length; q++) {
    prop.setValueAtTime(keys[q].t, convert(keys[q].v));
  }
  // Indices are looked up once all keys stand, since a key set later at an earlier time would move
  // them.
  for (q = 0; q < keys.length; q++) {
    indices.push(prop.nearestKeyIndex(keys[q].t));
  }
  stats.keys += keys.length;
  for (q = 0; q < keys.length; q++) {
    try {
      shapeKey(prop, indices[q], keys, q, mode);
    } catch (failure) {
      warn("Không đặt được easing cho keyframe (" + msg(failure) + ")");
    }
    if (mode === "spatial") {
      straighten(prop, indices[q]);
    }
  }
}

function applyExpression(prop, text, label) {
  var problem = "";
  try {
    prop.expression = text;
    prop.expressionEnabled = true;
    stats.expr++;
  } catch (failure) {
    warn("Không gán được biểu thức " + label + ": " + msg(failure));
    return;
  }
  // An expression can be accepted and still fail when it runs. It is then switched off, which
  // leaves the plain value, but it stays counted in stats.expr.
  attempt(function () {
    problem = String(prop.expressionError || "");
  });
  if (problem) {
    attempt(function () {
      prop.expressionEnabled = false;
    });
    warn("Biểu thức ở " + label + " bị lỗi trong AE: " + problem);
  }
}

function setProp(prop, rec, convert, mode, label) {
  if (!rec) {
    return;
  }
  try {
    if (rec.keys && rec.keys.length) {
      /* Places of shape groups have a path as well. */
      applyKeys(prop, rec.keys, convert, mode === "multi" && prop.isSpatial ? "spatial" : mode);
    } else if (rec.v !== undefined && rec.v !== null) {
      prop.setValue(convert(rec.v));
    }
  } catch (failure) {
    warn("Không đặt được " + label + ": " + msg(failure));
    return;
  }
  if (rec.expr) {
    applyExpression(prop, rec.expr, label);
  }
}
