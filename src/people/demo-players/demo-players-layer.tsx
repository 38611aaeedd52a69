import {memo, useEffect, useState} from "react";
import {bridge} from "#src/lib/bridge.ts";
import {demoPlayerId, demoPlayers, notifyDemoPlayers} from "#src/lib/people/demo-players/demo-players.ts";
import {
  clampLabelPosition,
  pickDemoTarget,
  pointOnDemoPath,
} from "#src/lib/people/demo-players/demo-targets.ts";
import {openHumanChat} from "#src/lib/people/panel-events.ts";
import {usePersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import type {PointerPresence} from "#src/lib/people/presence/remote-pointers.ts";
import {isPageVisible} from "#src/lib/state/wake-sources.ts";
import {RemotePointers} from "../presence/remote-pointer-layer.tsx";
import "./demo-players-layer.css";

const TICK_MS = 50;

function presenceAt(now: number): PointerPresence[] {
  return demoPlayers.players.map(player => {
    const {x, y} = clampLabelPosition(pointOnDemoPath(player, now), innerWidth, innerHeight);
    return {
      user: {id: demoPlayerId(player.id), name: player.name, color: player.color},
      pointer: {
        x: x / Math.max(1, innerWidth),
        y: y / Math.max(1, innerHeight),
        pane: "demo",
        at: Date.now(),
      },
    };
  });
}

/** Runs the simulation on the Window menu's commands, and shows its pointers over the whole window. */
export const DemoPlayersLayer = memo(function DemoPlayersLayer({accountId}: {readonly accountId: string}) {
  const {showRemotePointers} = usePersonalCustomization(accountId);
  const [presence, setPresence] = useState<readonly PointerPresence[]>([]);

  useEffect(() => {
    let timer: ReturnType<typeof setInterval> | undefined;

    function tick(): void {
      if (!isPageVisible()) return;
      const now = performance.now();
      if (demoPlayers.advance(now, () => pickDemoTarget(document, Math.random))) notifyDemoPlayers();
      setPresence(presenceAt(now));
    }

    function add(): void {
      const {id} = demoPlayers.add(performance.now(), innerWidth, innerHeight);
      timer ??= setInterval(tick, TICK_MS);
      tick();
      notifyDemoPlayers();
      openHumanChat({kind: "friend", id: demoPlayerId(id)});
    }

    function clear(): void {
      clearInterval(timer);
      timer = undefined;
      demoPlayers.clear();
      setPresence([]);
      notifyDemoPlayers();
    }

    const unsubscribe = bridge()?.onDemoPlayerCommand?.(command => (command === "add" ? add() : clear()));
    return () => {
      unsubscribe?.();
      clear();
    };
  }, []);

  if (presence.length === 0) return null;
  return (
    <div className="demo-players">
      <RemotePointers presence={presence} memberId="" pane="demo" hidden={!showRemotePointers} />
    </div>
  );
});
