/**
 * Turns a byte count into short English text, dividing by 1000 until the rounded value fits its
 * unit.
 */
const UNITS = ["KB", "MB", "GB", "TB", "PB"] as const;

const oneDecimal = (value: number) => Math.round(value * 10) / 10;

/** Formats a size in decimal units: "999 bytes", "1.5 KB", "67.1 MB". */
export function formatBytes(bytes: number): string {
  // NaN, infinite and negative sizes count as 0.
  const whole = Number.isFinite(bytes) && bytes > 0 ? Math.round(bytes) : 0;
  if (whole < 1000) return whole === 1 ? "1 byte" : `${whole} bytes`;
  let value = whole / 1000;
  let unit = 0;
  // Tests the rounded value: 999_950 bytes are 999.95 KB, which would print as 1,000 KB, so it
  // becomes 1 MB.
  while (oneDecimal(value) >= 1000 && unit < UNITS.length - 1) {
    value /= 1000;
    unit++;
  }
  return `${oneDecimal(value).toLocaleString("en-US", {maximumFractionDigits: 1})} ${UNITS[unit]}`;
}
