/* What one run of this script gathers. */
var warnings = [];
var stats = { comps: 0, layers: 0, keys: 0, masks: 0, shapes: 0, media: 0, missing: 0, baked: 0, expr: 0 };
var items = {};
var compObjs = {};
var compRecs = {};
var folder = null;
var mediaDir = null;
var diag = { fileName: "", scriptDirs: [], picked: false };
var missingList = [];
var missingWhy = {};

function msg(failure) {
  if (failure && failure.message) {
    return String(failure.message);
  }
  return String(failure);
}

function warn(text) {
  warnings.push(text);
}

/* Optional settings: some versions refuse them. */
function attempt(work) {
  try {
    work();
    return true;
  } catch (failure) {
    return false;
  }
}
