import {Check, Copy, Mail, MessageCircle, Send} from "lucide-react";
import {useId} from "react";
import type {InvitationShareChannel} from "#shared/bridge/account.ts";
import {Button, IconButton} from "#src/kit/controls.tsx";
import "./invitation-controls.css";

export const DEVELOPMENT_LINK_NOTE =
  "This development link works on this computer only. Connect to the hosted studio to share with friends.";

export interface InvitationLinkFieldProps {
  readonly label?: string;
  readonly link: string;
  readonly copyLabel: string;
  readonly copied?: boolean;
  /** Disables the copy button. */
  readonly disabled?: boolean;
  readonly onCopy: () => void;
}

/** A read-only link with a copy button. Focus selects it backwards, which keeps its start in view. */
export function InvitationLinkField(props: InvitationLinkFieldProps) {
  const {label = "Invitation link", link, copyLabel, copied, disabled, onCopy} = props;
  const id = useId();
  return (
    <div className="field">
      <div className="field-label">
        <label htmlFor={id}>{label}</label>
      </div>
      <div className="invitation-link">
        <input
          id={id}
          readOnly
          value={link}
          onFocus={({target}) => target.setSelectionRange(0, link.length, "backward")}
        />
        <IconButton label={copyLabel} disabled={disabled} onClick={onCopy}>
          {copied ? <Check size={16} /> : <Copy size={16} />}
        </IconButton>
      </div>
    </div>
  );
}

const CHANNELS = [
  {channel: "whatsapp", label: "WhatsApp", Icon: MessageCircle},
  {channel: "telegram", label: "Telegram", Icon: Send},
  {channel: "email", label: "Email", Icon: Mail},
] as const;

export interface ShareButtonsProps {
  readonly disabled: boolean;
  readonly onShare: (channel: InvitationShareChannel) => void;
}

export function ShareButtons({disabled, onShare}: ShareButtonsProps) {
  return (
    <fieldset className="share-buttons" aria-label="Share invitation" disabled={disabled}>
      {CHANNELS.map(({channel, label, Icon}) => (
        <Button key={channel} onClick={() => onShare(channel)}>
          <Icon size={16} />
          {label}
        </Button>
      ))}
    </fieldset>
  );
}
