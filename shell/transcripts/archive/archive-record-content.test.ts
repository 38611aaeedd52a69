import {generateKeyPairSync} from "node:crypto";
import {expect, test} from "vitest";
import {classify, sanitized} from "./archive-record-content.ts";

test("classifies rows by kind and speaker", () => {
  const results = {role: "user", content: [{type: "tool_result"}]};
  const calls = {content: [{type: "text"}, {type: "tool_use"}]};
  const rows: readonly (readonly [object, string])[] = [
    [{type: "turn_context", payload: {type: "message", role: "user"}}, "turn-context unknown"],
    [{type: "compacted"}, "compaction unknown"],
    [{type: "system", subtype: "compact_boundary"}, "compaction unknown"],
    [{type: "user", isCompactSummary: true, message: {role: "user"}}, "compaction unknown"],
    [{type: "user", message: results}, "tool-result tool"],
    [{type: "response_item", payload: {type: "function_call_output"}}, "tool-result tool"],
    [{type: "assistant", message: calls}, "tool-call assistant"],
    [{type: "response_item", payload: {type: "local_shell_call"}}, "tool-call assistant"],
    [{type: "response_item", payload: {type: "message", role: "user"}}, "message user"],
    [{type: "event_msg", payload: {type: "agent_message", message: "Hi"}}, "message assistant"],
    [{type: "user", message: {content: "Hi"}}, "message user"],
    [{type: "user", message: {role: "system"}}, "unsupported unknown"],
    [{type: "response_item", payload: {type: "message", role: "developer"}}, "unsupported unknown"],
    [{type: "session_meta", payload: {id: "1"}}, "metadata unknown"],
    [{type: "event_msg", payload: {type: "token_count"}}, "metadata unknown"],
    [{type: "event_msg", payload: {type: "novelty"}}, "unsupported unknown"],
    [{}, "unsupported unknown"],
  ];
  for (const [row, expected] of rows) {
    const {kind, speaker} = classify({...row});
    expect(`${kind} ${speaker}`, JSON.stringify(row)).toBe(expected);
  }
});

test("removes control text, secrets, and encrypted or binary content, and keeps the rest", () => {
  const notices = new Set<string>();
  const row =
    JSON.parse(String.raw`{"2":0,"a\u0007":"b\u0000c","1":null,"text":"password=hunter2!","API-Key":{"x":1},
    "tokens":3,"encrypted_content":"x","Signature":"x","block":{"type":"base64","data":"x"},"data":["x",true],
    "__proto__":{"polluted":true}}`);
  expect(JSON.stringify(sanitized(row, notices))).toBe(
    '{"1":null,"2":0,"a":"bc","text":"password=[redacted]","API-Key":"[redacted]","tokens":3,' +
      '"encrypted_content":{"omitted":"encrypted-not-accessible"},"Signature":"x",' +
      '"block":{"type":"base64","data":{"omitted":"binary-not-expanded"}},"data":["x",true],' +
      '"__proto__":{"polluted":true}}',
  );
  expect([...notices]).toEqual([
    "removed-control-text",
    "redacted-secret",
    "encrypted-not-accessible",
    "binary-not-expanded",
  ]);
});

test("redacts secret environment values and keeps their names", () => {
  const settings = {
    DB_PASSWORD: 'hunter"2',
    client_secret: "a1b2c3d4e5",
    PATH: "/bin",
    token_type: "bearer",
    KEYMAP: "us",
  };
  expect(sanitized({env: settings}, new Set())).toEqual({
    env: {...settings, DB_PASSWORD: "[redacted]", client_secret: "[redacted]"},
  });
});

test("redacts secrets in tool calls that only a label, another element or the program identifies", () => {
  const calls = [
    {element: "Password textbox", ref: "e5", text: "Summer2024"},
    {fields: [{name: "Password", type: "textbox", value: "Summer2024"}]},
    {env: [{name: "JWT_SECRET", value: "Summer2024"}]},
    {uid: "3_14", value: "Summer2024"},
    {command: ["tool", "login", "--password", "Summer2024"]},
    {command: ["sshpass", "-p", "Summer2024", "ssh"]},
  ];
  for (const call of calls) {
    const expected = JSON.stringify(call).replace("Summer2024", "[redacted]");
    const notices = new Set<string>();
    expect(JSON.stringify(sanitized(call, notices))).toBe(expected);
    expect([...notices]).toEqual(["redacted-secret"]);
  }
  const harmless = [{element: "Search box", ref: "e3", text: "Summer2024"}, ["--port", "3000", "token"]];
  expect(sanitized(harmless, new Set())).toEqual(harmless);
});

test("sanitises an object with thousands of labels and values in linear time", () => {
  const members = Array.from({length: 10_000}, (_, index) => [
    index % 2 ? `value${index}_text` : `name${index}`,
    "token-label",
  ]);
  const start = process.threadCpuUsage();
  sanitized(Object.fromEntries(members), new Set());
  expect(process.threadCpuUsage(start).user).toBeLessThan(2_000_000);
});

test("redacts a private key in the lines of an edit, keeping diff markers and other lines", () => {
  const {privateKey} = generateKeyPairSync("ec", {namedCurve: "P-256"});
  const pem = privateKey.export({type: "pkcs8", format: "pem"}).toString().trim().split("\n");
  const hunk = (marker: string, key: string[]) => [
    " # signing key",
    ...key.map(line => marker + line),
    " PORT=3000",
  ];
  for (const marker of ["+", "-", " "])
    for (const key of [pem, pem.slice(2), pem.slice(0, 3)]) {
      const notices = new Set<string>();
      const redacted = key.map(() => "[redacted]");
      expect(sanitized({structuredPatch: [{lines: hunk(marker, key)}]}, notices)).toEqual({
        structuredPatch: [{lines: hunk(marker, redacted)}],
      });
      expect([...notices]).toEqual(["redacted-secret"]);
    }
  expect(sanitized([1, ...pem, null], new Set())).toEqual([1, ...pem.map(() => "[redacted]"), null]);
});

test("enforces the depth and node limits and rejects colliding keys and infinite numbers", () => {
  const nested = (levels: number, innermost: unknown) => {
    let value = innermost;
    for (let level = 0; level < levels; level++) value = [value];
    return value;
  };
  const outcome = (row: unknown) => {
    try {
      sanitized(row, new Set());
      return "accepted";
    } catch (error) {
      return Object(error).code;
    }
  };
  expect(outcome(nested(64, "text"))).toBe("accepted");
  expect(outcome(nested(64, []))).toBe("accepted");
  expect(outcome(nested(64, [1]))).toBe("RECORD_TOO_COMPLEX");
  // The row, the key and the list count as nodes too.
  expect(outcome({a: Array(29_997).fill(0)})).toBe("accepted");
  expect(outcome({a: Array(29_998).fill(0)})).toBe("RECORD_TOO_COMPLEX");
  expect(outcome({a: 1, "a\u0001": 2})).toBe("RECORD_TOO_COMPLEX");
  expect(outcome(JSON.parse('{"a":1e999}'))).toBe("MALFORMED_RECORD");
});
