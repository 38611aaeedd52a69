import {AppWindow, ArrowDown, ArrowUp, X} from "lucide-react";
import {type MenuItem, MenuList} from "#src/kit/pickers/menu.tsx";
import type {ProjectRailEntry} from "#src/lib/workspace/rail/rail-entries.ts";

const GAP_PX = 6;
/** Enough for all four items and a margin. */
const HEIGHT_PX = 164;

export interface RailItemMenuProps {
  readonly items: readonly ProjectRailEntry[];
  readonly id: string;
  /** The item's button. */
  readonly anchor: HTMLElement;
  readonly onMove: (id: string, index: number) => void;
  readonly onRemove: (id: string) => void;
  readonly onOpenInWindow?: (id: string) => void;
  readonly onClose: () => void;
}

export function RailItemMenu({
  items,
  id,
  anchor,
  onMove,
  onRemove,
  onOpenInWindow,
  onClose,
}: RailItemMenuProps) {
  const index = items.findIndex(item => item.id === id);
  const entry = items[index];
  if (!entry) return null;

  const actions: MenuItem[] = [
    {
      label: "Move up",
      icon: <ArrowUp size={16} />,
      disabled: index === 0,
      onSelect: () => onMove(id, index - 1),
    },
    {
      label: "Move down",
      icon: <ArrowDown size={16} />,
      disabled: index === items.length - 1,
      onSelect: () => onMove(id, index + 1),
    },
  ];
  if (onOpenInWindow && !entry.current)
    actions.unshift({
      label: entry.elsewhere ? "Show window" : "Open in new window",
      icon: <AppWindow size={16} />,
      onSelect: () => onOpenInWindow(id),
    });
  if (!entry.current && !entry.elsewhere)
    actions.push({label: "Remove from rail", icon: <X size={16} />, onSelect: () => onRemove(id)});

  const {top, right} = anchor.getBoundingClientRect();
  return (
    <MenuList
      label={`${entry.name || "Project"} options`}
      items={actions}
      anchor={{current: anchor}}
      position={{left: right + GAP_PX, top: Math.min(top, innerHeight - HEIGHT_PX)}}
      onClose={onClose}
    />
  );
}
