import {redactSecrets, stripControl} from "#shared/project-history.ts";
import {sampleText} from "../sample-text.ts";

/** Records of a session: short messages, and tool results of up to 30,000 characters. */
function* records(size: number): Generator<string> {
  for (let index = 0, written = 0; written < size; index++) {
    const start = (index * 7_919) % (sampleText.length - 30_000);
    const text = sampleText.slice(start, start + (index % 10 === 0 ? 30_000 : 40 + (index % 7) * 200));
    const line = JSON.stringify({
      type: index % 2 ? "assistant" : "user",
      uuid: `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`,
      sessionId: "7f9c24e8-3b12-4c5d-9e6f-0a1b2c3d4e5f",
      timestamp: "2026-03-01T12:00:00.000Z",
      cwd: "/home/ada/projects/engine",
      message: {role: "user", id: `msg_${index}`, content: [{type: "text", text}]},
    });
    written += line.length;
    yield line;
  }
}

function redactAll(value: unknown): unknown {
  if (typeof value === "string") return redactSecrets(stripControl(value));
  if (Array.isArray(value)) return value.map(redactAll);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [redactAll(key), redactAll(inner)]));
}

const ATTACKS = [
  "token:",
  "a,password\n",
  "--a-",
  "eyJ",
  "://a:",
  "\\",
  '"',
  "\x1b]",
  "-----BEGIN A",
  `${"a".repeat(59)} `,
];

/** Times redaction against a plain JSON round trip, and on adversarial 1 MB inputs. */
export function timeRedaction(size: number): void {
  const lines = [...records(size)];
  const megabytes = lines.reduce((sum, line) => sum + line.length, 0) / 1_000_000;
  const time = (name: string, work: () => void) => {
    work();
    const start = performance.now();
    work();
    const milliseconds = performance.now() - start;
    const speed = ((1_000 * megabytes) / milliseconds).toFixed(0);
    console.log(`  ${name.padEnd(50)} ${milliseconds.toFixed(0).padStart(6)} ms  ${speed} MB/s`);
  };
  console.log(`\nSpeed on ${lines.length} records, ${megabytes.toFixed(0)} MB`);
  time("parse and write as JSON", () => {
    for (const line of lines) JSON.stringify(JSON.parse(line));
  });
  time("parse, redact every text and key, write", () => {
    for (const line of lines) JSON.stringify(redactAll(JSON.parse(line)));
  });

  console.log("\nThe slowest texts of 1 MB");
  const timed = ATTACKS.map(piece => {
    const text = piece.repeat(1_000_000 / piece.length);
    const start = performance.now();
    redactSecrets(stripControl(text));
    return {piece, milliseconds: performance.now() - start};
  });
  for (const {piece, milliseconds} of timed.sort((a, b) => b.milliseconds - a.milliseconds).slice(0, 5))
    console.log(
      `  ${JSON.stringify(piece).slice(0, 48).padEnd(50)} ${milliseconds.toFixed(0).padStart(6)} ms`,
    );
}
