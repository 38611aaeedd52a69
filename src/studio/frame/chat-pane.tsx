import {memo} from "react";
import {ConversationPane} from "../conversation/conversation-pane.tsx";
import {PanePointers} from "./pane-pointers.tsx";
import {usePointerReports} from "./use-pointer-reports.ts";

export const ChatPane = memo(function ChatPane() {
  const pointerHandlers = usePointerReports("chat");
  return (
    <div className="chat-pane" {...pointerHandlers}>
      <ConversationPane />
      <PanePointers pane="chat" />
    </div>
  );
});
