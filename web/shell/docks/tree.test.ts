/*
 * Checks the tree of panels and its standard arrangement without drawing them. Arrangements are
 * built from groups and splits, changed through `DockTree` or `fitDefault`, and written as text,
 * so that one comparison covers order, active tabs and weights. These calls change the nodes in
 * place, hence every test builds its own. Group ids come from a running counter and are therefore
 * left out of the text.
 */
import { expect, test } from "vitest";
import { defaultTree, fitDefault } from "./default-tree";
import { type DockNode, type DockSplit, DockTree, minSize, newGroup, newSplit } from "./tree";

/**
 * Returns a tree as a text such as "row(a*,b:1 | col(c*:2 | d*:1):1)". A star marks the active tab; the numbers are
 * rounded weights.
 */
function show(node: DockNode | null, top = true): string {
  if (!node) return "empty";
  const body =
    node.t === "g"
      ? node.tabs.map((tab) => (tab === node.active ? `${tab}*` : tab)).join(",") || "-"
      : `${node.dir}(${node.kids.map((kid) => show(kid, false)).join(" | ")})`;
  // The root has no neighbours, so its weight means nothing and is left out. Rounding to two
  // decimals hides the noise of scaled weights.
  return top ? body : `${body}:${Math.round(node.w * 100) / 100}`;
}

function treeOf(root: DockNode): DockTree {
  const tree = new DockTree();
  tree.root = root;
  return tree;
}

/** Returns a tree with the tabs a and b on the left. On the right, the tabs c and d lie above the tab e. */
function sample() {
  const [ab, cd, e] = [newGroup(["a", "b"], "left", 4), newGroup(["c", "d"], null, 6), newGroup(["e"])];
  return { tree: treeOf(newSplit("row", [ab, newSplit("col", [cd, e], 2)])), ab, cd, e };
}

type Sample = ReturnType<typeof sample>;

// The expected weights follow from two steps: taking the tab out, then docking it. In "beside,
// same direction", e leaves the column, so the group of c and d takes over the column's weight 2.
// Then e and its target share the target's weight 4, which gives 2, 2 and 2.
test.each<[string, (it: Sample) => void, string]>([
  [
    "closing the active tab shows the first",
    ({ tree }) => tree.detach("a"),
    "row(b*:4 | col(c*,d:6 | e*:1):2)",
  ],
  ["a split never keeps one kid", ({ tree }) => tree.detach("e"), "row(a*,b:4 | c*,d:2)"],
  ["tab to a place", ({ tree, ab }) => tree.dockTab("d", ab, 1), "row(a,d*,b:4 | col(c*:6 | e*:1):2)"],
  ["only tab to its own group", ({ tree, e }) => tree.dockTab("e", e), "row(a*,b:4 | col(c*,d:6 | e*:1):2)"],
  [
    "beside, same direction",
    ({ tree, ab }) => tree.dockSide("e", ab, "right"),
    "row(a*,b:2 | e*:2 | c*,d:2)",
  ],
  [
    "beside, other direction",
    ({ tree, ab }) => tree.dockSide("e", ab, "top"),
    "row(col(e*:2 | a*,b:2):4 | c*,d:2)",
  ],
  [
    "own group splits",
    ({ tree, cd }) => tree.dockSide("c", cd, "bottom"),
    "row(a*,b:4 | col(d*:3 | c*:3 | e*:1):2)",
  ],
  [
    "only tab beside itself",
    ({ tree, e }) => tree.dockSide("e", e, "left"),
    "row(a*,b:4 | col(c*,d:6 | e*:1):2)",
  ],
  [
    "side of the window",
    ({ tree }) => tree.dockSide("e", null, "left"),
    "row(e*:0.3 | row(a*,b:4 | c*,d:2):0.7)",
  ],
])("%s", (_name, act, expected) => {
  const it = sample();
  act(it);
  expect(show(it.tree.root)).toBe(expected);
});

// Without c, the column dissolves into the row above it. Its weight 0.6 is spread over 270 + 810 =
// 1080, so a gets 270 × 0.6 / 1080 = 0.15 and b gets 0.45.
test("a split that takes the place of its parent keeps the sizes on screen", () => {
  const inner = newSplit("row", [newGroup(["a"], null, 270), newGroup(["b"], null, 810)], 1);
  const column = newSplit("col", [inner, newGroup(["c"])], 0.6);
  const tree = treeOf(newSplit("row", [column, newGroup(["d"], null, 0.4)]));
  tree.detach("c");
  expect(show(tree.root)).toBe("row(a*:0.15 | b*:0.45 | d*:0.4)");
});

test("the last panel leaves an empty layout, also beside groups that never had one", () => {
  const tree = treeOf(defaultTree([{ id: "viewer", slot: "center" }], 1500, 900));
  tree.detach("viewer");
  expect(tree.root).toBe(null);
  tree.append("viewer", null, true);
  // Taking out the only tab empties the tree again, so `dockSide` creates an empty group to stand
  // beside the new one. The weight 1 of that group is divided into 0.7 and 0.3.
  tree.dockSide("viewer", null, "left");
  expect(show(tree.root)).toBe("row(viewer*:0.3 | -:0.7)");
});

test("the standard arrangement", () => {
  const placed = [
    { id: "project", slot: "left" },
    { id: "library", slot: "left" },
    { id: "odd", slot: "nowhere" },
    { id: "timeline:C1", slot: "bottom" },
  ];
  const wide =
    "row(col(row(project*,library:270 | -:920):510 | timeline:C1*:330):1190 | col(odd*:510 | -:330):310)";
  expect(show(defaultTree(placed, 1500, 900))).toBe(wide);
  // A window without a size gives the same result as one of 1500 by 900.
  expect(show(defaultTree(placed, 0, 0))).toBe(wide);
  expect(show(defaultTree([], 200, 100))).toBe(
    "row(col(row(-:270 | -:700):396 | -:264):970 | col(-:330 | -:330):310)",
  );
});

test("the standard arrangement follows the window until somebody changes it", () => {
  const made = defaultTree([], 1366, 650) as DockSplit;
  expect(fitDefault(made, 1920, 970)).toBe(true);
  expect(show(made)).toBe(show(defaultTree([], 1920, 970)));
  expect(fitDefault(made, 1920, 970)).toBe(false);
  const older = defaultTree([], 1366, 650) as DockSplit;
  // Two weights of 330 also count as untouched, so `fitDefault` replaces them.
  for (const [i, kid] of (older.kids[0] as DockSplit).kids.entries()) kid.w = [330, 330][i]!;
  expect(fitDefault(older, 1366, 650)).toBe(true);
  expect(show(older)).toBe(show(defaultTree([], 1366, 650)));
  const [left] = made.kids as [DockSplit];
  // The sum stays the same, but the weights are no longer the standard ones, so the arrangement
  // must be kept as it is.
  left.kids[0]!.w += 20;
  left.kids[1]!.w -= 20;
  const before = show(made);
  expect(fitDefault(made, 1366, 650)).toBe(false);
  expect(show(made)).toBe(before);
  left.kids.pop();
  expect(fitDefault(made, 1366, 650)).toBe(false);
});

// The row needs 3 × 150 + 2 × 5 = 460 in width. Its height is that of the column, its tallest
// part: 2 × 90 + 5 = 185.
test("a split is as large as its parts and splitters need", () => {
  const column = newSplit("col", [newGroup(), newGroup()]);
  expect(minSize(newSplit("row", [newGroup(), column, newGroup()]))).toEqual({ w: 460, h: 185 });
});
