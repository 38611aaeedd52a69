import {type Resource, useResource} from "#src/lib/state/use-resource.ts";

const QUIET_ZONE_MODULES = 4;
const LIGHT = "#ffffff";

export interface QrStyle {
  readonly sizePx: number;
  readonly dark: string;
}

const DEFAULT_STYLE: QrStyle = {sizePx: 384, dark: "#252624"};

async function renderQrCode(text: string, {sizePx, dark}: QrStyle): Promise<string> {
  const {encode} = await import("uqr");
  const {size, data} = encode(text, {ecc: "M", border: QUIET_ZONE_MODULES});
  const canvas = Object.assign(document.createElement("canvas"), {width: sizePx, height: sizePx});
  const context = canvas.getContext("2d");
  if (!context) throw new Error("There is no 2D canvas.");
  context.fillStyle = LIGHT;
  context.fillRect(0, 0, sizePx, sizePx);
  context.fillStyle = dark;
  // Snapped to whole pixels: antialiased edges would leave light seams between dark modules.
  const edge = (index: number) => Math.round((index * sizePx) / size);
  for (const [y, row] of data.entries())
    for (const [x, isDark] of row.entries())
      if (isDark) context.fillRect(edge(x), edge(y), edge(x + 1) - edge(x), edge(y + 1) - edge(y));
  return canvas.toDataURL("image/png");
}

/** The link's QR code as a PNG data URL. An empty link renders nothing. */
export function useInvitationQr(
  link: string,
  style = DEFAULT_STYLE,
): Pick<Resource<string>, "data" | "error"> {
  return useResource(link ? [link] : null, () => renderQrCode(link, style));
}
