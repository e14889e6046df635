/* Pictures a second; compositions take no more. */
var FASTEST = 99;

/**
 * Gives undefined both for an empty id and for a layer that could not be created, so callers need
 * just one check.
 */
function entryOf(comp, id) {
  return id ? compRecs[comp.id][id] : undefined;
}

/* Calls `work` for each layer that was made: the top one first, or the bottom one. */
function eachEntry(comp, work, upwards) {
  var count = comp.layers.length;
  for (var k = 0; k < count; k++) {
    // `comp` is the exported record here, not the After Effects composition. The order therefore
    // comes from the data and isn't affected by matte copies added to the real one.
    var rec = comp.layers[upwards ? count - 1 - k : k];
    var entry = entryOf(comp, rec.id);
    if (entry) {
      work(entry, rec);
    }
  }
}

/**
 * Compositions that failed in `createComp` are left out of all later passes. `work` gets the
 * record first and the created composition second.
 */
function eachComp(work) {
  for (var i = 0; i < DATA.comps.length; i++) {
    if (compObjs[DATA.comps[i].id]) {
      work(DATA.comps[i], compObjs[DATA.comps[i].id]);
    }
  }
}

function createComp(rec) {
  var comp = null;
  try {
    // A project with 120 frames per second gets 99. Pixels are square.
    comp = app.project.items.addComp(rec.name, rec.w, rec.h, 1, rec.dur, Math.min(FASTEST, rec.fps));
  } catch (failure) {
    warn('Không tạo được bố cục "' + rec.name + '": ' + msg(failure));
    return;
  }
  attempt(function () {
    comp.bgColor = rec.bg;
  });
  attempt(function () {
    comp.parentFolder = folder;
  });
  if (rec.wa) {
    attempt(function () {
      comp.workAreaStart = rec.wa[0];
      comp.workAreaDuration = rec.wa[1];
    });
  }
  // Registered only once the composition exists. `addSource` finds nested compositions here, and
  // `eachComp` uses it to decide what to work on.
  compObjs[rec.id] = comp;
  compRecs[rec.id] = {};
  stats.comps++;
}

/* Every new layer comes on top, so the lowest one is made first. */
function createLayers(rec, comp) {
  for (var k = rec.layers.length - 1; k >= 0; k--) {
    var layer = rec.layers[k];
    try {
      // The entry is stored only if the layer was completed, and the error is caught inside the
      // loop so that the other layers are still made.
      compRecs[rec.id][layer.id] = createLayer(comp, layer);
    } catch (failure) {
      warn('Không tạo được lớp "' + layer.name + '" trong "' + rec.name + '": ' + msg(failure));
    }
  }
}

function setParent(entry, parent) {
  if (!parent) {
    warn('Không tìm thấy lớp cha của "' + entry.rec.name + '"');
    return;
  }
  try {
    // This method leaves the child's transform values as they are, whereas assigning `parent`
    // recalculates them to keep the layer in place. `setProperties` runs later and writes the
    // exported values in both cases.
    if (entry.ae.setParentWithJump) {
      entry.ae.setParentWithJump(parent.ae);
    } else {
      entry.ae.parent = parent.ae;
    }
  } catch (failure) {
    warn('Không đặt được lớp cha cho "' + entry.rec.name + '": ' + msg(failure));
  }
}

function setParents(comp) {
  eachEntry(comp, function (entry, rec) {
    if (rec.parent) {
      setParent(entry, entryOf(comp, rec.parent));
    }
  });
}

function addComment(entry) {
  attempt(function () {
    // A placeholder already carries the reason for its missing media, so the exported comment goes
    // on a new line below it.
    var before = entry.ae.comment;
    entry.ae.comment = before ? before + "\n" + entry.rec.comment : entry.rec.comment;
  });
}

function setProperties(comp) {
  eachEntry(comp, function (entry, rec) {
    // Layers without a picture still pass through the audio step below. If the parent wasn't
    // created, `applyTransform` gets undefined and uses no parent offset.
    if (!rec.noVisual) {
      applyTransform(entry, entryOf(comp, rec.parent));
      applyShape(entry);
      applyMasks(entry);
      applyEffects(entry);
    }
    applyAudio(entry);
    if (rec.comment) {
      addComment(entry);
    }
    stats.baked += rec.baked || 0;
  });
}

/**
 * Counts the layers that use each matte, by the matte layer's id. A count of 1 lets
 * `setMatteAbove` use the original instead of a copy.
 */
function countUses(comp) {
  var uses = {};
  for (var i = 0; i < comp.layers.length; i++) {
    var matte = comp.layers[i].matte;
    if (matte) {
      uses[matte.src] = (uses[matte.src] || 0) + 1;
    }
  }
  return uses;
}

function count(name) {
  stats[name] = (stats[name] || 0) + 1;
}

/* Older versions take the layer right above as the matte. */
function setMatteAbove(target, source, type, onlyUse) {
  var matte = source.ae;
  // Index 1 is the top layer, so a matte at 3 is right above a target at 4. If it lies elsewhere
  // or serves several layers, a copy is moved above the target and the original keeps its place.
  if (!(onlyUse && target.ae.index === matte.index + 1)) {
    matte = source.ae.duplicate();
    matte.moveBefore(target.ae);
    matte.name = source.rec.name + " (khuon)";
    count("matteDup");
  }
  target.ae.trackMatteType = type;
  if (matte !== source.ae) {
    attempt(function () {
      // The copy serves only as a matte and must not be drawn as a picture of its own. The
      // original keeps its own switch.
      matte.enabled = false;
    });
  }
}

function setMatte(target, source, type, onlyUse) {
  // Where this method exists, any layer can be the matte, wherever it lies and however many layers
  // use it, so no copy is needed.
  if (target.ae.setTrackMatte) {
    target.ae.setTrackMatte(source.ae, type);
    /* Becoming a matte may have switched it off. */
    attempt(function () {
      source.ae.enabled = source.rec.enabled;
    });
  } else {
    setMatteAbove(target, source, type, onlyUse);
  }
  count("mattes");
}

/* From the bottom up: a copy right above a layer leaves the places of all layers above it as they are. */
function setMattes(comp, made) {
  var uses = countUses(comp);
  attempt(function () {
    made.hideShyLayers = comp.shyHide === true;
  });
  for (var k = comp.layers.length - 1; k >= 0; k--) {
    var rec = comp.layers[k];
    if (rec.matte) {
      var target = entryOf(comp, rec.id);
      var source = entryOf(comp, rec.matte.src);
      // Either layer may have failed to be created; the target then stays without a matte and the
      // import goes on.
      if (!target || !source) {
        warn('Không tạo được khuôn cho "' + rec.name + '" (thiếu lớp khuôn)');
      } else {
        try {
          setMatte(target, source, TrackMatteType[rec.matte.type], uses[rec.matte.src] === 1);
        } catch (failure) {
          warn('Không đặt được Track Matte cho "' + rec.name + '": ' + msg(failure));
        }
      }
    }
  }
}

/* Last of all: locked layers can't be changed any more. */
function lockLayers(comp) {
  eachEntry(comp, function (entry, rec) {
    if (rec.locked) {
      attempt(function () {
        entry.ae.locked = true;
      });
    }
  });
}

/**
 * The order of the passes matters. Media and all compositions come before layers, because a layer
 * may refer to any of them. Parents are set before transforms, since setting a parent can change
 * those values. Mattes come after the properties, so that a copied matte has its finished
 * transform, masks and effects.
 */
function build() {
  importMedia();
  for (var i = 0; i < DATA.comps.length; i++) {
    createComp(DATA.comps[i]);
  }
  eachComp(createLayers);
  eachComp(setParents);
  eachComp(setProperties);
  eachComp(setMattes);
  eachComp(lockLayers);
  attempt(function () {
    compObjs[DATA.root].openInViewer();
  });
}

function addMissing(lines) {
  var most = 8;
  var searched = diag.scriptDirs.length
    ? diag.scriptDirs.join(" | ")
    : '(không đọc được $.fileName = "' + diag.fileName + '")';
  lines.push(
    "",
    "KHÔNG NHẬP ĐƯỢC " +
      missingList.length +
      "/" +
      DATA.media.length +
      " tệp media (lớp tương ứng là hình giữ chỗ màu ĐỎ, tên lớp giữ nguyên):"
  );
  for (var i = 0; i < missingList.length && i < most; i++) {
    lines.push("  " + missingList[i]);
  }
  // With 11 missing files, 8 are listed and this line reports the other 3.
  if (missingList.length > most) {
    lines.push("  ... và " + (missingList.length - most) + " tệp khác.");
  }
  lines.push(
    'Cách sửa: giải nén ĐẦY ĐỦ file zip (không chạy script từ bên trong zip), giữ thư mục "media" cạnh tệp .jsx rồi chạy lại.',
    "Script đã tìm trong: " + searched
  );
}

function addWarnings(lines) {
  var most = 25;
  lines.push("", "Cảnh báo (" + warnings.length + "):");
  for (var i = 0; i < warnings.length && i < most; i++) {
    lines.push("* " + warnings[i]);
  }
  // The same scheme as for missing files: 30 warnings show 25 and a count of 5.
  if (warnings.length > most) {
    lines.push("... va " + (warnings.length - most) + " canh bao khac.");
  }
}

function summary() {
  var shapes = stats.shapes ? stats.shapes + " lớp hình, " : "";
  var lines = [
    'Đã nhập xong "' + DATA.projectName + '" vào After Effects.',
    "- " +
      stats.comps +
      " bố cục, " +
      stats.layers +
      " lớp, " +
      stats.keys +
      " keyframe, " +
      stats.masks +
      " mặt nạ, " +
      shapes +
      stats.media +
      " tệp media."
  ];
  // Lines about baked properties, expressions and media appear only if there is something to
  // report.
  if (stats.baked) {
    lines.push("- " + stats.baked + ' thuộc tính được "bake" thành keyframe từng khung hình.');
  }
  if (stats.expr) {
    lines.push("- " + stats.expr + " biểu thức được giữ nguyên.");
  }
  if (DATA.media.length) {
    lines.push(
      "- Thư mục media: " +
        (mediaDir ? mediaDir.fsName : "(không xác định)") +
        (diag.picked ? " (bạn đã chọn)" : "")
    );
  }
  if (missingList.length) {
    addMissing(lines);
  }
  if (warnings.length) {
    addWarnings(lines);
  }
  return lines.join("\n");
}

function run() {
  // Joining with an empty list makes a copy, so `DATA.warnings` itself doesn't grow during the
  // import.
  warnings = (DATA.warnings || []).concat([]);
  // The user can undo the whole import in one step. Errors are caught inside, so the group is
  // closed even after a failed build, and the summary still appears.
  app.beginUndoGroup(DATA.undoName);
  try {
    build();
  } catch (failure) {
    warn("LỖI NGHIÊM TRỌNG: " + msg(failure));
  }
  app.endUndoGroup();
  var text = summary();
  attempt(function () {
    $.writeln(text);
  });
  alert(text);
  return { stats: stats, warnings: warnings };
}
