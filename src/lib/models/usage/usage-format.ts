// Constructing a formatter is slow, and the model menu formats hundreds of numbers.
const formatters = new Map<string, Intl.NumberFormat>();

function format(value: number, options: Intl.NumberFormatOptions): string {
  const key = JSON.stringify(options);
  const formatter = formatters.get(key) ?? new Intl.NumberFormat(undefined, options);
  formatters.set(key, formatter);
  return formatter.format(value);
}

export const formatCount = (count: number): string => format(count, {maximumFractionDigits: 0});

export const formatCompactCount = (count: number, maximumFractionDigits = 2): string =>
  format(count, {notation: "compact", maximumFractionDigits});

export const formatUsageUsd = (amount: number, maximumFractionDigits = 6): string =>
  format(amount, {style: "currency", currency: "USD", minimumFractionDigits: 2, maximumFractionDigits});
