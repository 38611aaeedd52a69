// Created once: a formatter takes milliseconds to construct, too long for the task that opens the model menu.
const WHOLE = new Intl.NumberFormat(undefined, {maximumFractionDigits: 0});
const COMPACT = {
  1: new Intl.NumberFormat(undefined, {notation: "compact", maximumFractionDigits: 1}),
  2: new Intl.NumberFormat(undefined, {notation: "compact", maximumFractionDigits: 2}),
};

export const formatCount = (count: number): string => WHOLE.format(count);

export const formatCompactCount = (count: number, maximumFractionDigits: 1 | 2 = 2): string =>
  COMPACT[maximumFractionDigits].format(count);

export const formatUsageUsd = (amount: number, maximumFractionDigits = 6): string =>
  amount.toLocaleString(undefined, {
    style: "currency",
    currency: "USD",
    minimumFractionDigits: 2,
    maximumFractionDigits,
  });
