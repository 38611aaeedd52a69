/** The page in the agent's browser: a mock sign-in form that reacts to input and renders to a JPEG. */
import type {HandoffInput} from "./handoff-input.ts";

/**
 * Sets the size of the drawing and is sent with each frame, so click coordinates are in the same
 * pixels as the layout below.
 */
export const VIEWPORT = {width: 1280, height: 800};

type Control = "email" | "password" | "submit";

/**
 * Input yields a new object instead of changing this one, so a page that is being rendered stays
 * as it was.
 */
export interface RemotePage {
  readonly url: string;
  readonly focus: Control | undefined;
  readonly email: string;
  readonly password: string;
  /**
   * Set by submitting with an empty field, and cleared by the next edit or navigation.
   */
  readonly isIncomplete: boolean;
  readonly isSignedIn: boolean;
}

const TAB_ORDER: readonly Control[] = ["email", "password", "submit"];
const FORM = {left: 380, width: 520, height: 68};
/**
 * Used for drawing and for hit testing, so moving a control here moves its clickable area along
 * with it.
 */
const TOPS: Readonly<Record<Control, number>> = {email: 312, password: 444, submit: 560};

export const openPage = (url: string): RemotePage => ({
  url,
  focus: "email",
  email: "",
  password: "",
  isIncomplete: false,
  isSignedIn: false,
});

export const pageTitle = ({isSignedIn}: RemotePage): string => (isSignedIn ? "Your orders" : "Sign in");

function submit(page: RemotePage): RemotePage {
  if (!page.email || !page.password) return {...page, isIncomplete: true};
  return {...page, isSignedIn: true, url: new URL("/orders", page.url).href};
}

/**
 * Without a focused text field, the input is dropped and the page is returned unchanged.
 */
function editField(page: RemotePage, change: (value: string) => string): RemotePage {
  const {focus} = page;
  if (focus !== "email" && focus !== "password") return page;
  return {...page, [focus]: change(page[focus]), isIncomplete: false};
}

/**
 * The order of the checks matters: navigation comes first because it has to work after signing in
 * too, when all other input is ignored.
 */
export function applyInput(page: RemotePage, input: HandoffInput): RemotePage {
  if (input.type === "navigate") return openPage(input.url);
  if (page.isSignedIn || input.type === "scroll") return page;
  if (input.type === "type") return editField(page, value => value + input.text);
  if (input.type === "click") {
    // The end is exclusive: x from 380 to 899 hits a control, and 900 misses.
    const within = (value: number, start: number, length: number) => value >= start && value < start + length;
    const focus = TAB_ORDER.find(
      control => within(input.x, FORM.left, FORM.width) && within(input.y, TOPS[control], FORM.height),
    );
    // A click outside the controls removes the focus. A right click on the button only focuses it.
    return focus === "submit" && input.button !== "right" ? submit(page) : {...page, focus};
  }
  // Submits wherever the focus is, even if nothing has it.
  if (input.key === "Enter") return submit(page);
  // Splits by code point, so an emoji made of two UTF-16 units is not cut in half.
  if (input.key === "Backspace") return editField(page, value => [...value].slice(0, -1).join(""));
  if (input.key !== "Tab") return page;
  const step = input.modifiers?.includes("Shift") ? -1 : 1;
  // No focus counts as the button, so Tab gives 2 + 1 = 3, which wraps to 0, the e-mail field.
  // Shift+Tab from the e-mail field gives -1, which `at` reads as the last control.
  const index = TAB_ORDER.indexOf(page.focus ?? "submit") + step;
  return {...page, focus: TAB_ORDER.at(index % TAB_ORDER.length)};
}

const INK = "#17302b";
const MUTED = "#5b706b";
const BRAND = "#0f766e";

/**
 * Draws at most the last 40 characters, without control characters and lone surrogates, which
 * could make the SVG unreadable. The text is cut before it is escaped, so no entity is split.
 * `attributes` goes in unescaped and must be literal markup.
 */
function text(x: number, y: number, size: number, content: string, attributes = ""): string {
  const printable = [...content.replaceAll(/[\p{Control}\p{Surrogate}\ufffe\uffff]/gu, "")]
    .slice(-40)
    .join("");
  // The ampersand goes first; otherwise the `&` in `&lt;` would be escaped again.
  const escaped = printable.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  return `<text x="${x}" y="${y}" font-size="${size}" ${attributes}>${escaped}</text>`;
}

function box(page: RemotePage, control: Control, fill: string): string {
  const stroke =
    page.focus === control ? `stroke="#14b8a6" stroke-width="4"` : `stroke="#c3d1ce" stroke-width="2"`;
  const {left, width, height} = FORM;
  return `<rect x="${left}" y="${TOPS[control]}" width="${width}" height="${height}" rx="12" fill="${fill}" ${stroke}/>`;
}

/**
 * Shows the last 26 characters, so the end stays visible while the user types. The caret is added
 * after the cut and does not count.
 */
function field(page: RemotePage, control: Control, label: string, value: string): string {
  const caret = page.focus === control ? "|" : "";
  return (
    text(FORM.left, TOPS[control] - 14, 23, label, `fill="${MUTED}"`) +
    box(page, control, "#fff") +
    text(FORM.left + 20, TOPS[control] + 43, 26, [...value].slice(-26).join("") + caret)
  );
}

function signInForm(page: RemotePage): string {
  const note = page.isIncomplete
    ? text(640, 684, 22, "Enter an e-mail address and a password.", `text-anchor="middle" fill="#b42318"`)
    : text(640, 684, 22, "Any details will do.", `text-anchor="middle" fill="${MUTED}"`);
  // The password is drawn only as bullets, one per UTF-16 unit.
  return [
    text(FORM.left, 226, 42, "Welcome back", `font-weight="bold"`),
    field(page, "email", "E-mail", page.email),
    field(page, "password", "Password", "•".repeat(page.password.length)),
    box(page, "submit", BRAND),
    text(640, TOPS.submit + 43, 26, "Sign in", `text-anchor="middle" font-weight="bold" fill="#fff"`),
    note,
  ].join("");
}

function orders({email}: RemotePage): string {
  const rows = ["Duck feed, 5 kg", "Pond net", "Water lily"].map((item, index) => {
    // Puts the rows at 330, 440 and 550. With a height of 88 the last one ends at 638, inside the
    // white card, which ends at 740.
    const top = 330 + index * 110;
    return (
      `<rect x="${FORM.left}" y="${top}" width="${FORM.width}" height="88" rx="12" fill="#eef6f4"/>` +
      text(FORM.left + 24, top + 53, 26, item) +
      text(FORM.left + FORM.width - 24, top + 53, 22, "Delivered", `text-anchor="end" fill="${BRAND}"`)
    );
  });
  const heading = text(FORM.left, 226, 42, "Your orders", `font-weight="bold"`);
  return heading + text(FORM.left, 276, 23, email, `fill="${MUTED}"`) + rows.join("");
}

export async function renderPage(page: RemotePage): Promise<Buffer> {
  // Loads the image library at the first render, not when the module is imported; later calls get
  // the cached module.
  const {default: sharp} = await import("sharp");
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${VIEWPORT.width}" height="${VIEWPORT.height}"
      font-family="Helvetica, Arial, sans-serif" fill="${INK}">
    <rect width="100%" height="100%" fill="#e6f0ee"/>
    <rect width="100%" height="88" fill="#fff"/>
    <circle cx="64" cy="44" r="20" fill="${BRAND}"/>
    <path d="M52 46q6-9 12 0t12 0" fill="none" stroke="#fff" stroke-width="4" stroke-linecap="round"/>
    ${text(100, 54, 28, "Pond Supplies", `font-weight="bold"`)}
    ${text(1236, 53, 22, new URL(page.url).hostname, `text-anchor="end" fill="${MUTED}"`)}
    <rect x="324" y="140" width="632" height="600" rx="24" fill="#fff"/>
    ${page.isSignedIn ? orders(page) : signInForm(page)}
  </svg>`;
  return await sharp(Buffer.from(svg)).jpeg({quality: 85}).toBuffer();
}
