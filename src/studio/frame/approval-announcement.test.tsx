import {expect, test} from "vitest";
import {testSessionMessage} from "#src/testing/records.ts";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {ApprovalAnnouncement} from "./approval-announcement.tsx";

test("a screen reader announces a message that waits for approval", async () => {
  const {screen, connection} = await renderInStudio(<ApprovalAnnouncement />);
  // Many read only what changes in a region that they already know.
  const region = screen.getByRole("status").element();
  connection.setRoom(room => ({...room, sessionMessages: [testSessionMessage()]}));
  await expect.element(region).toHaveTextContent("1 messages awaiting your approval");
});
