/*
 * Keeps each dialog's promise pending until a test supplies the answer. Message boxes and open
 * dialogs have separate queues, which match calls with responses in order of arrival, so a test
 * may respond before or after the app asks. Error boxes need no answer and are only recorded.
 */
import type {
  BaseWindow,
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
} from "electron";
import {fakeApi} from "../fake-api.ts";

export interface ErrorBox {
  readonly title: string;
  readonly content: string;
}

/** Pairs open dialogs with a test's responses, whichever arrives first. */
function createDialogQueue<Options, Result>() {
  // At least one of these two lists is empty: a dialog waits only when no response is queued, and
  // a response is queued only when no dialog waits.
  const open: {readonly options: Options; respond(respond: Result): void}[] = [];
  const queued: ((options: Options) => Result)[] = [];
  return {
    open: () => open.map(({options}) => options),
    show: (options: Options) =>
      new Promise<Result>(resolve => {
        const respond = queued.shift();
        // If the response throws here, the promise rejects, so the error reaches the code that
        // opened the dialog.
        if (respond) resolve(respond(options));
        else open.push({options, respond: resolve});
      }),
    respond: (respond: (options: Options) => Result) => {
      const [dialog] = open;
      if (!dialog) return void queued.push(respond);
      dialog.respond(respond(dialog.options));
      // Removed only once the response has been computed. If that throws, for example over an
      // unknown button, the dialog stays open and can be answered again.
      open.shift();
    },
  };
}

/** Native dialogs. Each stays open until a test responds to it. */
export function createDialogs() {
  const errorBoxes: ErrorBox[] = [];
  const messageBoxes = createDialogQueue<MessageBoxOptions, MessageBoxReturnValue>();
  const openDialogs = createDialogQueue<OpenDialogOptions, OpenDialogReturnValue>();

  const dialog = fakeApi<Dialog>("dialog", {
    showErrorBox: (title, content) => {
      errorBoxes.push({title, content});
    },
    // The parent window is an optional first argument, so the options are always the last one.
    showMessageBox: (...args: [BaseWindow, MessageBoxOptions] | [MessageBoxOptions]) =>
      messageBoxes.show(args.length === 2 ? args[1] : args[0]),
    showOpenDialog: (...args: [BaseWindow, OpenDialogOptions] | [OpenDialogOptions]) =>
      openDialogs.show(args.length === 2 ? args[1] : args[0]),
  });

  return {
    dialog,
    errorBoxes: () => errorBoxes,
    messageBoxes: messageBoxes.open,
    respondToMessageBox: (button: string) =>
      messageBoxes.respond(({buttons = []}) => {
        // Electron reports the button by index: with Save and Cancel, responding "Cancel" gives 1.
        const response = buttons.indexOf(button);
        if (response < 0) throw new Error(`The message box offers ${buttons.join(", ")}, but not ${button}.`);
        return {response, checkboxChecked: false};
      }),
    openDialogs: openDialogs.open,
    /** An empty list cancels the dialog. */
    respondToOpenDialog: (filePaths: string[]) =>
      openDialogs.respond(() => ({canceled: filePaths.length === 0, filePaths})),
  };
}
