import {ArrowLeft} from "lucide-react";

export function BackButton({onClick, children}: {readonly onClick: () => void; readonly children: string}) {
  return (
    <button type="button" className="party-back" onClick={onClick}>
      <ArrowLeft size={14} />
      {children}
    </button>
  );
}
