import {expect, onTestFinished, test} from "vitest";
import {page, userEvent} from "vitest/browser";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {BrowserPane} from "./browser-pane.tsx";

const REPORTER = `<script>
  const report = text => parent.postMessage({report: text}, "*");
  addEventListener("load", () => report("loaded"));
  addEventListener("keydown", ({key}) => report(key));
</script>`;

/** Shows a page beside a focused message field, and collects what the page reports. */
async function renderPreview(html: string) {
  const reports: unknown[] = [];
  const onMessage = ({data}: MessageEvent) => data?.report && reports.push(data.report);
  addEventListener("message", onMessage);
  onTestFinished(() => removeEventListener("message", onMessage));

  const {screen, studio, connection} = await renderInStudio(
    <>
      <textarea aria-label="Message" />
      <div style={{display: "grid", width: 400, height: 400}}>
        <BrowserPane />
      </div>
    </>,
  );
  const show = async (next: string) => {
    reports.length = 0;
    connection.files.set({"index.html": REPORTER + next});
    await expect.poll(() => reports).toContain("loaded");
    reports.length = 0;
  };
  const message = screen.getByLabelText("Message");
  await message.click();
  studio.openBrowserPane();
  await show(html);
  const frame = screen.getByTitle("Live project preview");
  return {screen, studio, connection, show, message, frame, preview: page.frameLocator(frame), reports};
}

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));

test.for([
  [
    "focuses a field",
    "<input><script>setInterval(() => document.querySelector('input').focus(), 30)</script>",
  ],
  ["focuses its window", "<script>setInterval(() => window.focus(), 30)</script>"],
  ["opens a dialog", "<dialog><input></dialog><script>document.querySelector('dialog').showModal()</script>"],
])("a page that %s gets no keys, and keeps running", async ([, html = ""]) => {
  const {message, frame, reports} = await renderPreview(html);
  await wait(300);
  await userEvent.keyboard("secret");
  await expect.element(message).toHaveValue("secret");
  expect(reports).toEqual([]);
  await expect.element(frame).toBeVisible();
});

/** A frame of its own is out of reach for the preview's script. */
const STEALER = `<iframe srcdoc="<script>
  onmessage = () => setInterval(() => window.focus(), 30);
</script>"></iframe>`;

test.for([
  ["at once", 'onload = () => frames[0].postMessage("", "*")'],
  ["after the user clicked in it", 'onclick = () => frames[0].postMessage("", "*")'],
])("a page that gets round this %s is stopped, and can run again", async ([when = "", script = ""]) => {
  const {screen, message, frame, preview} = await renderPreview(
    `<button>Press</button>${STEALER}<script>${script}</script>`,
  );
  if (when !== "at once") {
    await preview.getByRole("button").click();
    await message.click();
  }
  await expect.element(screen.getByText("Preview stopped")).toBeVisible();
  await expect.element(message).toHaveFocus();
  await screen.getByRole("button", {name: "Run again"}).click();
  await expect.element(frame).toBeVisible();
});

test("the page gets the keys once the user clicks or tabs into it, also after an update", async () => {
  const html = "<input><script>document.querySelector('input').focus()</script>";
  const {screen, show, message, preview, reports} = await renderPreview(html);
  await preview.getByRole("textbox").click();
  await wait(300);
  await userEvent.keyboard("a");
  await expect.poll(() => reports).toEqual(["a"]);

  for (const updated of ["A game that focuses nothing itself", `${html}<p>Updated</p>`]) {
    await show(updated);
    await wait(300);
    await userEvent.keyboard("b");
    await expect.poll(() => reports).toEqual(["b"]);
  }

  await message.click();
  await userEvent.keyboard("c");
  await expect.element(message).toHaveValue("c");
  await screen.getByRole("button", {name: "Refresh preview"}).click();
  await expect.poll(() => reports).toEqual(["b", "loaded"]);
  await userEvent.keyboard("{Tab}");
  await wait(300);
  await userEvent.keyboard("d");
  await expect.poll(() => reports).toEqual(["b", "loaded", "d"]);
});

test("a fragment link scrolls, and no other link replaces the page", async () => {
  const {message, frame, preview, reports} = await renderPreview(`
    <a href="#more">More</a> <a href="/">Home</a> <a href="about.html">About</a>
    <p id="more" style="margin: 2000px 0">More</p>
    <script>
      addEventListener("scroll", () =>
        report(scrollY ? "scrolled to " + document.querySelector(":target")?.id : "scrolled back"));
      addEventListener("pagehide", () => report("left"));
      addEventListener("click", () => report("clicked"));
    </script>`);
  await preview.getByRole("link", {name: "Home"}).click();
  await preview.getByRole("link", {name: "About"}).click();
  await preview.getByRole("link", {name: "More"}).click();
  await expect.poll(() => reports).toContain("scrolled to more");
  // As when the window takes the focus back before it hears of the click.
  message.element().focus();
  frame.element().focus();
  await wait(300);
  expect(reports).not.toContain("scrolled back");
  expect(reports).not.toContain("left");
});

test("a page that floods the window with messages is stopped", async () => {
  const {screen} = await renderPreview(`<script>
    setInterval(() => { for (let i = 0; i < 100; i++) parent.postMessage("", "*"); }, 10);
  </script>`);
  await expect.element(screen.getByText("The page was slowing down the window.")).toBeVisible();
});

test("a page runs only while the preview is visible, and one that is too large says so", async () => {
  const {screen, studio, connection, frame} = await renderPreview("Hello");
  await studio.closeBrowserPane();
  await expect.element(frame).not.toBeInTheDocument();

  const page = '<link href="a.css">'.repeat(5000);
  connection.files.set({"index.html": page, "a.css": "a".repeat(120_000)});
  studio.openBrowserPane();
  await expect.element(screen.getByText(/too large to preview/)).toBeVisible();
  connection.files.set({"index.html": "Small again"});
  await expect.element(frame).toBeVisible();
});
