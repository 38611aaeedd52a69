import {EmptyState, type EmptyStateProps} from "#src/kit/controls.tsx";
import {CubeView} from "#src/people/emblems/cube-view.tsx";
import {useStudio} from "../studio-context.ts";

/** An empty view of the browser pane, with the project's emblem. */
export function PaneEmptyState(props: Omit<EmptyStateProps, "emblem">) {
  const {roomId} = useStudio();
  return (
    <div className="pane-empty">
      <EmptyState emblem={<CubeView seed={roomId} size={120} motion="calm" />} {...props} />
    </div>
  );
}
