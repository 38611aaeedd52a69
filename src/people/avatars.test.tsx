import {expect, test, vi} from "vitest";
import {userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import "../styles/base.css";
import {setFavoriteAvatar} from "../lib/people/favorite-avatars.ts";
import {savePersonalCustomization} from "../lib/people/personal/personal-customization.ts";
import {Avatar} from "./avatar.tsx";
import {FavoriteAvatarTray} from "./favorite-avatar-tray.tsx";
import {usePersonalCustomizationDocument} from "./use-personal-customization-document.ts";

// The test server has no avatar images, so every one fails to load.

test("falls back when an image is missing, and still tries the next one", async () => {
  const sources: (string | null)[] = [];
  const person = (number: number) => ({id: "ada", name: "Ada", image: `avatars/tobbles/${number}.webp`});
  const screen = await render(<Avatar member={person(7)} small className="owner" />);
  const picture = screen.getByRole("img", {name: "Ada · Tobble #7"}).element().querySelector("img");
  if (!picture) throw new Error("There is no picture.");
  new MutationObserver(() => sources.push(picture.getAttribute("src"))).observe(picture, {
    attributeFilter: ["src"],
  });
  await expect.poll(() => picture.getAttribute("src")).toBe("./avatars/tobble-fallback.svg");
  await screen.rerender(<Avatar member={person(8)} />);
  await expect.poll(() => sources).toContain("./avatars/tobbles/8.webp");
  await expect.poll(() => sources.at(-1)).toBe("./avatars/tobble-fallback.svg");
});

test("adds, previews and removes favourites without losing the focus", async () => {
  const select = vi.fn();
  setFavoriteAvatar("ada", 1234, true);
  const screen = await render(<FavoriteAvatarTray accountId="ada" selected={7} onSelect={select} />);
  await screen.getByRole("button", {name: "Favorite selected tobble"}).click();
  await expect.element(screen.getByRole("status")).toHaveTextContent("Tobble #7 added to favorites.");
  await expect.element(screen.getByText("2/24")).toBeVisible();

  await screen.getByRole("button", {name: "Preview favorite tobble 1234"}).click();
  expect(select).toHaveBeenCalledWith(1234);

  screen.getByRole("button", {name: "Remove tobble 1234 from favorites"}).element().focus();
  await userEvent.keyboard("{Enter}");
  await expect.element(screen.getByRole("button", {name: "Remove selected favorite"})).toHaveFocus();
  await expect.element(screen.getByRole("status")).toHaveTextContent("Tobble #1,234 removed from favorites.");
});

test("a full tray disables adding but allows removing", async () => {
  for (let number = 1; number <= 24; number++) setFavoriteAvatar("bob", number, true);
  const screen = await render(<FavoriteAvatarTray accountId="bob" selected={99} onSelect={() => {}} />);
  await expect.element(screen.getByRole("button", {name: "Favorite selected tobble"})).toBeDisabled();
  await expect
    .element(screen.getByText("Your tray is full. Remove a favorite to make room.", {exact: false}))
    .toBeVisible();
  await screen.rerender(<FavoriteAvatarTray accountId="bob" selected={3} onSelect={() => {}} />);
  await expect.element(screen.getByRole("button", {name: "Remove selected favorite"})).toBeEnabled();
});

function Document({accountId}: {accountId: string | null}) {
  const {lineWrap} = usePersonalCustomizationDocument(accountId);
  return <p>{lineWrap ? "Lines wrap" : "Lines run on"}</p>;
}

test("applies preferences to the root element, including changes from another window", async () => {
  const {style, dataset} = document.documentElement;
  const screen = await render(<Document accountId="ada" />);
  expect(dataset).toMatchObject({personalMotion: "system", personalCursor: "tobble"});
  expect(style.getPropertyValue("--local-cursor")).toBe("");

  savePersonalCustomization("ada", {cursorStyle: "arrow", editorFontSize: 18});
  await expect.poll(() => dataset.personalCursor).toBe("arrow");
  expect(style.getPropertyValue("--local-cursor")).toContain("data:image/svg+xml,");
  expect(style.getPropertyValue("--personal-editor-size")).toBe("18px");

  const frame = document.body.appendChild(document.createElement("iframe"));
  frame.contentWindow?.localStorage.setItem("orbelle:user:ada:customization:v1", '{"lineWrap":true}');
  await expect.element(screen.getByText("Lines wrap")).toBeVisible();
  frame.remove();

  await screen.rerender(<Document accountId={null} />);
  await expect.element(screen.getByText("Lines run on")).toBeVisible();
  await screen.unmount();
  expect(style.getPropertyValue("--personal-editor-size")).toBe("");
  expect(dataset.personalMotion).toBeUndefined();
});
