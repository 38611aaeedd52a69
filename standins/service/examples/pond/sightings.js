/**
 * Lists the sightings, each with a button that counts another one, and shows their total, at first
 * 9.
 */
const sightings = [
  {name: "Mallard", place: "By the willow", count: 3},
  {name: "Marsh frog", place: "Heard more than seen", count: 1},
  {name: "Emperor dragonfly", place: "Over the lilies", count: 5},
  {name: "Grey heron", place: "Not since Tuesday", count: 0},
];

function showTotal() {
  const total = sightings.reduce((sum, {count}) => sum + count, 0);
  document.querySelector("#total").textContent = `${total} animals`;
}

for (const sighting of sightings) {
  const row = document.createElement("li");
  row.innerHTML = `<span><strong>${sighting.name}</strong><small>${sighting.place}</small></span>`;

  // Added after `innerHTML` is set, because setting it later would remove the button.
  const button = row.appendChild(document.createElement("button"));
  button.textContent = sighting.count;
  button.title = `Count another ${sighting.name.toLowerCase()}`;
  button.addEventListener("click", () => {
    // Raises the number in the array too, because the total is summed from there.
    button.textContent = ++sighting.count;
    showTotal();
  });
  document.querySelector("#sightings").append(row);
}
showTotal();
