import {useEffect, useState} from "react";

/** An object URL for the blob, revoked when the blob changes or the component unmounts. */
export function useBlobUrl(blob: Blob | undefined): string | undefined {
  const [current, setCurrent] = useState<{readonly blob: Blob; readonly url: string}>();
  useEffect(() => {
    if (!blob) return;
    const url = URL.createObjectURL(blob);
    setCurrent({blob, url});
    return () => URL.revokeObjectURL(url);
  }, [blob]);
  return current?.blob === blob ? current?.url : undefined;
}
