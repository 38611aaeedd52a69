import type {ReactNode} from "react";
import type {Member, Room} from "#shared/service/records.ts";
import {RoomContext} from "#src/lib/studio/room/room-context.ts";
import {createRoomStores} from "#src/lib/studio/room/room-stores.ts";
import {createStudioController} from "#src/lib/studio/state/studio-controller.ts";
import {ADA, testMember, testRoom, testSession, testThread} from "#src/testing/records.ts";
import {renderSignedIn, signIn} from "#src/testing/render-signed-in.tsx";
import {ComposerProvider} from "../composer/composer-context.tsx";
import {StudioContext} from "../studio-context.ts";

export interface TestStudioOptions {
  /** Defaults to room "r" with Ada's session "t". */
  readonly room?: Partial<Room>;
  readonly member?: Partial<Member>;
  readonly onMessageSent?: () => void;
}

/** A connected Studio without sockets, signed in as Ada. Play the service by writing to `connection`'s stores. */
export function createTestStudio({room, member, onMessageSent = () => undefined}: TestStudioOptions = {}) {
  signIn();
  const session = testSession({
    room: testRoom({threads: [testThread()], ...room}),
    member: testMember(member),
  });
  const connection = createRoomStores(session.room);
  connection.status.patch({
    connected: true,
    documentConnected: true,
    syncing: false,
    members: [session.member],
  });
  const studio = createStudioController({accountId: ADA.id, session, connection, onMessageSent});
  return {session, connection, studio};
}

/** Renders a region of the Studio in a column that fills the viewport. */
export async function renderInStudio(region: ReactNode, options: TestStudioOptions = {}) {
  const {session, connection, studio} = createTestStudio(options);
  const screen = await renderSignedIn(
    <RoomContext value={connection}>
      <StudioContext value={studio}>
        <ComposerProvider>
          <div style={{position: "fixed", inset: 0, display: "flex", flexDirection: "column"}}>{region}</div>
        </ComposerProvider>
      </StudioContext>
    </RoomContext>,
  );
  return {screen, session, connection, studio};
}
