import {StrictMode, useEffect} from "react";
import {expect, test} from "vitest";
import {render} from "vitest-browser-react";
import type {SessionBundle} from "#shared/service/records.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {testRoom} from "#src/testing/records.ts";
import type {RoomConnection} from "./room-stores.ts";
import {useRoomConnection} from "./use-room-connection.ts";

const session = (id: string, memberName = "Ada"): SessionBundle => ({
  room: testRoom({id, name: `Project ${id}`}),
  member: {id: "ada", name: memberName, role: "owner"},
  token: "token",
  inviteCode: "",
});

/** The connection of the last render. */
let connection: RoomConnection | undefined;

function Screen(props: {readonly session: SessionBundle}) {
  const current = useRoomConnection(props.session);
  useEffect(() => {
    connection = current;
  }, [current]);
  return <p>{useStore(current.room).name}</p>;
}

test("keeps one connection per project and closes it on unmount", async () => {
  const show = (shown: SessionBundle) => (
    <StrictMode>
      <Screen session={shown} />
    </StrictMode>
  );
  const screen = await render(show(session("a")));
  const first = connection?.status.get().provider;
  expect(first?.isAttached).toBe(true);
  connection?.setRoom(room => ({...room, name: "Renamed"}));
  await expect.element(screen.getByText("Renamed")).toBeVisible();

  await screen.rerender(show(session("a", "Ada L.")));
  expect(connection?.status.get().provider).toBe(first);
  await expect.poll(() => connection?.presence.get()).toMatchObject([{user: {name: "Ada L."}}]);

  await screen.rerender(show(session("b")));
  await expect.element(screen.getByText("Project b")).toBeVisible();
  const second = connection?.status.get().provider;
  expect([first?.isAttached, second?.isAttached, second === first]).toEqual([false, true, false]);
  await screen.unmount();
  expect(second?.isAttached).toBe(false);
});
