import {expect, test} from "vitest";
import {page} from "vitest/browser";
import {pickDemoTarget} from "#src/lib/people/demo-players/demo-targets.ts";
import {BrowserPane} from "#src/studio/browser-pane/browser-pane.tsx";
import {ChatPane} from "#src/studio/frame/chat-pane.tsx";
import {renderInStudio} from "#src/studio/testing/render-in-studio.tsx";
import {testMessage} from "#src/testing/records.ts";
import "#src/studio/frame/studio-layout.css";

const pickFirst = () => pickDemoTarget(document, () => 0);

test("without a project, demo players stay in the middle of the window", async () => {
  await page.viewport(1200, 800);
  expect(pickFirst()).toEqual({kind: "workspace", target: {x: 348, y: 232}});
});

test("demo players find the Studio's conversation and preview", async () => {
  await page.viewport(1200, 800);
  const {studio, connection} = await renderInStudio(
    <div style={{display: "grid", flex: 1, gridTemplate: '"chat" 1fr / 1fr'}}>
      <ChatPane />
      <BrowserPane />
    </div>,
    {room: {messages: [testMessage()]}},
  );
  await expect.poll(() => pickFirst().kind).toBe("chat");

  connection.files.set({"index.html": "<h1>Pond</h1>"});
  studio.openBrowserPane();
  await expect.poll(() => pickFirst().kind).toBe("preview");
});
