import {FileText} from "lucide-react";
import "./attachment-chip.css";

/** An image's thumbnail, or a file icon. */
export function AttachmentMark({source}: {readonly source: string | undefined}) {
  return (
    <span className="attachment-mark">
      {source ? <img src={source} alt="" /> : <FileText size={18} aria-hidden="true" />}
    </span>
  );
}

export function AttachmentText({name, detail}: {readonly name: string; readonly detail: string}) {
  return (
    <span className="attachment-text">
      <span title={name}>{name}</span>
      <small>{detail}</small>
    </span>
  );
}
