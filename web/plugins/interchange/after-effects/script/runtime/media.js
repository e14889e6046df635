/**
 * Finds the folder with the exported media and imports its files into the project. `importMedia`
 * first creates the project folder, then searches around the script's location and asks the user
 * if that fails, and finally imports one file after another. Imported items are stored by media
 * id, where layers look them up. For each failure the reason is kept for the placeholder layer and
 * the final message.
 */
var UNSUP = { ".webm": 1, ".ogg": 1, ".oga": 1, ".ogv": 1, ".opus": 1, ".mkv": 1 };
/**
 * Limits the subfolders taken from one folder, so a script lying in a crowded place doesn't start
 * an endless search. Plain files don't count.
 */
var MOST_FOLDERS = 60;

/**
 * A name such as "100%.png" isn't valid encoding and makes `decodeURI` throw; it is then used as
 * it stands.
 */
function decoded(text) {
  try {
    return decodeURI(text);
  } catch (failure) {
    return text;
  }
}

/* "/c/folder" and backslashes as paths that every system opens. */
function fixPathStr(text) {
  var path = text.replace(/\\/g, "/");
  // "/c/work/a.jsx" becomes "C:/work/a.jsx". Paths without a single letter as first folder only
  // get their slashes changed.
  var drive = /^\/([A-Za-z])\/(.*)$/.exec(path);
  return drive ? drive[1].toUpperCase() + ":/" + drive[2] : path;
}

function scriptPaths() {
  var paths = [];
  var stack = "";
  var found = null;
  attempt(function () {
    diag.fileName = String($.fileName || "");
  });
  attempt(function () {
    stack = String($.stack || "");
  });
  paths.push(diag.fileName, decoded(diag.fileName), fixPathStr(decoded(diag.fileName)));
  // The call stack can name the script in square brackets, which gives a second source if
  // `$.fileName` is no help.
  found = /\[([^\[\]]*\.jsx)\]/i.exec(stack);
  if (found) {
    paths.push(found[1], fixPathStr(decoded(found[1])));
  }
  return paths;
}

/**
 * The order counts: `locateMedia` searches these folders in turn and falls back to the first.
 * Folders can occur more than once.
 */
function scriptDirs() {
  var dirs = [];
  var paths = scriptPaths();
  function add(path) {
    attempt(function () {
      var parent = path ? new File(path).parent : null;
      if (parent) {
        dirs.push(parent);
      }
    });
  }
  for (var i = 0; i < paths.length; i++) {
    add(paths[i]);
  }
  attempt(function () {
    if (Folder.current) {
      dirs.push(Folder.current);
    }
  });
  return dirs;
}

function entries(dir) {
  var list = null;
  attempt(function () {
    list = dir.getFiles();
  });
  return list || [];
}

function subFolders(dir) {
  var list = entries(dir);
  var found = [];
  for (var i = 0; i < list.length && found.length < MOST_FOLDERS; i++) {
    if (list[i] instanceof Folder) {
      found.push(list[i]);
    }
  }
  return found;
}

/* The folder, its parent, and the folders inside both. */
function relatives(dir) {
  var parent = null;
  attempt(function () {
    parent = dir.parent;
  });
  var all = [dir];
  if (parent) {
    all.push(parent);
  }
  all = all.concat(subFolders(dir));
  return parent ? all.concat(subFolders(parent)) : all;
}

function entryNamed(dir, name) {
  var list = entries(dir);
  var wanted = name.toLowerCase();
  for (var i = 0; i < list.length; i++) {
    // Names of files arrive encoded, so "my%20clip.mp4" must be decoded to match "My clip.mp4".
    // Case is ignored.
    if (decoded(String(list[i].name)).toLowerCase() === wanted) {
      return list[i];
    }
  }
  return null;
}

function walkTo(dir, path) {
  var parts = path.split("/");
  var here = dir;
  for (var i = 0; here && i < parts.length; i++) {
    here = entryNamed(here, parts[i]);
  }
  // The walk ends with null at the first missing part, and a folder at the end of the path doesn't
  // count as a file.
  return here instanceof File ? here : null;
}

function resolveIn(dir, path) {
  var found = null;
  function look(address) {
    attempt(function () {
      var file = new File(address);
      if (file.exists) {
        found = file;
      }
    });
  }
  // Tries the system's path, then the encoded address, and only then the slower walk through
  // folder listings, which also tolerates differences in encoding and case.
  look(dir.fsName + "/" + path);
  if (!found) {
    look(dir.absoluteURI + "/" + encodeURI(path));
  }
  return found || walkTo(dir, path);
}

/* All media lie in one folder: where there is none of its name, nothing else has to be looked for. */
function hasMediaIn(dir) {
  // For "media/a.png" this looks for "media". `DATA.media` must not be empty, which `locateMedia`
  // checks beforehand.
  if (!entryNamed(dir, DATA.media[0].file.split("/")[0])) {
    return false;
  }
  for (var i = 0; i < DATA.media.length; i++) {
    // One file is enough to accept the folder. Any others that are missing are reported one by one
    // in `importOne`.
    if (resolveIn(dir, DATA.media[i].file)) {
      return true;
    }
  }
  return false;
}

function near(dir) {
  var all = relatives(dir);
  for (var i = 0; i < all.length; i++) {
    if (hasMediaIn(all[i])) {
      return all[i];
    }
  }
  return null;
}

function askForMedia() {
  var picked = null;
  attempt(function () {
    picked = Folder.selectDialog('Khong tim thay media. Hay chon thu muc "media" (hoac thu muc chua no)');
  });
  if (!picked) {
    return null;
  }
  diag.picked = true;
  // The user may pick the media folder itself although paths start with its name; `near` then
  // finds its parent. If nothing fits, the picked folder is used anyway.
  return near(picked) || picked;
}

function locateMedia() {
  var dirs = scriptDirs();
  var first = dirs.length ? dirs[0] : null;
  if (!DATA.media.length) {
    return first;
  }
  for (var i = 0; i < dirs.length; i++) {
    diag.scriptDirs.push(dirs[i].fsName);
    var found = near(dirs[i]);
    if (found) {
      return found;
    }
  }
  // If the dialog is cancelled, the first script folder is used, or null without one; each file is
  // then reported as missing.
  return askForMedia() || first;
}

function miss(media, why) {
  var place = mediaDir ? mediaDir.fsName : "?";
  stats.missing++;
  missingWhy[media.id] = why;
  missingList.push(place + "\\" + media.file.replace(/\//g, "\\") + "  <-  " + why);
}

function importFile(media, file) {
  var options = new ImportOptions(file);
  if (media.seq) {
    options.sequence = true;
    options.forceAlphabetical = true;
  }
  var item = app.project.importFile(options);
  // An import can succeed and still yield an item without its file. Throwing here sends it through
  // `miss`, before it is registered in `items`.
  if (item.footageMissing) {
    throw new Error("AE bao tep bi thieu");
  }
  item.parentFolder = folder;
  if (media.seq) {
    attempt(function () {
      item.mainSource.conformFrameRate = media.seq.fps;
    });
  }
  items[media.id] = item;
  stats.media++;
}

function importOne(media) {
  var ending = /\.[A-Za-z0-9]+$/.exec(media.file);
  var extension = ending ? ending[0].toLowerCase() : "";
  // Checked before the search, so the message names the format as the reason even if the file is
  // there.
  if (UNSUP[extension]) {
    miss(
      media,
      "AE khong ho tro dinh dang " + extension + " - hay chuyen sang mp4/mov (video) hoac wav/mp3 (am thanh)"
    );
    return;
  }
  var file = mediaDir ? resolveIn(mediaDir, media.file) : null;
  if (!file) {
    miss(media, "khong tim thay tep");
    return;
  }
  try {
    importFile(media, file);
  } catch (failure) {
    miss(media, "AE khong nhap duoc: " + msg(failure));
  }
}

function importMedia() {
  // `importFile` and `createComp` both put their items into this folder, so it must exist before
  // either runs.
  folder = app.project.items.addFolder(DATA.folderName);
  mediaDir = locateMedia();
  for (var i = 0; i < DATA.media.length; i++) {
    importOne(DATA.media[i]);
  }
}
