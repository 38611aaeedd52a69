import {ChevronDown} from "lucide-react";
import {useEffect, useEffectEvent, useRef, useState} from "react";
import {IconButton} from "../kit/controls.tsx";
import {MenuList} from "../kit/pickers/menu.tsx";
import type {SwitcherProject} from "../lib/app/projects/switcher-menu.ts";
import {OPEN_SWITCHER_EVENT} from "../lib/app/projects/switcher-menu.ts";
import {ProjectBadge} from "../people/emblems/emblem-variants.tsx";

export interface ProjectSwitcherProps {
  readonly projects: readonly SwitcherProject[];
  readonly onOpen: (projectId: string) => void;
  /** Asks the service for the account's projects, which may have changed since the last look. */
  readonly onRefresh: () => void;
}

/** The way to the account's other projects, by its button or by the keyboard from anywhere. */
export function ProjectSwitcher({projects, onOpen, onRefresh}: ProjectSwitcherProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const hasOthers = projects.some(({current}) => !current);
  const refresh = useEffectEvent(onRefresh);
  const open = useEffectEvent(() => setOpen(hasOthers));
  useEffect(() => {
    refresh();
    const listener = () => open();
    window.addEventListener(OPEN_SWITCHER_EVENT, listener);
    return () => window.removeEventListener(OPEN_SWITCHER_EVENT, listener);
  }, []);

  if (!hasOthers) return null;
  return (
    <>
      <IconButton
        ref={button}
        label="Switch project"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronDown size={18} />
      </IconButton>
      {isOpen && (
        <MenuList
          label="Your projects"
          items={projects.map(({id, name, current}) => ({
            id,
            label: name,
            icon: <ProjectBadge projectId={id} small />,
            checked: current,
            onSelect: () => onOpen(id),
          }))}
          anchor={button}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
