import {expect, test} from "vitest";
import {render} from "vitest-browser-react";
import {shieldFromDoubleClick, shieldOnChange} from "./press-shield.ts";

async function renderList(ref?: typeof shieldOnChange) {
  const {container} = await render(
    <ul ref={ref}>
      {["One", "Two"].map(name => (
        <button key={name} type="button" style={{display: "block"}}>
          Delete {name}
        </button>
      ))}
    </ul>,
  );
  const [first] = container.querySelectorAll("button");
  if (!first) throw new Error("The list is empty.");
  const {x, y} = first.getBoundingClientRect();
  const pressed = () => document.elementFromPoint(x + 5, y + 5)?.closest("button")?.textContent;
  expect(pressed()).toBe("Delete One");
  return {first, pressed};
}

test("a press meant for a removed item does not reach the one that takes its place", async () => {
  const {first, pressed} = await renderList(shieldOnChange);
  // Not through React, which could take longer than the shield lasts.
  first.remove();
  await Promise.resolve();
  expect(pressed()).toBeUndefined();
  await expect.poll(pressed).toBe("Delete Two");
});

test("after the user has removed an item, the next one soon reacts, but not to a double click", async () => {
  const {first, pressed} = await renderList();
  shieldFromDoubleClick(first);
  first.remove();
  const [shield] = document.getAnimations();
  if (!shield) throw new Error("The list is not shielded.");
  shield.pause();
  shield.currentTime = 250;
  expect(pressed()).toBeUndefined();
  shield.currentTime = 350;
  expect(pressed()).toBe("Delete Two");
});
