import type {Clipboard, ClipboardItem as ClipboardItemType} from "electron";
import {playing} from "./playing.ts";

/** The type under which Electron lists an OS format. Copied files appear only as text/uri-list. */
function listedType(format: string): string {
  if (format === "public.file-url") return "text/uri-list";
  return format.includes("/") ? format : `electron application/osclipboard;format="${format}"`;
}

/** What a format holds. A program may ask for a bookmark, which is no blob; the copied data has both faces. */
const data = (text: string) => Object.assign(new Blob([text]), {title: "", url: ""});
type Data = ReturnType<typeof data>;

/**
 * The system's clipboard. Every format is kept for itself: text that a page copied is never answered as the
 * address of a file.
 */
export function createClipboard() {
  let formats = new Map<string, Data>();

  const items = (): ClipboardItemType[] => {
    const current = formats;
    if (current.size === 0) return [];
    return [
      playing<ClipboardItemType>("ClipboardItem", {
        types: [...current.keys()],
        getType: async (type: string) => {
          const copied = current.get(type);
          if (!copied) throw new Error(`The clipboard item has no type ${type}.`);
          return copied;
        },
      }),
    ];
  };

  const clipboard = playing<Clipboard>("clipboard", {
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
    /** What another program copied, by the system's names of its formats. */
    setFormats: (copied: Readonly<Record<string, string>>) => {
      formats = new Map(Object.entries(copied).map(([format, text]) => [listedType(format), data(text)]));
    },
  };
}
