import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { ProjectJSON } from "../../model/project/api";
import {
  addMedium,
  choose,
  clipFile,
  folder,
  fresh,
  onDisk,
  paint,
  pictureFile,
  said,
  toast,
} from "./test-kit";

const { Project, Media, ProjectFile } = App;

beforeEach(fresh);

test.each([
  ["nothing", "", /^Tệp "phim\.kivrel" rỗng \(0 byte\): lần lưu trước bị lỗi/],
  ["a cut-off package", `PK${"x".repeat(50)}`, /^Không mở được dự án: Không tìm thấy mục lục ZIP/],
  ["a text that is no document", "{ hỏng", /^Không mở được dự án: /],
  ["another program's document", '{"format":"Khác"}', /^Không mở được dự án: Tệp không phải dự án Kivrel/],
])(
  "a file with %s changes nothing, and the next save still goes to the old file",
  async (_, text, notice) => {
    App.edit("Thêm", () => Project.addLayer("solid", { name: "Nền" }));
    choose("cũ.kivrel");
    await ProjectFile.save();
    said();
    expect(await ProjectFile.openFile(new File([text], "phim.kivrel"))).toBe(false);
    expect(said()).toEqual([expect.stringMatching(notice)]);
    expect([App.project.layers[0]?.name, ProjectFile.handle?.name]).toEqual(["Nền", "cũ.kivrel"]);
    expect([ProjectFile.busy(), document.getElementById("svl-progress")]).toEqual([false, null]);
  },
);

test("who gives up opening a file keeps the open project", async () => {
  const { blob } = await ProjectFile.buildPackage();
  App.edit("Thêm", () => Project.addLayer("solid", { name: "Nền" }));
  const opening = ProjectFile.openFile(new File([blob], "phim.kivrel"));
  document.querySelector<HTMLElement>("#svl-progress .btn")!.click();
  expect([await opening, App.project.layers[0]?.name, said()]).toEqual([false, "Nền", []]);
  expect(ProjectFile.busy()).toBe(false);
});

test("an old document asks for its media, which come back by name whatever its case", async () => {
  const saved = (id: string, name: string) => ({ id, name, kind: "image", size: 1 });
  const media = [
    saved("m1", "Ảnh.PNG"),
    saved("m2", "clip.mp4"),
    ...Array(12)
      .fill(0)
      .map((_, i) => saved(`m${i + 3}`, `t${i}.png`)),
  ];
  const json = { ...Project.toJSON(), media } as ProjectJSON;
  choose("cũ.kivrel");
  await ProjectFile.save();
  said();
  expect(await ProjectFile.openFile(new File([JSON.stringify(json)], "cũ.json"))).toBe(true);
  expect(ProjectFile.handle).toBeNull();
  const dialog = document.querySelector(".dlg") as HTMLElement;
  expect(dialog.textContent).toContain("liên kết lại 14 media:");
  expect([...dialog.querySelectorAll(".relink-list li")].at(-1)?.textContent).toBe("... và 2 tệp khác");

  const picked = [
    new File([await pictureFile()], "ảnh.png"),
    // The missing medium is an image, so a video with the same name can't replace it.
    new File([await clipFile()], "clip.mp4"),
    new File(["?"], "lạ.png"),
  ];
  App.pickFiles = vi.fn(async () => picked);
  dialog.querySelector<HTMLElement>(".primary")!.click();
  await vi.waitFor(() => expect(Media.get("m1")?.missing).toBe(false));
  await vi.waitFor(() =>
    expect(said()).toEqual([
      'Tệp "clip.mp4" không cùng loại (image)',
      "Đã liên kết 1 media; bỏ qua 1 tệp không khớp tên.",
    ]),
  );
  expect(App.pickFiles).toHaveBeenCalledWith("file-relink", App.importAccept(), true);
});

test("picking a file asks first when work would be lost, and saves go back into a package", async () => {
  const { blob } = await ProjectFile.buildPackage();
  App.LastDir.usable = () => true;
  const getFile = async () => new File([blob], "a.kivrel");
  const handle = { kind: "file", name: "a.kivrel", getFile } as never;
  window.showOpenFilePicker = vi.fn(async () => [handle]);
  const confirm = vi.spyOn(App.UI, "confirm").mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  App.markDirty();
  await ProjectFile.open();
  expect(window.showOpenFilePicker).not.toHaveBeenCalled();
  await ProjectFile.open();
  expect([ProjectFile.handle === handle, App.state.dirty]).toEqual([true, false]);
  await ProjectFile.open();
  expect(confirm).toHaveBeenCalledTimes(2);
});

test("of a damaged file everything whole is opened, the rest is named, and saving asks for another place", async () => {
  const clip = await clipFile();
  await addMedium(new File([clip], "a.mp4"));
  await addMedium(new File([clip], "b.mp4"));
  for (const item of Media.list()) Project.addMedia(item);
  const { blob, mediaEntries } = await ProjectFile.buildPackage();
  const bytes = new Uint8Array(await blob.arrayBuffer());
  const [first, last] = mediaEntries;
  // The first video has a wrong bit. The end of the second one is missing.
  bytes[first!.offset + first!.size - 1]! ^= 1;
  const cut = new File([bytes.subarray(0, last!.offset + 100)], "phim.kivrel");
  said();
  const handle = { kind: "file", name: "phim.kivrel" } as never;
  expect(await ProjectFile.openFile(cut, handle)).toBe(true);
  expect(ProjectFile.handle).toBeNull();
  expect(Media.list().map(({ missing }) => missing)).toEqual([false, true]);
  await vi.waitFor(() => expect(toast).toHaveBeenCalledTimes(3));
  expect(said()).toEqual([
    "Đã mở phim.kivrel (2 media)",
    'Tệp "phim.kivrel" bị hỏng, thiếu "b.mp4". Phần còn lại đã được mở.',
    'Trong tệp "phim.kivrel" có nội dung bị hỏng: "a.mp4".',
  ]);
});

test("changed characters of a document or drawing are noticed, and the next save leaves the file as it is", async () => {
  paint(Project.addLayer("drawing", { name: "Nét" }), 1);
  const { blob, entries } = await ProjectFile.buildPackage();
  const whole = new Uint8Array(await blob.arrayBuffer());
  const spoiled = async (at: number, value: number) => {
    const bytes = whole.slice();
    bytes[at] = value;
    const handle = await folder.getFileHandle("phim.kivrel", { create: true });
    await onDisk("phim.kivrel", bytes);
    expect(await ProjectFile.openFile(await handle.getFile(), handle)).toBe(true);
    choose("khác.kivrel");
    expect(await ProjectFile.save()).toBe(true);
    expect((await (await handle.getFile()).arrayBuffer()).byteLength).toBe(whole.length);
    return [ProjectFile.handle?.name, said().filter((text) => text.includes("hỏng"))];
  };
  const text = new TextDecoder("latin1").decode(whole);
  const notice = 'Tệp "phim.kivrel" bị hỏng: vài phần của dự án có thể mất hoặc sai. Hãy kiểm tra lại.';
  // A changed digit gives another document, a changed bracket none at all.
  for (const [place, value] of [
    [text.indexOf('"fps":30') + 6, 50],
    [text.indexOf('"comp":{') + 7, 0],
  ] as const) {
    expect(await spoiled(place, value)).toEqual(["khác.kivrel", [notice]]);
    expect(App.project.comp.fps).toBe(30);
  }
  whole[text.indexOf('"fps":30') + 6] = 50;
  expect(await spoiled(text.indexOf('"duration":10') + 11, 50)).toEqual(["khác.kivrel", [notice]]);
  expect(App.project.comp.fps).toBe(20);
  whole[text.indexOf('"fps":30') + 6] = 51;
  const { offset, size } = entries[1]!;
  const picture = 'Trong tệp "phim.kivrel" có nội dung bị hỏng: hình của lớp "Nét".';
  expect(await spoiled(offset + size - 20, 0)).toEqual(["khác.kivrel", [picture]]);
  expect(await spoiled(0, 80)).toEqual(["phim.kivrel", []]);
});

test("a save doesn't wait for the check of a film; damage is told afterwards, from the file that was written", async () => {
  await addMedium(new File([await clipFile()], "a.mp4"));
  const { blob, mediaEntries } = await ProjectFile.buildPackage();
  const bytes = new Uint8Array(await blob.arrayBuffer());
  bytes[mediaEntries[0]!.offset + mediaEntries[0]!.size - 1]! ^= 1;
  await onDisk("phim.kivrel", bytes);
  const handle = await folder.getFileHandle("phim.kivrel");
  await ProjectFile.openFile(await handle.getFile(), handle);
  said();
  expect([await ProjectFile.save(), said().length]).toEqual([true, 1]);
  await vi.waitFor(() => expect(toast).toHaveBeenCalledOnce());
  expect(said()).toEqual(['Trong tệp "phim.kivrel" có nội dung bị hỏng: "a.mp4".']);
  // The film keeps its checksum in the written file, so whoever opens that file is told too.
  await ProjectFile.openFile(await handle.getFile());
  await vi.waitFor(() => expect(said().join()).toContain("có nội dung bị hỏng"));
});

test("a drawing of shapes that would stop the page is left out, however the file names it", async () => {
  const nested = Array.from(
    { length: 10 },
    (_, i) => `<g id="a${i + 1}">${`<use href="#a${i}"/>`.repeat(9)}</g>`,
  );
  const text = `<svg xmlns="http://www.w3.org/2000/svg"><circle id="a0" r="9"/>${nested.join("")}</svg>`;
  const thumb = `data:image/svg+xml,${encodeURIComponent(text)}`;
  const meta = {
    id: "m1",
    name: "a.png",
    kind: "image",
    mime: "image/svg+xml",
    asset: "media/m1.png",
    thumb,
  };
  const json = { ...Project.toJSON(), media: [meta] };
  const items = [
    { name: "project.json", text: JSON.stringify(json) },
    { name: "media/m1.png", text },
  ];
  const { blob } = await App.Zip.build(items);
  expect(await ProjectFile.openFile(new File([blob], "phim.kivrel"), { name: "phim.kivrel" } as never)).toBe(
    true,
  );
  expect([Media.get("m1")!.missing, Media.get("m1")!.thumb]).toEqual([true, undefined]);
  expect([said()[0], ProjectFile.handle]).toEqual([
    expect.stringContaining('"a.png": có quá nhiều hình'),
    null,
  ]);
});

test("one damaged layer costs no other one", async () => {
  const solid = Project.addLayer("solid", { name: "Nền" });
  const json = JSON.parse(JSON.stringify(Project.toJSON()));
  json.layers.push(null, 5);
  json.comps = [null];
  expect(await ProjectFile.openFile(new File([JSON.stringify(json)], "cũ.json"))).toBe(true);
  expect(App.project.layers.map(({ name }) => name)).toEqual([solid.name]);
  expect(said()[0]).toBe("3 phần của dự án bị hỏng trong tệp nên không mở được.");
});
