import type {HistoryArchiveAnswer, HistoryArchiveFailure} from "#shared/bridge/transcripts.ts";
import type {GetOwner} from "#shell/account/account-transition.ts";
import type {ChannelOptions} from "#shell/bridge/channels.ts";
import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import type {IpcMainInvokeEvent} from "#shell/electron-types.ts";
import type {CheckoutLookup} from "#shell/local-projects/checkout-lookup.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";
import {archiveError, ERROR_TEXT} from "./archive-errors.ts";
import {
  type ArchiveReaderOptions,
  createProjectHistoryArchiveReader,
  type ProjectHistoryArchiveReader,
} from "./archive-reader.ts";

export interface ProjectHistoryArchiveOptions extends ChannelOptions {
  readonly discovery: CheckoutLookup;
  readonly getOwner: GetOwner;
  /** Options shared by every window's reader. */
  readonly readerOptions: Omit<ArchiveReaderOptions, "discovery">;
}

/** One window's reader, valid for the account and document it was created for. */
interface HistoryArchiveBinding {
  readonly owner: string;
  readonly frame: IpcMainInvokeEvent["senderFrame"];
  readonly reader: ProjectHistoryArchiveReader;
}

const failed = (error: HistoryArchiveFailure) => ({ok: false, error}) as const;
const accountChanged = failed({
  code: "ACCOUNT_CHANGED",
  message: "The signed-in account or window changed. Reopen previous conversations.",
});
const invalidRequest = failed({code: "INVALID_REQUEST", message: ERROR_TEXT.INVALID_REQUEST});

/** Registers the IPC handlers for saved transcripts. Each window gets its own reader. */
export function registerProjectHistoryArchive({
  handlers,
  trusted,
  discovery,
  getOwner,
  readerOptions,
}: ProjectHistoryArchiveOptions) {
  const bindings = new Map<WindowPage, HistoryArchiveBinding>();
  const {handle} = onlyTrusted(handlers, trusted);

  const currentOwner = (): string | null => {
    try {
      return getOwner();
    } catch {
      return null; // An unreadable vault counts as signed out.
    }
  };

  /** Returns the window's binding, or undefined if its account or document has changed. */
  const bind = ({sender, senderFrame: frame}: IpcMainInvokeEvent): HistoryArchiveBinding | undefined => {
    const owner = currentOwner();
    if (!owner) {
      bindings.clear();
      return undefined;
    }
    const bound = bindings.get(sender);
    if (bound && (bound.owner !== owner || bound.frame !== frame)) {
      bindings.delete(sender);
      return undefined;
    }
    const binding = bound ?? {
      owner,
      frame,
      reader: createProjectHistoryArchiveReader({...readerOptions, discovery}),
    };
    bindings.set(sender, binding);
    return binding;
  };

  /** The account or document may change while a request is in flight. */
  const isCurrent = (binding: HistoryArchiveBinding, event: IpcMainInvokeEvent): boolean =>
    bindings.get(event.sender) === binding &&
    currentOwner() === binding.owner &&
    event.senderFrame === binding.frame &&
    trusted(event);

  async function handleRequest<Page>(
    event: IpcMainInvokeEvent,
    args: readonly unknown[],
    operation: (reader: ProjectHistoryArchiveReader, checkoutId: unknown, options: unknown) => Promise<Page>,
  ): Promise<HistoryArchiveAnswer<Page>> {
    if (args.length !== 2) return invalidRequest;
    const binding = bind(event);
    if (binding === undefined) return accountChanged;
    let outcome: HistoryArchiveAnswer<Page>;
    try {
      outcome = {ok: true, value: await operation(binding.reader, args[0], args[1])};
    } catch (error) {
      const failure = archiveError(error);
      outcome = failed({...failure, message: failure.message});
    }
    return isCurrent(binding, event) ? outcome : accountChanged;
  }

  handle("kivo:projects:archive:list", (event, ...args) =>
    handleRequest(event, args, (reader, checkoutId, options) => reader.list(checkoutId, options)),
  );
  handle("kivo:projects:archive:read", (event, ...args) =>
    handleRequest(event, args, (reader, checkoutId, options) => reader.read(checkoutId, options)),
  );

  return Object.freeze({
    /** Disposes the reader of one window, or of all, which invalidates the tokens it signed. */
    invalidate(page?: WindowPage): void {
      if (page) bindings.delete(page);
      else bindings.clear();
    },
  });
}
