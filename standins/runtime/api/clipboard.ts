import type {Clipboard, ClipboardItem as ClipboardItemType} from "electron";
import {fakeApi} from "../fake-api.ts";

/** The type under which Electron lists an OS format. Copied files appear only as text/uri-list. */
function listedType(format: string): string {
  if (format === "public.file-url") return "text/uri-list";
  return format.includes("/") ? format : `electron application/osclipboard;format="${format}"`;
}

/** `getType` is typed as returning a Blob or a bookmark, so the value satisfies both. */
const data = (text: string) => Object.assign(new Blob([text]), {title: "", url: ""});
type Data = ReturnType<typeof data>;

/** The OS clipboard. Formats are stored separately: text written by a page never reads back as a file URL. */
export function createClipboard() {
  let formats = new Map<string, Data>();

  const items = (): ClipboardItemType[] => {
    const current = formats;
    if (current.size === 0) return [];
    return [
      fakeApi<ClipboardItemType>("ClipboardItem", {
        types: [...current.keys()],
        getType: async (type: string) => {
          const copied = current.get(type);
          if (!copied) throw new Error(`The clipboard item has no type ${type}.`);
          return copied;
        },
      }),
    ];
  };

  const clipboard = fakeApi<Clipboard>("clipboard", {
    clear: () => formats.clear(),
    has: async type => formats.has(type),
    read: async () => items(),
    readText: async () => (await formats.get("text/plain")?.text()) ?? "",
    writeText: async text => {
      formats = new Map([["text/plain", data(text)]]);
    },
  });

  return {
    clipboard,
    /** Simulates a copy in another application. Keys are MIME types or OS format names. */
    setFormats: (copied: Readonly<Record<string, string>>) => {
      formats = new Map(Object.entries(copied).map(([format, text]) => [listedType(format), data(text)]));
    },
  };
}
