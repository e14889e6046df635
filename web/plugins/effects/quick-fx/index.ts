/**
 * Quick effects are ready-made animations, such as a fade, that the user adds to a layer with one click. The user can
 * import files with more quick effects.
 */
import { commands, fileHandlers, plugins, sections } from "../../../core/registry";
import "./quick-fx.css";
import { App } from "../../../core/app";
import { hasPosition } from "../../../model/layer";
import { QuickFx } from "../quick-fx-api";
import { applying } from "./apply";
import { exchanging } from "./exchange";
import { FORMAT } from "./packs";
import { builtinPack, samplePack } from "./ready-made";
import { buildSection } from "./section";

// The methods reach one another through `QuickFx`, and `init` below reads `QuickFx.exportAllPacks`
// as a value, so this must run first.
Object.assign(QuickFx, applying, exchanging, { builtinPack, samplePack });

sections.add({
  id: "quick-fx",
  title: "Hiệu ứng nhanh",
  order: 90,
  appliesTo: hasPosition,
  build: buildSection,
});

commands.add({
  id: "qfx.importPack",
  menu: ["file", 55],
  label: "Nhập gói hiệu ứng (.kivfx)...",
  category: "Hiệu ứng",
  run: () => QuickFx.pickPack(),
});
commands.add({
  id: "qfx.exportPack",
  menu: ["file", 56],
  label: "Xuất gói hiệu ứng (.kivfx)...",
  category: "Hiệu ứng",
  run: () => QuickFx.exportDialog(),
});

fileHandlers.add({
  id: "svlfx",
  accept: ".kivfx,.svlfx,.json",
  format: FORMAT,
  // Beyond the names that `isFxName` accepts, a JSON file matches by a word in its name, as in
  // "Goi-Hieu-Ung.JSON"; case doesn't matter.
  test: ({ name }) =>
    App.Formats.isFxName(name) || /(hieu-ung|effect|svlfx|kivfx|goi-hieu).*\.json$/i.test(name),
  handle: (file) => QuickFx.importPack(file).then(() => null),
});

plugins.add({
  id: "quick-fx",
  name: "Hiệu ứng nhanh & gói .kivfx — Kivrel 1.0.3",
  description:
    "Mẫu hiệu ứng dựng sẵn + nhập / xuất gói SVLEffectPack (.kivfx, vẫn nhận .svlfx). Khách chỉ cần tải gói về rồi thêm vào. Không thêm phím tắt.",
  init({ CharLib }) {
    // `QuickFx.paint` is read here, not when the promise resolves, so section.ts must have
    // assigned it by now. The import above sees to that.
    void QuickFx.ready().then(QuickFx.paint);
    CharLib?.fileSections.add({
      id: "effectPacks",
      order: 20,
      save: QuickFx.exportAllPacks,
      async load(value, isDamaged) {
        await QuickFx.ready();
        // With a damaged file, packs whose id is already present are skipped and the stored ones
        // stay. Otherwise the set is empty and `addPack` decides whether a pack replaces another.
        const own = new Set(isDamaged ? QuickFx.currentPacks().map(({ packId }) => packId) : []);
        const packs = Array.isArray(value) ? value.filter((pack) => !own.has(pack?.packId)) : [];
        if (!packs.length) return null;
        await QuickFx.importPacks(packs);
        return `${packs.length} gói hiệu ứng`;
      },
    });
  },
});
