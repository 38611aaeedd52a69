import {type KeyboardEvent, type MouseEvent, type ReactNode, type RefObject, useRef, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {PaneDivider, type PaneDividerProps} from "#src/kit/panes/pane-divider.tsx";
import {persist} from "#src/lib/storage/preferences.ts";
import {BROWSER_PANE_ID, COMPOSER_ID, focusComposer} from "#src/lib/studio/state/studio-focus.ts";
import {PANE_WIDTHS} from "#src/lib/studio/state/studio-state.ts";
import {BrowserPane} from "../browser-pane/browser-pane.tsx";
import {SIDEBAR_ID} from "../sidebar/sidebar.tsx";
import {useStudio, useStudioState} from "../studio-context.ts";
import {ChatPane} from "./chat-pane.tsx";
import {StatusBar} from "./status-bar.tsx";
import {useKeptScreen} from "./use-kept-screen.ts";
import "./studio-layout.css";

const RAIL_WIDTH_PX = 56;

export interface StudioLayoutProps {
  readonly hasRail: boolean;
  readonly sidebar: ReactNode;
  /** The room header and its banners. */
  readonly header: ReactNode;
  readonly tabs: ReactNode;
}

/** Arranges the regions. They arrive as elements or are memoized, so dragging a divider re-renders none of them. */
export function StudioLayout({hasRail, sidebar, header, tabs}: StudioLayoutProps) {
  const studio = useStudio();
  const {sidebarWidth, chatWidth, sidebarShown, mobileSidebarOpen, projectOpen, mobilePane, narrow} =
    useStudioState();
  const root = useRef<HTMLDivElement>(null);
  const panes = useRef<HTMLDivElement>(null);
  const [inputMethod, setInputMethod] = useState<"pointer" | "keyboard">("pointer");
  const railWidth = hasRail ? RAIL_WIDTH_PX : 0;
  useKeptScreen(panes);

  const noteKeyboard = ({key}: KeyboardEvent) => {
    if (/^(Tab|Arrow)/.test(key)) setInputMethod("keyboard");
  };
  const skipToComposer = (event: MouseEvent) => {
    event.preventDefault();
    studio.state.patch({mobilePane: "chat"});
    focusComposer();
  };

  return (
    <div
      ref={root}
      className={classNames(
        "studio",
        !sidebarShown && "sidebar-hidden",
        mobileSidebarOpen && "mobile-sidebar-open",
        projectOpen ? "browser-open" : "browser-closed",
      )}
      data-mobile-pane={mobilePane}
      data-input-method={inputMethod}
      style={{
        "--sidebar-width": `${sidebarWidth}px`,
        "--chat-width": `${chatWidth}%`,
        "--rail-width": `${railWidth}px`,
      }}
      onKeyDownCapture={noteKeyboard}
      onPointerDownCapture={() => setInputMethod("pointer")}
    >
      <a className="skip-link" href={`#${COMPOSER_ID}`} onClick={skipToComposer}>
        Skip to message composer
      </a>
      {mobileSidebarOpen && (
        <button
          type="button"
          className="sidebar-scrim"
          aria-label="Close navigation"
          tabIndex={-1}
          onClick={() => studio.closeMobileSidebar()}
        />
      )}
      {sidebar}
      {!narrow && sidebarShown && (
        <section className="sidebar-size" aria-label="Sidebar size">
          <WidthDivider
            width="sidebarWidth"
            kind="sidebar"
            label="Resize sidebar"
            controls={SIDEBAR_ID}
            containerRef={root}
            reserve={railWidth}
          />
        </section>
      )}
      <main className="studio-main" inert={mobileSidebarOpen}>
        {header}
        <div ref={panes} className="studio-panes">
          <ChatPane />
          {!narrow && projectOpen && (
            <WidthDivider
              width="chatWidth"
              kind="chat"
              label="Resize chat and workspace"
              controls={BROWSER_PANE_ID}
              containerRef={panes}
            />
          )}
          <BrowserPane />
          <StatusBar />
        </div>
        {narrow && tabs}
      </main>
    </div>
  );
}

interface WidthDividerProps extends Pick<PaneDividerProps, "kind" | "label" | "controls" | "reserve"> {
  readonly width: keyof typeof PANE_WIDTHS;
  readonly containerRef: RefObject<HTMLElement | null>;
}

function WidthDivider({width, ...divider}: WidthDividerProps) {
  const {state} = useStudio();
  const value = useStudioState(current => current[width]);
  const {preference, initial} = PANE_WIDTHS[width];
  return (
    <PaneDivider
      {...divider}
      value={value}
      defaultValue={initial}
      onChange={next => state.patch({[width]: next})}
      onCommit={next => persist(preference, next)}
    />
  );
}
