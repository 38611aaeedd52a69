import {Search} from "lucide-react";
import {
  type KeyboardEvent,
  memo,
  type RefObject,
  useCallback,
  useEffect,
  useId,
  useMemo,
  useState,
} from "react";
import type {ModelInfo} from "#shared/service/records.ts";
import {Button, EmptyState, Notice, Spinner} from "../kit/controls.tsx";
import {itemForKey} from "../kit/hooks/use-roving-focus.ts";
import type {HarnessId, HarnessInfo} from "../lib/models/harness/harness-catalog.ts";
import {
  isModelSelectable,
  MARO_AUTO_LABEL,
  matchesRouterEntry,
  modelDescription,
  type RouterEntryState,
  routerDescription,
  searchModels,
} from "../lib/models/model-menu.ts";
import {modelShortName} from "../lib/models/model-names.ts";
import {formatCompactCount, formatCount} from "../lib/models/usage/usage-format.ts";
import {useLatest} from "../lib/state/use-latest.ts";
import {ProviderIcon, RouterIcon} from "./model-icons.tsx";
import {PickerOption} from "./picker-parts.tsx";

type Entry = ModelInfo | "router";

/** Rows are mounted in batches, one per frame, so that a long catalog never blocks typing. */
const ROWS_PER_FRAME = 20;

/** The highlight and the number of mounted rows. Both start over when the entries change. */
function useListProgress(entries: readonly Entry[]) {
  const initial = {entries, active: 0, mounted: ROWS_PER_FRAME};
  const [held, setHeld] = useState(initial);
  const progress = held.entries === entries ? held : initial;
  if (progress !== held) setHeld(progress);

  const {active, mounted} = progress;
  useEffect(() => {
    if (mounted >= entries.length) return;
    const frame = requestAnimationFrame(() =>
      setHeld(last => ({...last, mounted: mounted + ROWS_PER_FRAME})),
    );
    return () => cancelAnimationFrame(frame);
  }, [entries, mounted]);

  const setActive = useCallback(
    (index: number) => setHeld(last => (last.active === index ? last : {...last, active: index})),
    [],
  );
  return {active, mounted, setActive};
}

interface ModelSearchProps {
  readonly field: RefObject<HTMLInputElement | null>;
  readonly models: readonly ModelInfo[];
  readonly selected: ModelInfo | undefined;
  /** The raw id when the saved model is not listed. */
  readonly selectedName: string;
  readonly harness: HarnessId | undefined;
  readonly harnessOptions: readonly HarnessInfo[];
  readonly router: RouterEntryState | undefined;
  readonly refreshing: boolean;
  /** The service has sent a confirmed catalog. */
  readonly isConfirmed: boolean;
  readonly onChoose: (entry: Entry) => void;
}

/** The model menu's search field and result list. */
export function ModelSearch(props: ModelSearchProps) {
  const {field, models, selected, selectedName, harness, harnessOptions, router, refreshing} = props;
  const listId = useId();
  const [query, setQuery] = useState("");
  const pinned = router?.auto ? undefined : selected;
  const matches = useMemo(() => searchModels(models, query, pinned), [models, query, pinned]);
  const showsRouter = router !== undefined && matchesRouterEntry(query);
  const entries = useMemo(
    (): readonly Entry[] => (showsRouter ? ["router", ...matches] : [...matches]),
    [showsRouter, matches],
  );
  const {active, mounted, setActive} = useListProgress(entries);
  const optionId = (index: number) => `${listId}-${index}`;

  const onChoose = useLatest(props.onChoose);
  const choose = useCallback(
    (entry: Entry | undefined) => {
      if (entry === "router" || (entry && isModelSelectable(entry))) onChoose.current(entry);
    },
    [onChoose],
  );

  const keyDown = (event: KeyboardEvent) => {
    const movesCaret = (event.key === "Home" || event.key === "End") && !event.ctrlKey && !event.metaKey;
    if (movesCaret || event.nativeEvent.isComposing) return;
    const next = itemForKey(event.key, [...entries.keys()], active);
    if (event.key === "Enter") choose(entries[active]);
    else if (next === undefined) return;
    else setActive(next);
    event.preventDefault();
  };

  const summary = () => {
    if (refreshing && !props.isConfirmed) return "Loading models…";
    if (query.trim()) return `${matches.length} ${matches.length === 1 ? "match" : "matches"}`;
    return router ? "Let Maro choose, or pin a model" : "Available models";
  };

  const clearSearch = () => {
    setQuery("");
    field.current?.focus();
  };

  return (
    <>
      <div className="model-search">
        <Search size={16} aria-hidden="true" />
        <input
          ref={field}
          role="combobox"
          aria-label="Search models"
          aria-expanded="true"
          aria-autocomplete="list"
          aria-controls={listId}
          aria-activedescendant={entries.length > 0 ? optionId(active) : undefined}
          placeholder="Search models…"
          autoComplete="off"
          spellCheck={false}
          value={query}
          onChange={event => setQuery(event.target.value)}
          onKeyDown={keyDown}
        />
        {refreshing && (
          <span role="img" aria-label="Refreshing models">
            <Spinner />
          </span>
        )}
      </div>
      <p className="model-summary" aria-live="polite">
        {summary()}
      </p>
      {selectedName && !selected && (
        <Notice kind="warning">
          Your saved model is no longer listed. Choose another model to continue. <code>{selectedName}</code>
        </Notice>
      )}
      <div id={listId} role="listbox" aria-label="Your preferred model" aria-busy={refreshing} tabIndex={-1}>
        {entries
          .slice(0, mounted)
          .map((entry, index) =>
            entry === "router" ? (
              router && (
                <PickerOption
                  key=""
                  id={optionId(index)}
                  icon={<RouterIcon />}
                  name={MARO_AUTO_LABEL}
                  description={routerDescription(router, selectedName, harness)}
                  title="Maro chooses the model for each task"
                  selected={router.auto}
                  active={index === active}
                  onActivate={() => setActive(index)}
                  onChoose={() => choose(entry)}
                />
              )
            ) : (
              <ModelOption
                key={entry.id}
                id={optionId(index)}
                index={index}
                model={entry}
                description={modelDescription(entry, harness, harnessOptions)}
                selected={entry === pinned}
                active={index === active}
                onActivate={setActive}
                onChoose={choose}
              />
            ),
          )}
      </div>
      {matches.length === 0 && !refreshing && (
        <EmptyState
          title="No matching models"
          action={query && <Button onClick={clearSearch}>Clear search</Button>}
        >
          Try a model name, provider, or shorter search.
        </EmptyState>
      )}
    </>
  );
}

interface ModelOptionProps {
  readonly id: string;
  readonly index: number;
  readonly model: ModelInfo;
  readonly description: string;
  readonly selected: boolean;
  readonly active: boolean;
  readonly onActivate: (index: number) => void;
  readonly onChoose: (model: ModelInfo) => void;
}

const ModelOption = memo(function ModelOption({
  index,
  model,
  onActivate,
  onChoose,
  ...rest
}: ModelOptionProps) {
  const isSelectable = isModelSelectable(model);
  const badge =
    isSelectable && model.contextLength ? <ContextBadge tokens={model.contextLength} /> : undefined;
  return (
    <PickerOption
      {...rest}
      icon={<ProviderIcon model={model} />}
      name={modelShortName(model)}
      badge={badge}
      title={model.id}
      disabled={!isSelectable}
      onActivate={() => onActivate(index)}
      onChoose={() => onChoose(model)}
    />
  );
});

function ContextBadge({tokens}: {tokens: number}) {
  return (
    <span
      className="context-badge"
      role="img"
      aria-label={`${formatCount(tokens)} token context`}
      title="Context window"
    >
      {formatCompactCount(tokens, 1)}
    </span>
  );
}
