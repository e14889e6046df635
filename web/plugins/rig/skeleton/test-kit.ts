/*
 * Sets up the application for tests of the skeleton and offers helpers that create layers and read
 * their positions. The bare imports register the parts of the program that the tests need.
 * Importing this module also replaces the toast function and initializes the skeleton plugin, so a
 * test can call the helpers directly.
 */
import { mulMat, type Pair } from "../../../core/geometry";
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../tools";
import "../../../panels/viewer";
import "../../../shell/keyboard";
import "../../shapes/masks";
import "../../shapes/shape-layer";
import "../ik";
import "../puppet";
import ".";
import { vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer, Matrix } from "../../../core/records";
import { UI } from "../../../ui/api";
import { Skeleton, type SkeletonData } from "../skeleton-api";

const { Project, Renderer, History } = App;

/**
 * One mock shared by all tests that import it from the same module instance; `figure` clears its
 * recorded calls.
 */
export const toast = vi.fn();
UI.toast = toast;
// The plugin must already be registered, which the import of `.` does.
App._initPlugin(App.reg.plugins.get("skeleton")!);

/**
 * Creates a skeleton in a new composition of 1920 × 1080. With `plain`, the layer isn't moved or scaled, so its
 * coordinates are those of the composition.
 */
export function figure(data: Partial<SkeletonData> = {}, plain = false): Layer {
  const s = Skeleton.create(data.view);
  Object.assign(s.data, data);
  if (plain) Object.assign(s, { pos: [0, 0] });
  // Forgets the creation itself, so that a test finds only its own steps in the history and its
  // own toasts.
  History.clear();
  toast.mockClear();
  return s;
}

/**
 * `fields` is applied last and replaces whole values: passing `data` drops the colour and the size
 * of 60 × 120 set here.
 */
export function picture(fields: Partial<Layer> = {}): Layer {
  const layer = Project.addLayer(fields.type ?? "solid", { select: false, start: 0, dur: 10 });
  Object.assign(layer.data, { color: "#88aacc", w: 60, h: 120 });
  return Object.assign(layer, fields);
}

/** Creates a shape layer with two groups: an arm and the rest. */
export function shapes(fields: Partial<Layer> = {}): { layer: Layer; arm: string } {
  const layer = Project.addLayer("shape", { select: false, start: 0, dur: 10 });
  const { Shape } = App;
  const square = [0, 0, 0, 0, 0, 0, 40, 0, 0, 0, 0, 0, 40, 40, 0, 0, 0, 0];
  Shape!.addPath(layer, square);
  const arm = Shape!.addGroup(layer, { name: "tay trái" });
  Shape!.addPath(layer, square, { group: arm });
  return { layer: Object.assign(layer, fields), arm };
}

export const worldOf = (layer: Layer, t = App.state.time): Matrix => Renderer.worldMatrix(layer, t);

/** Returns the matrix from the group's paths to the composition. */
export const groupWorld = (layer: Layer, id: string, t = App.state.time): Matrix => {
  const group = App.Shape!.groupList(layer).find((one) => one.id === id)!;
  // The group's matrix applies first, then the layer's; the reverse order would give a different
  // result for rotated or scaled layers.
  return mulMat(worldOf(layer, t), App.Shape!.groupMatrix(layer, group, t));
};

/**
 * Solves the pose anew at each call, so it reflects changes made since the last one.
 */
export const jointAt = (s: Layer, joint: string): Pair => Skeleton.jointWorld(Skeleton.solve(s), joint)!;

/**
 * Rounds to three decimals for comparisons. Adding 0 turns -0 into 0: -0.0001 would otherwise
 * become -0, which strict equality checks in tests tell apart from 0. Missing values give an empty
 * list.
 */
export const round = (values: readonly number[] | null | undefined): number[] =>
  (values ?? []).map((value) => Math.round(value * 1000) / 1000 + 0);

export const turn = (s: Layer, bone: string, degrees: number): void =>
  App.Anim.setValue(s, `bone:${bone}`, degrees);
