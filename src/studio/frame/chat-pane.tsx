import {memo} from "react";
import {ConversationPane} from "../conversation.tsx";

export const ChatPane = memo(function ChatPane() {
  return (
    <div className="chat-pane">
      <ConversationPane />
    </div>
  );
});
