import {Notice, TextButton} from "#src/kit/controls.tsx";
import {replaceEffortDefault} from "#src/lib/models/effort/effort-options.ts";
import type {ComposerView} from "#src/lib/studio/composer/composer-core.ts";
import {retryKeepsOtherSettings, startsRun} from "#src/lib/studio/composer/send-message.ts";
import type {AiSettings} from "#src/lib/studio/composer/use-ai-settings.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {DecidingLabel} from "#src/models/routing/smart-routing-toggle.tsx";

export interface ComposerNoticesProps {
  readonly view: ComposerView;
  readonly settings: AiSettings;
}

/** Explains why a message cannot be sent as it is, or will not be sent as the composer suggests. */
export function ComposerNotices({view, settings}: ComposerNoticesProps) {
  const isPreview = useRoom(room => room.agentMode === "preview");
  return (
    <>
      <DecidingLabel />
      {retryKeepsOtherSettings(view, settings) && (
        <Notice>
          Retry keeps the original model, harness and effort. Edit your message to start a new request.
        </Notice>
      )}
      {startsRun(view) && <SettingsProblem settings={settings} />}
      {view.foreign ? (
        <p className="composer-footnote">The session owner approves AI requests.</p>
      ) : (
        isPreview && <p className="composer-footnote">Preview AI · shared editing is live</p>
      )}
    </>
  );
}

function SettingsProblem({settings}: {readonly settings: AiSettings}) {
  const {harnessProblem, effortProblem, effortLabel, setEffort} = settings;
  if (harnessProblem) return <Notice kind="warning">{harnessProblem}</Notice>;
  if (!effortProblem) return null;
  return (
    <Notice
      kind="warning"
      action={<TextButton onClick={() => setEffort("default")}>Use {effortLabel}</TextButton>}
    >
      {replaceEffortDefault(effortProblem, effortLabel)}
    </Notice>
  );
}
