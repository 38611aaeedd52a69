import {afterEach, expect, test} from "vitest";
import {render} from "vitest-browser-react";
import "#src/styles/base.css";
import {CubeView, type CubeViewProps} from "./cube-view.tsx";
import {AccountCube, WelcomeCube} from "./emblem-variants.tsx";

// The seed "abc": a log on cell (5, 10), still water with one bubble, a neon tetra from (4, 5) to (9, 4) and a
// red angelfish from (11, 9) to (3, 7).

afterEach(() => {
  delete document.documentElement.dataset.personalMotion;
});

async function show(props: Omit<CubeViewProps, "seed">) {
  const {container} = await render(<CubeView seed="abc" {...props} />);
  const view = container.querySelector<HTMLElement>(".cube-view");
  if (!view) throw new Error("There is no emblem.");
  const origin = view.getBoundingClientRect();
  const find = (selector: string) => [...view.querySelectorAll<HTMLElement>(selector)];
  /** The element's centre, relative to the emblem. */
  const middle = (element: Element | undefined) => {
    const {x = 0, y = 0, width = 0, height = 0} = element?.getBoundingClientRect() ?? {};
    return [Math.round(x - origin.x + width / 2), Math.round(y - origin.y + height / 2)];
  };
  return {view, find, middle};
}

test("up to 40 px renders only the ground and the first swimmer, without animation", async () => {
  const small = await show({size: 40, motion: "active"});
  expect(small.view.className).toBe("cube-view cube-still cube-small");
  expect(small.find("img").map(({className}) => className)).toEqual(["cube-ground", "cube-creature-icon"]);
  expect(small.view.getAnimations({subtree: true})).toEqual([]);

  const full = await show({size: 41, motion: "active"});
  expect(full.find(".cube-item, .cube-swimmer, .cube-shadow, .cube-bubble")).toHaveLength(6);
  expect(full.find(".cube-frame")).toHaveLength(0);
  expect((await show({size: 200})).find(".cube-frame")).toHaveLength(1);
});

test("positions sprites on their cells", async () => {
  const {view, find, middle} = await show({size: 400, motion: "still"});
  expect([view.clientWidth, view.clientHeight]).toEqual([350, 400]);
  // Its foot, (40, 127) of 80 × 150, is at (125, 250).
  expect(middle(find(".cube-item")[0])).toEqual([125, 198]);
  expect(find(".cube-swimmer").map(middle)).toEqual([
    [100, 120],
    [275, 220],
  ]);
  expect(find(".cube-shadow").map(middle)).toEqual([
    [100, 238],
    [275, 313],
  ]);
});

test("a swimmer reaches its far cell half-way through its cycle, and turns there", async () => {
  const {view, find, middle} = await show({size: 400, motion: "calm"});
  const seek = (share: number) => {
    for (const animation of view.getAnimations({subtree: true})) {
      const {delay = 0, duration} = animation.effect?.getComputedTiming() ?? {};
      animation.pause();
      animation.currentTime = delay + Number(duration) * share;
    }
  };
  const direction = () => {
    const [fish] = find(".cube-swimmer");
    return Number.parseFloat(fish ? getComputedStyle(fish).scale : "");
  };
  seek(0.46);
  expect(direction()).toBe(1);
  seek(0.5);
  // Half-way through its own cycle, the bobbing holds it 6 px lower.
  expect(middle(find(".cube-swimmer")[0])).toEqual([225, 95 + 6]);
  expect(Math.abs(direction())).toBeLessThan(0.1);
  // While paused the turn is a step, so the fish is never shown edge-on.
  view.style.setProperty("--emblem-play", "paused");
  expect(direction()).toBe(1);
  seek(0.54);
  expect(direction()).toBe(-1);
  seek(1);
  expect(middle(find(".cube-swimmer")[0])).toEqual([100, 120]);
});

test("the bubble count depends on the water and the motion", async () => {
  const bubbles = async (props: Partial<CubeViewProps>) =>
    (await show({size: 72, ...props})).find(".cube-bubble").length;
  expect(await bubbles({motion: "calm"})).toBe(0);
  expect(await bubbles({motion: "active"})).toBe(1);
  expect(await bubbles({motion: "calm", picks: {water: "Sparkling"}})).toBe(2);
  expect(await bubbles({motion: "active", picks: {water: "Sparkling"}})).toBe(3);
  expect(await bubbles({motion: "still", picks: {water: "Sparkling"}})).toBe(0);
});

test("respects reduced motion and --emblem-play: paused", async () => {
  const {view, find} = await show({size: 88, motion: "active"});
  const running = () => view.getAnimations({subtree: true}).filter(({playState}) => playState === "running");
  await expect.poll(() => running().length).toBeGreaterThan(0);
  document.documentElement.dataset.personalMotion = "reduce";
  expect(running()).toEqual([]);
  expect(find(".cube-bubble").map(bubble => getComputedStyle(bubble).opacity)).toEqual(["0"]);
  delete document.documentElement.dataset.personalMotion;
  view.style.setProperty("--emblem-play", "paused");
  expect(running()).toEqual([]);
});

test("the welcome emblem enlarges the mascot", async () => {
  const {container} = await render(<WelcomeCube seed="abc" size={400} className="auth-cube" />);
  expect(container.firstElementChild?.className).toBe("cube-scene auth-cube");
  const item = container.querySelector(".cube-item");
  expect(item?.getAttribute("src")).toContain("still-tobble");
  expect(Math.round(item?.getBoundingClientRect().width ?? 0)).toBe(128);
});

test("the account emblem is labelled and shows the avatar", async () => {
  const person = {id: "abc", name: "Ada", image: "avatars/tobbles/42.webp"};
  const screen = await render(<AccountCube person={person} />);
  const emblem = screen.getByRole("img", {name: "Ada · Tobble #42"});
  await expect.element(emblem).toHaveAttribute("data-tobble-id", "42");
  expect(emblem.element().querySelector(".cube-resident")?.getAttribute("src")).toBe(
    "./avatars/tobbles/42.webp",
  );
});
