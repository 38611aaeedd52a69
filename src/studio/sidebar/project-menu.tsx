import {Ellipsis, FilePlus, Folder, PanelLeftClose, Settings} from "lucide-react";
import {Menu} from "#src/kit/pickers/menu.tsx";
import {focusFirstVisible, focusNextFrame} from "#src/lib/studio/state/studio-focus.ts";
import {useStudio, useStudioState} from "../studio-context.ts";
import {FILES_SECTION_ID} from "./files-section.tsx";

function revealFiles(): void {
  document.getElementById(FILES_SECTION_ID)?.scrollIntoView({block: "nearest"});
  focusFirstVisible(`#${FILES_SECTION_ID} .sidebar-row`, `#${FILES_SECTION_ID} button`);
}

export function ProjectMenu() {
  const {setFilesVisible, setSidebarShown, openDialog} = useStudio();
  const filesVisible = useStudioState(state => state.filesVisible);
  const toggleFiles = () => {
    setFilesVisible(!filesVisible);
    if (!filesVisible) requestAnimationFrame(revealFiles);
  };
  const hideSidebar = () => {
    setSidebarShown(false);
    focusNextFrame(".navigation-button");
  };
  return (
    <Menu
      label="Project menu"
      menuLabel="Project actions"
      items={[
        {label: "Project files", icon: <Folder size={16} />, checked: filesVisible, onSelect: toggleFiles},
        {label: "New file", icon: <FilePlus size={16} />, onSelect: () => openDialog({kind: "file"})},
        {
          label: "Project settings",
          icon: <Settings size={16} />,
          onSelect: () => openDialog({kind: "settings"}),
        },
        {label: "Hide sidebar", icon: <PanelLeftClose size={16} />, onSelect: hideSidebar},
      ]}
    >
      <Ellipsis size={16} />
    </Menu>
  );
}
