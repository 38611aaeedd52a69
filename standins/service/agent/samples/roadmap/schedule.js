/** Gives each task its start and end week. A task must be listed after those it needs. */
function schedule(tasks) {
  const planned = new Map();
  for (const task of tasks) {
    const ends = task.needs.map(name => planned.get(name).end);
    const start = Math.max(0, ...ends);
    planned.set(task.name, {...task, start, end: start + task.weeks});
  }
  return [...planned.values()];
}

globalThis.schedule = schedule;
