/** Saves a blob through the browser's download. The object URL must outlive the start of the download. */
export function downloadBlob(blob: Blob, fileName: string, revokeAfterMs = 30_000): void {
  const link = document.createElement("a");
  const url = URL.createObjectURL(blob);
  link.href = url;
  link.download = fileName;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), revokeAfterMs);
}

/** Saves a project file under the last segment of its path. */
export function downloadFileBlob(blob: Blob, path: string): void {
  downloadBlob(blob, path.split("/").at(-1) || "project-file");
}
