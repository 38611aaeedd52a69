import {type KeyboardEvent, useId, useRef, useState} from "react";
import type {ModelInfo} from "#shared/service/records.ts";
import {Notice, Spinner, TextButton} from "../kit/controls.tsx";
import {itemForKey} from "../kit/hooks/use-roving-focus.ts";
import {AnchoredPicker} from "../kit/pickers/anchored-picker.tsx";
import {refocus} from "../lib/focus.ts";
import {
  findHarness,
  HARNESS_IDS,
  HARNESS_LABELS,
  type HarnessId,
  type HarnessInfo,
} from "../lib/models/harness/harness-catalog.ts";
import {checkHarness} from "../lib/models/harness/harness-rules.ts";
import {
  type HarnessSwitchConfirmation,
  harnessDetail,
  harnessOptionList,
  proposeHarnessSwitch,
  recheckHarnessSwitch,
} from "../lib/models/harness/harness-switch.ts";
import {modelShortName} from "../lib/models/model-names.ts";
import {HarnessAvailabilityDialog, HarnessSwitchDialog} from "./harness-dialogs.tsx";
import {HarnessIcon} from "./model-icons.tsx";
import {PickerHeading, PickerOption, PickerTrigger} from "./picker-parts.tsx";

export interface HarnessPickerProps {
  /** The harnesses of the catalog. */
  readonly options: readonly HarnessInfo[];
  readonly value: HarnessId;
  readonly model: ModelInfo | undefined;
  readonly models: readonly ModelInfo[];
  /** The account id. A change voids an open confirmation. */
  readonly scopeKey: string;
  /** `modelId` is given when the user confirmed a switch that also changes the model. */
  readonly onChange: (harnessId: HarnessId, modelId?: string) => void;
  readonly switchingEnabled?: boolean;
  readonly loading?: boolean;
  readonly error?: string | undefined;
  readonly onRetry?: () => void;
}

export function HarnessPicker(props: HarnessPickerProps) {
  const {value, model, models, scopeKey, onChange, onRetry} = props;
  const {switchingEnabled = true, loading = false, error} = props;
  const listId = useId();
  const trigger = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);
  /** Undefined while the menu is closed. */
  const [active, setActive] = useState<HarnessId>();
  const [refusedId, setRefusedId] = useState<HarnessId>();
  const [confirmation, setConfirmation] = useState<
    HarnessSwitchConfirmation & {readonly modelName: string}
  >();

  const options = harnessOptionList(props.options, {switchingEnabled, loading, error});
  const nameOf = (id: HarnessId) => findHarness(options, id)?.name ?? HARNESS_LABELS[id];
  const selection = {scopeKey, harness: value, model};
  const refused = findHarness(options, refusedId);

  const closeMenu = () => {
    setActive(undefined);
    refocus(trigger);
  };

  const choose = (harness: HarnessInfo) => {
    const check = checkHarness(harness, model, models);
    setActive(undefined);
    if (!check.allowed) setRefusedId(harness.id);
    else if (check.switchTo)
      setConfirmation({
        ...proposeHarnessSwitch(selection, harness.id, check.switchTo),
        modelName: modelShortName(check.switchTo),
      });
    else {
      refocus(trigger);
      onChange(harness.id);
    }
  };

  const triggerKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    setActive(HARNESS_IDS.at(event.key === "ArrowDown" ? 0 : -1));
  };

  const menuKeyDown = (event: KeyboardEvent) => {
    const next = itemForKey(event.key, HARNESS_IDS, active);
    const highlighted = findHarness(options, active);
    const isChoice = (event.key === "Enter" || event.key === " ") && event.target === list.current;
    if (next) setActive(next);
    else if (isChoice && highlighted) choose(highlighted);
    else return;
    event.preventDefault();
  };

  return (
    <>
      <PickerTrigger
        ref={trigger}
        className="harness-trigger"
        icon={<HarnessIcon harness={value} size={15} />}
        open={active !== undefined}
        aria-label={`Harness: ${nameOf(value)}`}
        title="Your harness · applies to your next request"
        onClick={() => setActive(active ? undefined : value)}
        onKeyDown={triggerKeyDown}
      >
        {nameOf(value)}
      </PickerTrigger>
      <AnchoredPicker
        open={active !== undefined}
        onClose={() => setActive(undefined)}
        anchor={trigger}
        initialFocus={() => list.current}
        label="Choose your harness"
        className="choice-menu"
        width={320}
        maxHeight={480}
        onKeyDown={menuKeyDown}
      >
        <PickerHeading closeLabel="Close harness picker" onClose={closeMenu}>
          Your harness
        </PickerHeading>
        {(loading || error || !switchingEnabled) && (
          <Notice
            kind={loading ? "info" : "warning"}
            icon={loading ? <Spinner /> : undefined}
            action={
              <TextButton disabled={loading} onClick={onRetry}>
                Refresh
              </TextButton>
            }
          >
            {loading
              ? "Checking availability…"
              : error || "Harness switching is temporarily unavailable. Your selection is saved."}
          </Notice>
        )}
        <div
          ref={list}
          role="listbox"
          aria-label="Harnesses"
          aria-activedescendant={`${listId}-${active}`}
          tabIndex={0}
        >
          {options.map(harness => (
            <PickerOption
              key={harness.id}
              id={`${listId}-${harness.id}`}
              icon={<HarnessIcon harness={harness.id} />}
              name={harness.name}
              description={harnessDetail(harness, model, models)}
              selected={harness.id === value}
              active={harness.id === active}
              onActivate={() => setActive(harness.id)}
              onChoose={() => choose(harness)}
            />
          ))}
        </div>
      </AnchoredPicker>
      {confirmation && (
        <HarnessSwitchDialog
          harnessName={nameOf(confirmation.toHarness)}
          modelName={confirmation.modelName}
          check={recheckHarnessSwitch(confirmation, selection, options, models)}
          opener={trigger}
          onSwitch={() => onChange(confirmation.toHarness, confirmation.toModel)}
          onClose={() => setConfirmation(undefined)}
        />
      )}
      {refused && (
        <HarnessAvailabilityDialog
          harnessName={refused.name}
          check={checkHarness(refused, model, models)}
          opener={trigger}
          loading={loading}
          onRetry={onRetry}
          onClose={() => setRefusedId(undefined)}
        />
      )}
    </>
  );
}
