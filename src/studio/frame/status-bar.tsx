import {useConnectionStatus} from "#src/lib/studio/room/room-context.ts";
import type {ConnectionStatus} from "#src/lib/studio/room/room-stores.ts";

const STATUS_TEXTS = {live: "Live", reconnecting: "Shared files reconnecting…", offline: "Offline"};

function statusOf({connected, documentConnected, syncing}: ConnectionStatus): keyof typeof STATUS_TEXTS {
  if (!connected) return "offline";
  return documentConnected && !syncing ? "live" : "reconnecting";
}

export function StatusBar() {
  const status = useConnectionStatus(statusOf);
  return (
    <p className="status-bar connection-status" role="status" data-status={status}>
      <span className="status-dot" data-offline={status !== "live" || undefined} />
      <span>{STATUS_TEXTS[status]}</span>
    </p>
  );
}
