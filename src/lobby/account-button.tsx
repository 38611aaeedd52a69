import {ChevronDown} from "lucide-react";
import {Avatar, type AvatarMember} from "../people/avatar.tsx";
import "./account-button.css";

export interface AccountButtonProps {
  readonly person: AvatarMember;
  readonly onClick: () => void;
}

/** Opens the account dialog. */
export function AccountButton({person, onClick}: AccountButtonProps) {
  return (
    <button type="button" className="account-button" title="Your account" onClick={onClick}>
      <Avatar member={person} small />
      <span>{person.name}</span>
      <ChevronDown size={16} aria-hidden="true" />
    </button>
  );
}
