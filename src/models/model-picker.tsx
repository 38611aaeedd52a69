import {useEffect, useEffectEvent, useRef, useState} from "react";
import type {ModelInfo} from "#shared/service/records.ts";
import {Notice, TextButton} from "../kit/controls.tsx";
import {AnchoredPicker} from "../kit/pickers/anchored-picker.tsx";
import {refocus} from "../lib/focus.ts";
import type {HarnessId, HarnessInfo} from "../lib/models/harness/harness-catalog.ts";
import {fetchModelCatalog} from "../lib/models/model-catalog.ts";
import {MARO_AUTO_LABEL, type RouterEntryState, triggerTooltip} from "../lib/models/model-menu.ts";
import {findModel, modelShortName} from "../lib/models/model-names.ts";
import {keepEqualEntries} from "../lib/state/equal-entries.ts";
import {useResource} from "../lib/state/use-resource.ts";
import {ProviderIcon, RouterIcon} from "./model-icons.tsx";
import {ModelSearch} from "./model-search.tsx";
import {PickerHeading, PickerTrigger} from "./picker-parts.tsx";

export interface ModelPickerProps {
  readonly models: readonly ModelInfo[];
  /** May be an alias, an id that is no longer listed, or empty. */
  readonly value: string;
  readonly onChange: (modelId: string) => void;
  /** Receives the service's catalog, to be passed back as `models`. */
  readonly onCatalog: (models: readonly ModelInfo[]) => void;
  readonly harness?: HarnessId;
  readonly harnessOptions: readonly HarnessInfo[];
  /** Offers the router's entry. */
  readonly router?: (RouterEntryState & {readonly onAuto: () => void}) | undefined;
}

/** The composer's model control. It refreshes the catalog on mount and whenever its menu opens. */
export function ModelPicker(props: ModelPickerProps) {
  const {models, value, onChange, onCatalog, harness, harnessOptions, router} = props;
  const trigger = useRef<HTMLButtonElement>(null);
  const searchField = useRef<HTMLInputElement>(null);
  const [isOpen, setOpen] = useState(false);

  const {data: catalog, error: failure, refreshing, refresh} = useResource([], fetchModelCatalog);
  // An unchanged catalog keeps its identity, or every refresh would reset the highlight and re-render the transcript.
  const reportCatalog = useEffectEvent((loaded: readonly ModelInfo[]) =>
    onCatalog(keepEqualEntries(models, loaded)),
  );
  useEffect(() => {
    if (catalog?.models.length) reportCatalog(catalog.models);
  }, [catalog]);
  const error = failure === undefined ? catalog?.error : "The model list could not load. Try again.";

  const selected = findModel(models, value);
  const selectedName = selected ? modelShortName(selected) : value;
  const label = router?.auto ? MARO_AUTO_LABEL : selectedName || "Choose model";

  const close = () => {
    setOpen(false);
    refocus(trigger);
  };

  return (
    <>
      <PickerTrigger
        ref={trigger}
        className="model-trigger"
        icon={router?.auto ? <RouterIcon /> : selected && <ProviderIcon model={selected} />}
        open={isOpen}
        aria-label={`Model: ${label}`}
        title={triggerTooltip(router, selectedName, harness)}
        onClick={() => {
          setOpen(!isOpen);
          if (!isOpen) void refresh();
        }}
      >
        {label}
      </PickerTrigger>
      <AnchoredPicker
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={trigger}
        initialFocus={() => searchField.current}
        label="Choose your model"
        className="choice-menu"
        width={376}
      >
        <PickerHeading closeLabel="Close model picker" onClose={close}>
          Model
        </PickerHeading>
        <ModelSearch
          field={searchField}
          models={models}
          selected={selected}
          selectedName={selectedName}
          harness={harness}
          harnessOptions={harnessOptions}
          router={router}
          refreshing={refreshing}
          isConfirmed={catalog !== undefined && catalog.status !== "unavailable"}
          onChoose={entry => {
            if (entry === "router") router?.onAuto();
            else onChange(entry.id);
            close();
          }}
        />
        {error && !refreshing && (
          <Notice
            kind="error"
            action={
              <TextButton
                onClick={() => {
                  // The notice unmounts, and would take the focus with it.
                  searchField.current?.focus();
                  void refresh();
                }}
              >
                Retry
              </TextButton>
            }
          >
            {error}
          </Notice>
        )}
      </AnchoredPicker>
    </>
  );
}
