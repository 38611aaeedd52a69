/**
 * Shows a week of toggles for each habit and today's overall progress. `habits` holds one array of
 * booleans per habit, from six days ago to today, and the buttons of a row change that same array
 * before `update` redraws. `streak` is a global, so `streak.js` must load first.
 */
const DAY_MS = 86_400_000;
const week = [6, 5, 4, 3, 2, 1, 0].map(daysAgo => new Date(Date.now() - daysAgo * DAY_MS));
const habits = [];

function element(tag, properties, ...children) {
  const node = Object.assign(document.createElement(tag), properties);
  node.append(...children);
  return node;
}

function showProgress() {
  const done = habits.filter(days => days.at(-1)).length;
  const progress = document.querySelector("#progress");
  progress.textContent = `${done}/${habits.length}`;
  progress.style.setProperty("--done", `${(done / habits.length) * 100}%`);
}

function addHabit(name, marks = "-------") {
  const days = [...marks].map(mark => mark === "x");
  const label = element("span", {className: "streak"});
  const buttons = week.map((date, index) =>
    element("button", {
      textContent: date.toLocaleDateString("en", {weekday: "narrow"}),
      ariaLabel: `${name}, ${date.toLocaleDateString("en", {weekday: "long"})}`,
      onclick() {
        days[index] = !days[index];
        update();
      },
    }),
  );

  function update() {
    for (const [index, button] of buttons.entries()) button.ariaPressed = days[index];
    label.textContent = streak(days) ? `${streak(days)}-day streak` : "Start today";
    showProgress();
  }

  // Must come before `update`, which divides by the number of habits and would get 0/0 for the
  // first one.
  habits.push(days);
  const row = element("li", {}, element("h2", {}, name), label, element("div", {}, ...buttons));
  document.querySelector("#habits").append(row);
  update();
}

// Today is the last mark, so this is a 4-day streak. Two of the three samples are done today,
// which shows “2/3”.
addHabit("Morning walk", "xx-xxxx");
addHabit("Read ten pages", "-xxxxx-");
addHabit("Water the plants", "x--x-xx");

document.querySelector("#new-habit").addEventListener("keydown", ({key, target}) => {
  if (key !== "Enter" || !target.value.trim()) return;
  addHabit(target.value.trim());
  target.value = "";
});
