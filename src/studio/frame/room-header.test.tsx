import {expect, test} from "vitest";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {RoomHeader} from "./room-header.tsx";

test("the browser button shows a browser pane that is open behind the chat", async () => {
  const {screen, studio} = await renderInStudio(<RoomHeader attention={0} />);
  studio.state.patch({narrow: true, projectOpen: true, mobilePane: "chat"});
  await screen.getByRole("button", {name: "Open browser"}).click();
  expect(studio.state.get()).toMatchObject({projectOpen: true, mobilePane: "work"});
  await screen.getByRole("button", {name: "Close browser"}).click();
  await expect.poll(studio.state.get).toMatchObject({projectOpen: false, mobilePane: "chat"});
});
