import {accounts} from "./accounts/accounts.ts";
import {browserSignIns} from "./accounts/browser-sign-ins.ts";
import {integrations} from "./accounts/integrations.ts";
import {signIn} from "./accounts/sign-in.ts";
import {signupInvitations} from "./accounts/signup-invitations.ts";
import {browserHandoffs} from "./agent/browser-handoffs.ts";
import {questions} from "./agent/questions.ts";
import {attachments} from "./conversation/attachments.ts";
import {messages} from "./conversation/messages.ts";
import {runs} from "./conversation/runs.ts";
import {sending} from "./conversation/sending.ts";
import {sessionMessages} from "./conversation/session-messages.ts";
import {telemetry} from "./conversation/telemetry.ts";
import {threads} from "./conversation/threads.ts";
import type {ServiceModule} from "./core.ts";
import {localFiles} from "./device/local-files.ts";
import {githubAuthorization} from "./github/authorization.ts";
import {githubRelay} from "./github/relay.ts";
import {githubRepositories} from "./github/repositories.ts";
import {requestEncryption} from "./http/request-encryption.ts";
import {conversions} from "./imports/conversions.ts";
import {importedSources} from "./imports/imported-sources.ts";
import {decisions} from "./models/decisions.ts";
import {models} from "./models/models.ts";
import {usage} from "./models/usage.ts";
import {friends} from "./people/friends.ts";
import {humanChat} from "./people/human-chat.ts";
import {party} from "./people/party.ts";
import {invitations} from "./projects/invitations.ts";
import {roomSocket} from "./projects/room-socket.ts";
import {rooms} from "./projects/rooms.ts";
import {visibility} from "./projects/visibility.ts";
import {importCapabilities} from "./uploads/capabilities.ts";
import {uploads} from "./uploads/uploads.ts";
import {cloudWorkspaces} from "./workspace/cloud-workspaces.ts";
import {collaboration} from "./workspace/collaboration.ts";
import {conflicts} from "./workspace/conflicts.ts";
import {externalKnowledge} from "./workspace/external-knowledge.ts";
import {files} from "./workspace/files.ts";
import {knowledgeActivity} from "./workspace/knowledge-activity.ts";
import {knowledgePages} from "./workspace/knowledge-pages.ts";
import {repositories} from "./workspace/repositories.ts";
import {secrets} from "./workspace/secrets.ts";
import {syncStatus} from "./workspace/sync-status.ts";

/** Every module of the service. Register new ones here. */
export const modules: readonly ServiceModule[] = [
  accounts,
  signIn,
  signupInvitations,
  browserSignIns,
  integrations,
  rooms,
  invitations,
  visibility,
  roomSocket,
  collaboration,
  files,
  conflicts,
  repositories,
  syncStatus,
  cloudWorkspaces,
  knowledgePages,
  knowledgeActivity,
  externalKnowledge,
  secrets,
  importCapabilities,
  uploads,
  models,
  threads,
  messages,
  requestEncryption,
  runs,
  questions,
  browserHandoffs,
  localFiles,
  usage,
  decisions,
  sending,
  attachments,
  sessionMessages,
  telemetry,
  friends,
  party,
  humanChat,
  githubAuthorization,
  githubRepositories,
  githubRelay,
  importedSources,
  conversions,
];
