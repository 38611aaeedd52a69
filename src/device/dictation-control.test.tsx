import {useRef, useState} from "react";
import {expect, test} from "vitest";
import {page} from "vitest/browser";
import {render} from "vitest-browser-react";
import {runLeaveTasks} from "../lib/app/leaving/leave-guards.ts";
import type {ShellBridge} from "../lib/bridge.ts";
import {fakeDictation} from "../lib/device/testing/fake-dictation.ts";
import {AvailableDictationControl, type DictationControlProps} from "./dictation-control.tsx";

function Draft(props: Partial<DictationControlProps> & {readonly bridge: ShellBridge}) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [value, setValue] = useState("");
  const [host, setHost] = useState<HTMLElement | null>(null);
  return (
    <>
      <textarea ref={field} value={value} onChange={event => setValue(event.target.value)} />
      <AvailableDictationControl
        scopeKey="a"
        value={value}
        onChange={setValue}
        textareaRef={field}
        previewHost={host}
        {...props}
      />
      <div ref={setHost} />
    </>
  );
}

const button = (name: string) => page.getByRole("button", {name});
const field = page.getByRole("textbox");

test("keeps a text that does not fit as a preview until it is dismissed", async () => {
  await render(<Draft bridge={fakeDictation().bridge} maxLength={8} />);
  await button("Dictate message").click();
  await button("Stop dictation").click();
  await expect.element(page.getByText(/would exceed this message’s limit/)).toBeVisible();
  await expect.element(page.getByLabelText("Dictation preview")).toHaveTextContent("high tide");
  await button("Dismiss dictation feedback").click();
  await expect.element(page.getByLabelText("Dictation preview")).not.toBeInTheDocument();
  await expect.element(field).toHaveFocus();
  await expect.element(field).toHaveValue("");
});

test("explains why it is unavailable, and works after a successful check", async () => {
  const {bridge} = fakeDictation();
  bridge.getDictationStatus.mockResolvedValueOnce({
    available: false,
    locale: "",
    reason: "Allow the microphone.",
  });
  await render(<Draft bridge={bridge} />);
  await button("Dictate message").click();
  await expect.element(page.getByRole("status")).toHaveTextContent("Allow the microphone.");
  await button("Check again").click();
  await expect.element(page.getByRole("status")).not.toBeInTheDocument();

  bridge.startDictation.mockRejectedValueOnce(new Error("Lost."));
  await button("Dictate message").click();
  await expect.element(page.getByText(/You can cancel safely. Lost./)).toBeVisible();
});

test.each([{scopeKey: "b"}, {disabled: true}])(
  "%j cancels the dictation without inserting it",
  async change => {
    const {bridge} = fakeDictation();
    const screen = await render(<Draft bridge={bridge} />);
    await button("Dictate message").click();
    await screen.rerender(<Draft bridge={bridge} {...change} />);
    await expect.poll(() => bridge.cancelDictation).toHaveBeenCalledOnce();
    await expect.element(button("Dictate message")).toBeVisible();
    await expect.element(field).toHaveValue("");
  },
);

test("leaving the project finishes the dictation into the draft", async () => {
  await render(<Draft bridge={fakeDictation().bridge} />);
  await button("Dictate message").click();
  await runLeaveTasks();
  await expect.element(field).toHaveValue("high tide");
});
