import {HumanChatPanel} from "./chat/human-chat-panel.tsx";
import {PartyPanel, type PartyPanelProps} from "./party/party-panel.tsx";
import "./people-panels.css";

/** The chats and the party, with their toggles at the right of the title bar. Key it by account. */
export default function PeoplePanels(props: PartyPanelProps) {
  const {account, project, onJoinProject} = props;
  return (
    <div className="people-panels">
      <HumanChatPanel account={account} project={project} onJoinProject={onJoinProject} />
      <PartyPanel {...props} />
    </div>
  );
}
