import {Profiler} from "react";
import {flushSync} from "react-dom";
import {expect, test, vi} from "vitest";
import {testMember, testMessage} from "#src/testing/records.ts";
import {BrowserPane} from "../browser-pane/browser-pane.tsx";
import {StudioDialogs} from "../dialogs/studio-dialogs.tsx";
import {Sidebar} from "../sidebar/sidebar.tsx";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {RoomBanners} from "./room-banners.tsx";
import {RoomHeader} from "./room-header.tsx";
import {StatusBar} from "./status-bar.tsx";

test("stream deltas and remote pointer moves re-render nothing around the conversation", async () => {
  const onRender = vi.fn();
  const {screen, studio, connection} = await renderInStudio(
    <Profiler id="frame" onRender={onRender}>
      <Sidebar onLeave={vi.fn()} onAccount={vi.fn()} />
      <RoomHeader attention={0} />
      <RoomBanners />
      <BrowserPane />
      <StatusBar />
      <StudioDialogs inviteCode="" switcher={undefined} onLeave={vi.fn()} onAccount={vi.fn()} />
    </Profiler>,
    {room: {messages: [testMessage()], activeRuns: [{messageId: "m", threadId: "t"}]}},
  );
  const movePointer = (x: number) => {
    const view = {threadId: "t", filePath: "a.js", pane: "code"};
    const user = testMember({id: "mira", name: "Mira"});
    connection.presence.set([{clientId: 2, user, view, pointer: {...view, x, y: 0, at: Date.now()}}]);
  };
  connection.files.set({"a.js": ""});
  studio.setFilesVisible(true);
  studio.openBrowserPane();
  movePointer(0);
  await expect.element(screen.getByTitle("Mira is here")).toBeInTheDocument();

  flushSync(() => studio.showError("Flushes pending renders."));
  onRender.mockClear();
  flushSync(() => {
    connection.setRoom(room => ({...room, messages: [testMessage({content: "More"})]}));
    movePointer(0.5);
  });
  expect(onRender).not.toHaveBeenCalled();

  flushSync(() => connection.setRoom(room => ({...room, activeRuns: []})));
  expect(onRender).toHaveBeenCalled();
});
