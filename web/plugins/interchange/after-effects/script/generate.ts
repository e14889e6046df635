import type { AEJsxApi, AEModel } from "../../after-effects-api";
import layers from "./runtime/layers.js?raw";
import looks from "./runtime/looks.js?raw";
import main from "./runtime/main.js?raw";
import media from "./runtime/media.js?raw";
import properties from "./runtime/properties.js?raw";
import shapes from "./runtime/shapes.js?raw";
import state from "./runtime/state.js?raw";

const UNDO_NAME = "Nhập từ Selvaro";

/**
 * Escapes all characters beyond ASCII, because After Effects reads scripts in the encoding of its operating system.
 */
const asciiOnly = (text: string): string =>
  // The regular expression matches UTF-16 code units, so an emoji becomes two escapes.
  text.replace(/[\u007f-\uffff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);

export const script: AEJsxApi = {
  runtimeSource: () =>
    `function aeRuntime(DATA) {\n${[state, media, properties, layers, looks, shapes, main].join("\n")}\nreturn run();\n}`,

  /**
   * Returns the text of the import script. The project's data are written into the script as a literal, because the
   * old script engine of After Effects has no JSON.
   */
  generate(model) {
    const data: AEModel = { ...model, undoName: UNDO_NAME };
    const head = [
      `// Script nhap vao After Effects - tao boi Selvaro ${model.version ?? ""}`,
      '// Cach dung: After Effects > File > Scripts > Run Script File... > chon tep nay (de nguyen thu muc "media" ben canh).',
      "// Muc tieu: After Effects CC 2018 tro len. Script chi doc cac tep trong thu muc media cua no, khong ghi tep, khong dung mang.",
    ];
    return asciiOnly(`${head.join("\n")}\n(${script.runtimeSource()})(${JSON.stringify(data)});\n`);
  },
};
