import type {RepositoryReference} from "#shared/service/records.ts";
import {defineModule} from "../core.ts";
import {type Room, rooms} from "../projects/rooms.ts";

export interface RepositoryFile {
  readonly path: string;
  readonly mode: string;
  readonly bytes: number;
  readonly sha256: string;
  read(): Promise<Buffer>;
}

export interface Repository {
  readonly reference: RepositoryReference;
  readonly files: readonly RepositoryFile[];
}

/** The project repositories of rooms. */
export const repositories = defineModule(core => {
  const projects = rooms(core);
  const byRoom = new WeakMap<Room, Repository>();

  projects.extendSnapshot(room => ({projectRepository: byRoom.get(room)?.reference}));

  return {
    attach(room: Room, repository: Repository): void {
      byRoom.set(room, repository);
      projects.notifyChanged(room);
    },
    of: (room: Room) => byRoom.get(room),
  };
});
