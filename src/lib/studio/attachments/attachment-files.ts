import type {MessageAttachment} from "#shared/service/records.ts";

const MIB = 1024 * 1024;
const PREVIEW_MAX_SIDE = 1024;
/** Data URL lengths: above the first the preview is encoded again, above the second it is rejected. */
const PREVIEW_TARGET_CHARS = 300_000;
const PREVIEW_MAX_CHARS = 350_000;

/** Raster formats only: an SVG opened from a blob URL could run scripts. */
export const isPreviewableImage = ({mimeType}: Pick<MessageAttachment, "mimeType">): boolean =>
  /^image\/(?:png|jpeg|gif|webp|bmp|avif)$/i.test(mimeType);

export const formatAttachmentSize = (bytes: number): string =>
  bytes < MIB ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / MIB).toFixed(1)} MB`;

export function readFileAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error("Could not read this file.", {cause: reader.error}));
    reader.readAsDataURL(file);
  });
}

/** Returns a small JPEG as a data URL, or undefined if the file is not an image. */
export async function makeImagePreview(file: Blob): Promise<string | undefined> {
  if (!isPreviewableImage({mimeType: file.type})) return undefined;
  const image = await createImageBitmap(file);
  try {
    const scale = Math.min(1, PREVIEW_MAX_SIDE / Math.max(image.width, image.height));
    const canvas = document.createElement("canvas");
    canvas.width = Math.max(1, Math.round(image.width * scale));
    canvas.height = Math.max(1, Math.round(image.height * scale));
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Could not prepare this image.");
    // JPEG has no alpha channel, and transparent pixels would turn black.
    context.fillStyle = "white";
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(image, 0, 0, canvas.width, canvas.height);

    let preview = canvas.toDataURL("image/jpeg", 0.8);
    if (preview.length > PREVIEW_TARGET_CHARS) preview = canvas.toDataURL("image/jpeg", 0.45);
    if (preview.length > PREVIEW_MAX_CHARS)
      throw new Error("This image is too detailed. Try a smaller image.");
    return preview;
  } finally {
    image.close();
  }
}
