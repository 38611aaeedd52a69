import {expect, test} from "vitest";
import {render} from "vitest-browser-react";
import {shieldOnChange} from "./press-shield.ts";

test("a press meant for a removed item does not reach the one that takes its place", async () => {
  const {container} = await render(
    <div ref={shieldOnChange}>
      {["One", "Two"].map(name => (
        <button key={name} type="button" style={{display: "block"}}>
          Delete {name}
        </button>
      ))}
    </div>,
  );
  const [first] = container.querySelectorAll("button");
  if (!first) throw new Error("The list is empty.");
  const {x, y} = first.getBoundingClientRect();
  const pressed = () => document.elementFromPoint(x + 5, y + 5)?.closest("button")?.textContent;
  expect(pressed()).toBe("Delete One");

  // Not through React, which could take longer than the shield lasts.
  first.remove();
  await Promise.resolve();
  expect(pressed()).toBeUndefined();
  await expect.poll(pressed).toBe("Delete Two");
});
