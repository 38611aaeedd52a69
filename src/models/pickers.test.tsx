import {useState} from "react";
import {describe, expect, test, vi} from "vitest";
import {page, userEvent} from "vitest/browser";
import type {ModelInfo} from "#shared/service/records.ts";
import {useEffortPreference, useHarnessEffortOptions} from "../lib/models/effort/use-effort.ts";
import {useHarnessSelection} from "../lib/models/harness/harness-selection.ts";
import {useHarnessCatalog} from "../lib/models/harness/use-harness-catalog.ts";
import {CATALOG, MODELS, OPUS, optionsResponse, SONNET} from "../lib/models/testing/fixtures.ts";
import {type FakeRoutes, fakeService, withRequest} from "../testing/fake-service.ts";
import {testModel} from "../testing/records.ts";
import {renderSignedIn} from "../testing/render-signed-in.tsx";
import {EffortPicker} from "./effort-picker.tsx";
import {HarnessPicker} from "./harness-picker.tsx";
import {ModelPicker} from "./model-picker.tsx";

const button = (name: string | RegExp) => page.getByRole("button", {name, exact: true});

function ModelHost({initial}: {initial: string}) {
  const [models, setModels] = useState<readonly ModelInfo[]>([SONNET, OPUS]);
  const [value, setValue] = useState(initial);
  const router = {auto: value === "", available: true, onAuto: () => setValue("")};
  return (
    <ModelPicker {...{models, value, router}} harnessOptions={[]} onChange={setValue} onCatalog={setModels} />
  );
}

describe("model picker", () => {
  async function open(routes: FakeRoutes, initial = OPUS.id) {
    fakeService(routes);
    await renderSignedIn(<ModelHost initial={initial} />);
    await button(/^Model: /).click();
    await expect.element(page.getByRole("listbox")).toHaveAttribute("aria-busy", "false");
  }

  const activeName = () => {
    const id = page.getByRole("combobox").element().getAttribute("aria-activedescendant");
    return document.getElementById(id ?? "")?.querySelector("strong")?.textContent;
  };

  test("navigates a long catalog by keyboard and refuses a disabled model", async () => {
    const many = Array.from({length: 90}, (_, index) =>
      testModel({id: `acme/${index}`, name: `Model ${index}`}),
    );
    const retired = testModel({id: "acme/retired", name: "Retired", disabledReason: "No longer served"});
    await open({"GET /models": {models: [SONNET, OPUS, ...many, retired]}});
    await expect.element(page.getByRole("img", {name: "1,048,576 token context"})).toHaveTextContent("1M");

    await userEvent.keyboard("{ArrowDown}{Home}");
    expect(activeName()).toBe("Claude Opus 4.5");
    await userEvent.keyboard("{Control>}{Home}{/Control}{ArrowUp}{Enter}");
    await expect.element(page.getByRole("option", {name: /No longer served/})).toBeInViewport();

    page.getByRole("listbox").element().scrollTop = 2000;
    await expect.element(page.getByRole("option", {name: /Model 42/})).toBeInViewport();

    await userEvent.keyboard("auto");
    await expect.element(page.getByText("0 matches")).toBeVisible();
    await userEvent.keyboard("{Enter}");
    await expect.element(button("Model: Maro · Auto")).toHaveFocus();
  });

  test("keeps the project's models when the catalog fails or is empty, and offers a retry", async () => {
    const routes: FakeRoutes = {"GET /models": 500};
    await open(routes, "acme/gone");
    await expect.element(page.getByText(/no longer listed.*acme\/gone/)).toBeVisible();
    await expect
      .element(page.getByRole("alert"))
      .toMatchTextContent("The model list could not load. Try again.");

    routes["GET /models"] = {models: "none", error: "The provider is down."};
    await button("Retry").click();
    await expect.element(page.getByRole("alert")).toMatchTextContent("The provider is down.");
    expect(page.getByRole("option").elements()).toHaveLength(3);
    await expect.element(page.getByRole("combobox")).toHaveFocus();
  });
});

function HarnessHost({importedId}: {importedId?: string}) {
  const catalog = useHarnessCatalog(true);
  const thread = importedId ? {id: importedId, source: {tool: "claude-code" as const}} : undefined;
  const choices = {model: SONNET, models: MODELS};
  const [value, setHarness] = useHarnessSelection("ada", {
    roomId: "r",
    agentMode: "preview",
    thread,
    catalog,
    ...choices,
  });
  return (
    <HarnessPicker
      {...catalog}
      {...choices}
      options={catalog.harnesses}
      onRetry={catalog.refresh}
      value={value}
      scopeKey="ada"
      onChange={setHarness}
    />
  );
}

describe("harness picker", () => {
  test("explains a failed catalog, and recovers from inside the dialog", async () => {
    const routes: FakeRoutes = {"GET /harnesses": 500};
    fakeService(routes);
    await renderSignedIn(<HarnessHost />);
    button("Harness: OpenCode").element().focus();
    await userEvent.keyboard("{ArrowUp}{Enter}");
    const status = page.getByRole("dialog", {name: "Codex availability"}).getByRole("status");
    await expect.element(status).toHaveTextContent("Could not refresh harness availability. Try again.");

    routes["GET /harnesses"] = CATALOG;
    await button("Refresh availability").click();
    await expect.element(status).toMatchTextContent("This harness is available now.");
    await button("Close").click();
    await expect.element(button("Harness: OpenCode")).toHaveFocus();
  });

  test("an imported session keeps its own choice, among the newest 200", async () => {
    const key = "orbelle:user:ada:thread-harness";
    const earlier = Array.from({length: 200}, (_, index) => [`r:${index}`, "codex"]);
    localStorage.setItem(key, JSON.stringify(Object.fromEntries(earlier)));
    fakeService({"GET /harnesses": CATALOG});
    const screen = await renderSignedIn(<HarnessHost importedId="imported" />);
    await button("Harness: Claude Code").click();
    await page.getByRole("option", {name: /^Pi/}).click();
    await expect.element(button("Harness: Pi")).toBeVisible();
    expect(Object.entries(JSON.parse(localStorage.getItem(key) ?? ""))).toEqual([
      ...earlier.slice(1),
      ["r:imported", "pi"],
    ]);

    await screen.rerender(<HarnessHost />);
    await expect.element(button("Harness: OpenCode")).toBeVisible();
  });
});

function EffortHost({modelId}: {modelId: string}) {
  const [value, setValue] = useEffortPreference("ada", "opencode", modelId);
  const {refresh, ...options} = useHarnessEffortOptions("ada", "token", "opencode", modelId, true);
  return (
    <EffortPicker
      {...options}
      value={value}
      defaultLabel="Auto effort"
      onChange={setValue}
      onRetry={refresh}
    />
  );
}

describe("effort picker", () => {
  const ROUTE = "GET /harnesses/opencode/options";
  const select = page.getByRole("combobox", {name: "Reasoning effort"});
  const entries = () =>
    page
      .getByRole("option")
      .elements()
      .map(option => option.textContent);

  test("each model keeps its own effort, and never shows another model's options", async () => {
    const opus = Promise.withResolvers<object>();
    fakeService({[ROUTE]: withRequest(({url}) => (url.includes("opus") ? opus.promise : optionsResponse()))});
    const screen = await renderSignedIn(<EffortHost modelId={SONNET.id} />);
    await expect.poll(entries).toEqual(["Auto effort", "Low", "High"]);
    await select.selectOptions("high");

    await screen.rerender(<EffortHost modelId={OPUS.id} />);
    expect(entries()).toEqual(["Auto effort"]);
    opus.resolve(optionsResponse());
    await expect
      .element(select)
      .toHaveAccessibleDescription("Effort options could not load. Retry, or use Auto effort.");

    await screen.rerender(<EffortHost modelId={SONNET.id} />);
    await expect.element(select).toHaveValue("high");
  });

  test("a stored level that is no longer offered stays visible as unavailable", async () => {
    localStorage.setItem(`lumora:effort:v1:["ada","opencode","${SONNET.id}"]`, '"xhigh"');
    fakeService({[ROUTE]: vi.fn().mockReturnValueOnce(500).mockReturnValue(optionsResponse())});
    await renderSignedIn(<EffortHost modelId={SONNET.id} />);
    await button("Retry loading effort options").click();
    await expect.poll(entries).toEqual(["Auto effort", "Extra high — unavailable", "Low", "High"]);
    await expect.element(select).toHaveAttribute("aria-invalid", "true");
  });
});
