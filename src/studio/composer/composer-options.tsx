import {SegmentedControl, type SegmentedOption} from "#src/kit/segmented-control.tsx";
import {EFFORT_LABELS} from "#src/lib/models/effort/effort-levels.ts";
import type {Destination} from "#src/lib/studio/composer/composer-controller.ts";
import type {ComposerView} from "#src/lib/studio/composer/composer-core.ts";
import type {AiSettings} from "#src/lib/studio/composer/use-ai-settings.ts";
import {useConnectionStatus} from "#src/lib/studio/room/room-context.ts";
import {EffortPicker} from "#src/models/effort-picker.tsx";
import {HarnessPicker} from "#src/models/harness-picker.tsx";
import {SmartRoutingToggle} from "#src/models/routing/smart-routing-toggle.tsx";
import {useStudio} from "../studio-context.ts";
import {useComposer} from "./composer-context.tsx";
import {AiSettingsPopover, ComposerOption} from "./composer-surface.tsx";
import {SessionLocalFiles} from "./device-controls.tsx";
import {SessionUsage} from "./session-usage.tsx";

const DESTINATIONS: readonly SegmentedOption<Destination>[] = [
  {value: "ai", label: "Ask AI"},
  {value: "queue", label: "Queue"},
  {value: "team", label: "Team"},
];

export interface ComposerOptionsProps {
  readonly view: ComposerView;
  readonly settings: AiSettings;
}

/** The rows of "More message options". */
export function ComposerOptions({view, settings}: ComposerOptionsProps) {
  return (
    <>
      {view.askingAi && (
        <ComposerOption label="AI settings" control={<AiSettingsControl settings={settings} />} />
      )}
      <ComposerOption
        label="Send to"
        control={view.foreign ? "For approval" : <DestinationChoice view={view} />}
      />
      <SessionLocalFiles />
      <SessionUsage />
    </>
  );
}

function AiSettingsControl({settings}: {readonly settings: AiSettings}) {
  const {accountId} = useStudio();
  const connected = useConnectionStatus(status => status.connected);
  const {smart, catalog, effort, effortLabel, effortOptions, capabilities} = settings;
  const defaultName = /auto/i.test(effortLabel) ? "Auto" : "Default";
  const offersEffort =
    settings.switchingEnabled && (effort !== "default" || Boolean(capabilities?.effort.choices.length));

  return (
    <AiSettingsPopover label={effort === "default" ? defaultName : EFFORT_LABELS[effort]}>
      {smart.visible && (
        <ComposerOption label="Maro" control={<SmartRoutingToggle smart={smart} disabled={!connected} />} />
      )}
      <ComposerOption
        label="Harness"
        control={
          <HarnessPicker
            options={catalog.harnesses}
            switchingEnabled={catalog.switchingEnabled}
            loading={catalog.loading}
            error={catalog.error}
            onRetry={catalog.refresh}
            value={settings.harnessId}
            model={settings.model}
            models={settings.models}
            scopeKey={accountId}
            onChange={settings.chooseHarness}
          />
        }
      />
      {offersEffort && (
        <ComposerOption
          label="Effort"
          control={
            <EffortPicker
              value={effort}
              defaultLabel={effortLabel}
              capabilities={capabilities}
              loading={effortOptions.loading}
              error={effortOptions.error}
              onChange={settings.setEffort}
              onRetry={effortOptions.refresh}
            />
          }
        />
      )}
    </AiSettingsPopover>
  );
}

function DestinationChoice({view}: {readonly view: ComposerView}) {
  const {chooseDestination} = useComposer();
  const disabled = view.sending || view.pendingSubmission !== undefined;
  const options = DESTINATIONS.filter(({value}) => value !== "queue" || view.steerableRunId);
  const aiDestination = view.queueMode && !view.steerTarget ? "queue" : "ai";
  return (
    <div title={view.askingAi ? "Send a message to AI" : "Message the people in this session"}>
      <SegmentedControl
        label="Message destination"
        options={options.map(option => ({...option, disabled}))}
        value={view.askingAi ? aiDestination : "team"}
        onChange={chooseDestination}
      />
    </div>
  );
}
