/*
 * Holds the program's message boxes and open dialogs as pending questions, so that a test can read
 * them and decide the reply. Each kind has its own queue, where questions and answers are paired
 * in order of arrival, whichever comes first. Error boxes need no reply and are only recorded.
 */
import type {
  BaseWindow,
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
} from "electron";
import {playing} from "./playing.ts";

export interface ErrorBox {
  readonly title: string;
  readonly content: string;
}

/** Questions that wait for an answer, and answers given before their question came. */
function createQuestions<Options, Answer>() {
  const open: {readonly options: Options; answer(answer: Answer): void}[] = [];
  // At most one of the two lists holds entries: a question is stored only when no answer waits,
  // and an answer only when no question does.
  const ahead: ((options: Options) => Answer)[] = [];
  return {
    open: () => open.map(({options}) => options),
    ask: (options: Options) =>
      new Promise<Answer>(resolve => {
        // The answer is used up even if it then throws on these options, which rejects the asker's
        // promise.
        const answer = ahead.shift();
        if (answer) resolve(answer(options));
        else open.push({options, answer: resolve});
      }),
    answer: (answer: (options: Options) => Answer) => {
      const [question] = open;
      if (!question) return void ahead.push(answer);
      // Computed before the question is removed, so an answer that throws leaves the question open
      // for another try.
      question.answer(answer(question.options));
      open.shift();
    },
  };
}

/** The system's dialogs. They stay open until a test answers them, as they would in front of a user. */
export function createDialogs() {
  const errorBoxes: ErrorBox[] = [];
  const messageBoxes = createQuestions<MessageBoxOptions, MessageBoxReturnValue>();
  const openDialogs = createQuestions<OpenDialogOptions, OpenDialogReturnValue>();

  const dialog = playing<Dialog>("dialog", {
    showErrorBox: (title, content) => {
      errorBoxes.push({title, content});
    },
    showMessageBox: (...args: [BaseWindow, MessageBoxOptions] | [MessageBoxOptions]) =>
      messageBoxes.ask(args.length === 2 ? args[1] : args[0]),
    showOpenDialog: (...args: [BaseWindow, OpenDialogOptions] | [OpenDialogOptions]) =>
      openDialogs.ask(args.length === 2 ? args[1] : args[0]),
  });

  return {
    dialog,
    errorBoxes: () => errorBoxes,
    messageBoxes: messageBoxes.open,
    answerMessageBox: (button: string) =>
      messageBoxes.answer(({buttons = []}) => {
        // With the buttons Save and Cancel, Cancel gives 1. A box that lists no buttons accepts no
        // label.
        const response = buttons.indexOf(button);
        if (response < 0) throw new Error(`The message box offers ${buttons.join(", ")}, but not ${button}.`);
        return {response, checkboxChecked: false};
      }),
    openDialogs: openDialogs.open,
    /** No paths: the user cancels. */
    answerOpenDialog: (filePaths: string[]) =>
      openDialogs.answer(() => ({canceled: filePaths.length === 0, filePaths})),
  };
}
