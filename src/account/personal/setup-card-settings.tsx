import {Copy, Download, FileUp, Undo2} from "lucide-react";
import {type ChangeEvent, useRef, useState} from "react";
import {Button, ErrorLine, Field, StatusLine} from "#src/kit/controls.tsx";
import {
  parseSetupCard,
  readSetupCardFile,
  SETUP_CARD_MAX_BYTES,
  type SetupCard,
  sameSetup,
  setupCardText,
} from "#src/lib/account/setup-card.ts";
import {copy} from "#src/lib/clipboard.ts";
import {downloadBlob} from "#src/lib/download-file.ts";
import {
  currentPersonalCustomization,
  type PersonalCustomization,
  savePersonalCustomization,
  usePersonalCustomization,
} from "#src/lib/people/personal/personal-customization.ts";
import {errorText} from "#src/lib/service/api.ts";
import {SettingsSection} from "../settings-section.tsx";
import {SetupCardPreview} from "./setup-card-preview.tsx";

interface ImportState {
  readonly text: string;
  readonly card?: SetupCard;
  /** The file being read. Any other state abandons that read. */
  readonly file?: File;
  readonly error?: string;
  readonly status?: string;
}

interface Undo {
  readonly before: PersonalCustomization;
  readonly applied: PersonalCustomization;
}

function previewOf(text: string): ImportState {
  try {
    return {text, card: parseSetupCard(text), status: "Review the changes, then apply the card."};
  } catch (error) {
    return {text, error: errorText(error)};
  }
}

/** Unlike `refocus`, scrolls the element into view. */
const focusNextFrame = (target: {readonly current: HTMLElement | null}) =>
  requestAnimationFrame(() => target.current?.focus());

/** Exports the workspace preferences as a card, and previews, applies and undoes someone else's. */
export function SetupCardSettings({accountId}: {readonly accountId: string}) {
  const current = usePersonalCustomization(accountId);
  const [state, setState] = useState<ImportState>({text: ""});
  const [undo, setUndo] = useState<Undo | null>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const undoButton = useRef<HTMLButtonElement>(null);
  const {text, card, file, error, status} = state;

  const pickFile = async ({target}: ChangeEvent<HTMLInputElement>) => {
    const picked = target.files?.[0];
    // Lets the same file be picked again.
    target.value = "";
    if (!picked) return;
    setState({text: "", file: picked});
    const result = await readSetupCardFile(picked).then(previewOf, failure => ({
      text: "",
      error: errorText(failure),
    }));
    setState(latest => (latest.file === picked ? result : latest));
  };

  const apply = ({preferences}: SetupCard) => {
    setUndo({before: currentPersonalCustomization(accountId), applied: preferences});
    const {persistent} = savePersonalCustomization(accountId, preferences);
    setState({
      text: "",
      status: persistent
        ? "Setup applied and saved on this device."
        : "Setup applied for this session. This device could not save it.",
    });
    focusNextFrame(undoButton);
  };

  const cancel = () => {
    setState({text: ""});
    field.current?.focus();
  };

  const showStatus = (next: string) => setState(latest => ({...latest, status: next}));

  const revert = ({before, applied}: Undo) => {
    if (!sameSetup(currentPersonalCustomization(accountId), applied)) return;
    const {persistent} = savePersonalCustomization(accountId, before);
    setUndo(null);
    showStatus(
      persistent
        ? "Your previous workspace preferences are restored."
        : "Your previous preferences are restored for this session. This device could not save them.",
    );
    focusNextFrame(field);
  };

  const isUndoStale = undo !== null && !sameSetup(current, undo.applied);
  return (
    <SettingsSection title="Share your setup" aside="Cursor, editor and comfort">
      <p className="settings-text">
        Make someone’s workspace feel a little more like yours. Cards contain only your seven workspace
        preferences. Your tobble, favorites, account and projects stay yours.
      </p>
      <CardExport cardText={setupCardText(current)} onStatus={showStatus} />
      <Field
        ref={field}
        className="settings-code"
        label="Try a shared setup"
        placeholder="Paste a Lumora setup card…"
        spellCheck={false}
        rows={3}
        // One over the limit, so that a truncated paste is reported as too large.
        maxLength={SETUP_CARD_MAX_BYTES + 1}
        value={text}
        onValue={next => setState({text: next})}
      />
      <p className="hint">Paste a card or open its file. Preview every change before applying.</p>
      <div className="settings-actions">
        <Button disabled={!text.trim()} onClick={() => setState(previewOf(text))}>
          Preview setup
        </Button>
        <Button onClick={() => picker.current?.click()}>
          <FileUp size={16} />
          Open .json file
        </Button>
        <input
          ref={picker}
          type="file"
          hidden
          aria-label="Setup card file"
          accept=".json,application/json"
          onChange={pickFile}
        />
        {undo && (
          <Button ref={undoButton} disabled={isUndoStale} onClick={() => revert(undo)}>
            <Undo2 size={16} />
            Undo setup change
          </Button>
        )}
      </div>
      {isUndoStale && (
        <p className="hint">
          Your preferences changed after this import. Undo is unavailable so it won’t replace your newer
          choices.
        </p>
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
      {card && (
        <SetupCardPreview current={current} card={card} onApply={() => apply(card)} onCancel={cancel} />
      )}
      <StatusLine kind={file && "busy"}>{file ? "Reading setup card…" : status}</StatusLine>
    </SettingsSection>
  );
}

interface CardExportProps {
  readonly cardText: string;
  readonly onStatus: (status: string) => void;
}

function CardExport({cardText, onStatus}: CardExportProps) {
  const copyCard = () =>
    copy(cardText).then(
      () => onStatus("Setup card copied. Share it wherever you like."),
      () => onStatus("Clipboard unavailable. Save the .json file or copy the text under View exported card."),
    );

  const download = () => {
    try {
      downloadBlob(new Blob([cardText], {type: "application/json"}), "lumora-workspace.json", 1000);
      onStatus("Setup card download started.");
    } catch {
      onStatus("Download unavailable. Copy the text under View exported card.");
    }
  };

  return (
    <>
      <div className="settings-actions">
        <Button onClick={copyCard}>
          <Copy size={16} />
          Copy setup card
        </Button>
        <Button onClick={download}>
          <Download size={16} />
          Save .json
        </Button>
      </div>
      <details className="settings-code">
        <summary>View exported card</summary>
        <textarea aria-label="Workspace card text" readOnly rows={7} value={cardText} />
      </details>
    </>
  );
}
