type ToolActivityKind =
  | "read"
  | "write"
  | "edit"
  | "run"
  | "search"
  | "find"
  | "list"
  | "fetch"
  | "web"
  | "agent"
  | "plan"
  | "view"
  | "skill";

const TOOL_ACTIVITY_KINDS: ReadonlyMap<string, ToolActivityKind> = new Map(
  Object.entries<ToolActivityKind>({
    read: "read",
    write: "write",
    create: "write",
    edit: "edit",
    multiedit: "edit",
    patch: "edit",
    apply_patch: "edit",
    notebookedit: "edit",
    str_replace: "edit",
    bash: "run",
    shell: "run",
    command: "run",
    exec: "run",
    grep: "search",
    search: "search",
    lsp: "search",
    glob: "find",
    find: "find",
    ls: "list",
    list: "list",
    webfetch: "fetch",
    fetch: "fetch",
    websearch: "web",
    task: "agent",
    agent: "agent",
    spawn_agent: "agent",
    todowrite: "plan",
    todoread: "plan",
    todo: "plan",
    view_image: "view",
    view: "view",
    skill: "skill",
  }),
);

const TOOL_ACTIVITY_TEXTS: Readonly<Record<ToolActivityKind, string>> = {
  read: "Reading a file",
  write: "Writing a file",
  edit: "Editing files",
  run: "Running a command",
  search: "Searching the code",
  find: "Finding files",
  list: "Listing files",
  fetch: "Reading a web page",
  web: "Searching the web",
  agent: "Starting a subagent",
  plan: "Updating the plan",
  view: "Viewing an image",
  skill: "Using a skill",
};

const FILE_VERBS: ReadonlyMap<ToolActivityKind, string> = new Map([
  ["read", "Reading"],
  ["write", "Writing"],
  ["edit", "Editing"],
  ["view", "Viewing"],
]);

const COMMAND_VERB_GERUNDS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    run: "Running",
    show: "Showing",
    list: "Listing",
    check: "Checking",
    install: "Installing",
    build: "Building",
    create: "Creating",
    remove: "Removing",
    delete: "Deleting",
    find: "Finding",
    search: "Searching",
    read: "Reading",
    print: "Printing",
    count: "Counting",
    get: "Getting",
    update: "Updating",
    test: "Testing",
    start: "Starting",
    stop: "Stopping",
    fetch: "Fetching",
    open: "Opening",
    inspect: "Inspecting",
    display: "Displaying",
    view: "Viewing",
    compile: "Compiling",
    format: "Formatting",
    lint: "Linting",
    verify: "Verifying",
    look: "Looking",
    move: "Moving",
    copy: "Copying",
    rename: "Renaming",
    make: "Making",
    add: "Adding",
    fix: "Fixing",
    clean: "Cleaning",
  }),
);

/** Commands that only launch or set up another command. */
const COMMAND_WRAPPERS = new Set("sleep cd export env set unset true source . time nohup sudo".split(" "));

/** Commands whose first argument is a subcommand. */
const SUBCOMMAND_PROGRAMS = new Set(
  (
    "git npm npx pnpm yarn bun deno docker kubectl cargo go gh make pip pip3 uv poetry terraform brew apt " +
    "composer mvn gradle dotnet rails mix swift flutter tsc vite jest vitest pytest"
  ).split(" "),
);

const PHRASE_MAX_WORDS = 5;
const LEAF_MAX_CHARS = 40;

/** Matches words that are meaningless to a reader or may contain a secret: assignments, URLs, hashes, long ids. */
function looksOpaque(word: string): boolean {
  return (
    /[=@:]|[0-9a-f]{16}/i.test(word) || (word.length > 20 && /\d/.test(word) && /\p{Letter}/u.test(word))
  );
}

/** The basename, if the text is a path. */
function pathLeafName(text: string): string | undefined {
  const path = text.trim();
  if (!/^[\w./@+-]+$/.test(path) || !/[./]/.test(path)) return undefined;
  const leaf = path.split("/").findLast(Boolean) ?? "";
  const isName = leaf !== "" && leaf !== "." && leaf !== ".." && leaf.length <= LEAF_MAX_CHARS;
  return isName && !looksOpaque(leaf) ? leaf : undefined;
}

/** Turns "Run the tests." into "Running the tests". */
function commandPhraseLabel(command: string): string | undefined {
  const [verb = "", ...words] = command
    .trim()
    .replace(/(?<![.!…])[.!…]+$/, "")
    .split(/\s+/);
  const gerund = COMMAND_VERB_GERUNDS.get(verb.toLowerCase());
  if (!gerund || words.length >= PHRASE_MAX_WORDS) return undefined;
  if (!words.every(word => /^[a-z][a-z'’-]*$/i.test(word) && !looksOpaque(word))) return undefined;
  return [gerund, ...words.map(word => word.toLowerCase())].join(" ");
}

/** The program that a shell command line runs first, with its subcommand where it has one. */
function commandLabel(command: string): string | undefined {
  for (const segment of command.split(/&&|\|\||[;|\n\r]/)) {
    const [first = "", next = ""] = segment.split(/\s+/).filter(word => word && !/^[A-Za-z_]\w*=/.test(word));
    const program = first.split("/").at(-1) ?? "";
    if (!program || COMMAND_WRAPPERS.has(program)) continue;
    if (!/^[a-z][\w.+-]{0,23}$/.test(program) || looksOpaque(program)) return undefined;
    return SUBCOMMAND_PROGRAMS.has(program) && /^[a-z][a-z-]{1,19}$/.test(next)
      ? `${program} ${next}`
      : program;
  }
  return undefined;
}

function genericToolLabel(name: string): string {
  if (!/^[A-Za-z][\w -]{0,23}$/.test(name) || name.includes("__") || looksOpaque(name)) return "Using tools";
  const words = name
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .split(/[_\s-]+/)
    .filter(Boolean);
  return words.length <= 2 ? `Using ${words.join(" ").toLowerCase()}` : "Using tools";
}

/** What a tool call does, in a few words: "Reading report.txt", "Running git status". */
export function toolActivityLabel(tool: {readonly name?: string; readonly title?: string}): string {
  const name = (tool.name ?? "").trim();
  const title = (tool.title ?? "").trim();
  const [, prefix, rest] = /^([A-Za-z_]+):\s+(\S.*)$/s.exec(title) ?? [];
  const subject = rest?.split(/\r?\n/, 1)[0];
  const kind =
    TOOL_ACTIVITY_KINDS.get(name.toLowerCase()) ??
    TOOL_ACTIVITY_KINDS.get(prefix?.toLowerCase() ?? "") ??
    (/^View\s/.test(title) ? "view" : undefined);
  if (!kind) return genericToolLabel(name || (prefix ?? ""));

  const fileVerb = FILE_VERBS.get(kind);
  if (fileVerb) {
    const path = subject ?? (kind === "view" ? title.replace(/^View\s+/, "") : "");
    const leaf = pathLeafName(path);
    return leaf ? `${fileVerb} ${leaf}` : TOOL_ACTIVITY_TEXTS[kind];
  }
  if (kind === "run") {
    const isBareTitle = name.toLowerCase() === "bash" && title.toLowerCase() !== "bash";
    const command = subject ?? (isBareTitle ? title : "");
    const program = commandLabel(command);
    return commandPhraseLabel(command) ?? (program ? `Running ${program}` : TOOL_ACTIVITY_TEXTS.run);
  }
  return TOOL_ACTIVITY_TEXTS[kind];
}
