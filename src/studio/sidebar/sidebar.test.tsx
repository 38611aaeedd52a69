import {expect, test} from "vitest";
import {cdp} from "vitest/browser";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {PanelToggle} from "#src/people/panel-toggle.tsx";
import {fakeService} from "#src/testing/fake-service.ts";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {SIDEBAR_ID, Sidebar} from "./sidebar.tsx";

const ignore = () => undefined;

function ProjectSidebar({project}: {readonly project: ReadableStore<string>}) {
  return <Sidebar key={useStore(project)} onLeave={ignore} onAccount={ignore} />;
}

test("a click on a docked panel toggle closes the mobile sidebar", async () => {
  fakeService({});
  const {screen, studio} = await renderInStudio(
    <>
      <Sidebar onLeave={ignore} onAccount={ignore} />
      <PanelToggle panelId="chats" open={false} icon={null} label="Chats" />
    </>,
  );
  studio.state.patch({mobileSidebarOpen: true});
  await screen.getByRole("dialog").getByRole("button", {name: "Chats"}).click();
  expect(studio.state.get().mobileSidebarOpen).toBe(false);
});

test("does not retain the sidebar that it replaces", async () => {
  fakeService({});
  const project = createStore("first");
  await renderInStudio(<ProjectSidebar project={project} />);
  const replaced = new WeakRef(document.getElementById(SIDEBAR_ID) ?? expect.unreachable());
  project.set("second");
  await expect
    .poll(async () => {
      await cdp().send("HeapProfiler.collectGarbage");
      return replaced.deref() !== undefined;
    })
    .toBe(false);
});
