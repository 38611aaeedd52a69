/** Counts consecutive days back from today, which is the last entry. */
function streak(days) {
  const finished = days.at(-1) ? days : days.slice(0, -1);
  return finished.length - 1 - finished.lastIndexOf(false);
}

globalThis.streak = streak;
