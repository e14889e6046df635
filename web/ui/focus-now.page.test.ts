import { afterEach, expect, test } from "vitest";
import { middleOf, mouse } from "../../tests/page-mouse";
import { focusNow, typeNow } from "./focus-now";

const place = (left: number) => `style="position:fixed;left:${left}px;top:40px;width:80px;height:30px"`;
const focused = () => document.activeElement?.id;

afterEach(() => document.body.replaceChildren());

test("a field that a press opens has the focus at once, and keeps it until the next press", async () => {
  document.body.innerHTML = `<button id="opener" ${place(20)}>+</button><input id="field" value="Tên" ${place(120)}>`;
  const field = document.querySelector("input")!;
  let focusAfterPress: string | undefined;
  document.querySelector("button")!.addEventListener("pointerdown", () => {
    typeNow(field);
    focusAfterPress = focused();
  });
  const [opener, nowhere] = [middleOf("#opener"), { x: 300, y: 200 }];
  await mouse.move(opener);
  await mouse.down(opener);
  expect([focusAfterPress, focused(), field.selectionEnd]).toEqual(["field", "field", 3]);
  await mouse.up(opener);
  expect(focused()).toBe("field");
  await mouse.click(nowhere);
  expect(focused()).toBe("");
});

test("an element that has lost the focus meanwhile doesn't hold it back from others", async () => {
  document.body.innerHTML = `<button id="opener" ${place(20)}>+</button><input id="field" ${place(120)}>`;
  const [opener, field] = [document.querySelector("button")!, document.querySelector("input")!];
  opener.addEventListener("pointerdown", () => {
    focusNow(field);
    field.blur();
  });
  await mouse.click(middleOf("#opener"));
  expect(focused()).toBe("opener");
});
