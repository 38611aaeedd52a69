import {expect, test} from "vitest";
import {render} from "vitest-browser-react";
import {MessageText} from "./message-text.tsx";

test("a message shows what its author meant, and nothing that acts by itself", async () => {
  const text = [
    "**Look** at [the pond](https://pond.test/) or [here](orbelle://join/code), [there](javascript:alert).",
    "![a duck](https://pond.test/duck.png)",
    "<img src=x onerror=alert()>",
  ].join("\n\n");
  const {container} = await render(<MessageText text={text} />);
  expect(container.textContent).toContain("Look at the pond or here, there.");
  expect(container.textContent).toContain("a duck");
  expect([...container.querySelectorAll("a, img")].map(element => element.outerHTML)).toEqual([
    '<a href="https://pond.test/" target="_blank" rel="noreferrer">the pond</a>',
  ]);
});

test("a message nested too deeply to be drawn still shows its words", async () => {
  const {container} = await render(<MessageText text={`${"> ".repeat(9_000)}quack`} />);
  expect(container.textContent).toContain("quack");
});
