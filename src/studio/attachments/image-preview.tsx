import {ChevronLeft, ChevronRight, Download} from "lucide-react";
import {useLayoutEffect, useRef, useState} from "react";
import {Button, ErrorLine, IconButton, StatusLine} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {downloadBlob} from "#src/lib/download-file.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {TRANSFER_TIMEOUT_MS} from "#src/lib/studio/attachments/attachment-requests.ts";
import {useBlobUrl} from "./use-blob-url.ts";
import "./image-preview.css";

const KEY_STEPS = new Map([
  ["ArrowLeft", -1],
  ["ArrowRight", 1],
]);

interface PreviewImage {
  readonly id: string;
  readonly name: string;
  /** Without it, the image comes from `loadImage`. */
  readonly source?: string;
}

export interface ImagePreviewProps {
  readonly images: readonly PreviewImage[];
  /** Nothing is shown unless one of the images has this id. */
  readonly selectedId: string | undefined;
  readonly onSelect: (id: string) => void;
  readonly onClose: () => void;
  readonly loadImage?: (id: string, signal: AbortSignal) => Promise<Blob>;
}

export function ImagePreview({selectedId, onClose, ...props}: ImagePreviewProps) {
  const image = props.images.find(({id}) => id === selectedId);
  if (!image) return null;
  return (
    <Modal title="Image preview" wide onClose={onClose}>
      <Gallery {...props} image={image} />
    </Modal>
  );
}

type GalleryProps = Omit<ImagePreviewProps, "selectedId" | "onClose"> & {readonly image: PreviewImage};

function Gallery({images, image, onSelect, loadImage}: GalleryProps) {
  const root = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => makeOthersInert(root.current), []);

  const {data, error, reload} = useResource(
    loadImage && !image.source ? [image.id] : null,
    async signal => loadImage?.(image.id, signal),
    {timeoutMs: TRANSFER_TIMEOUT_MS},
  );
  const loadedUrl = useBlobUrl(data);
  const source = image.source ?? loadedUrl;
  const [brokenSource, setBrokenSource] = useState<string>();
  const hasFailed = source ? source === brokenSource : Boolean(error);
  const retry = () => {
    setBrokenSource(undefined);
    void reload();
  };

  const index = images.indexOf(image);
  const step = (offset: number) => onSelect((images.at((index + offset) % images.length) ?? image).id);
  useEventListener(document, "keydown", event => {
    const offset = KEY_STEPS.get(event.key);
    if (!offset || images.length < 2 || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    step(offset);
  });

  return (
    <div ref={root} className="image-preview">
      <div className="image-preview-stage">
        {hasFailed ? (
          <ErrorLine onRetry={retry}>Couldn’t load this image. Try again.</ErrorLine>
        ) : source ? (
          <img src={source} alt={image.name} onError={() => setBrokenSource(source)} />
        ) : (
          <StatusLine kind="busy">Loading image…</StatusLine>
        )}
      </div>
      <div className="image-preview-bar">
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long name scrolls, also by keyboard */}
        <p className="image-preview-name" tabIndex={0}>
          {image.name}
        </p>
        <div className="image-preview-position">
          {images.length > 1 && (
            <IconButton label="Previous image" onClick={() => step(-1)}>
              <ChevronLeft size={18} />
            </IconButton>
          )}
          <span aria-live="polite">
            {index + 1} of {images.length}
          </span>
          {images.length > 1 && (
            <IconButton label="Next image" onClick={() => step(1)}>
              <ChevronRight size={18} />
            </IconButton>
          )}
        </div>
        {loadImage && (
          <Button disabled={!data || hasFailed} onClick={() => data && downloadBlob(data, image.name)}>
            <Download size={16} aria-hidden="true" />
            Download
          </Button>
        )}
      </div>
    </div>
  );
}

/** Makes everything on the page inert but the dialog around `element`. Returns a function that undoes it. */
function makeOthersInert(element: Element | null): () => void {
  const others = [...document.querySelectorAll("body > :not([inert])")].filter(
    other => !other.contains(element),
  );
  for (const other of others) other.toggleAttribute("inert", true);
  return () => {
    for (const other of others) other.toggleAttribute("inert", false);
  };
}
