/*
 * Prepares a conversation on the host up to the point where a message can be sent. Whatever can be
 * refused without creating anything, such as the module selection, the model and the connection,
 * is settled first. Then the conversation is created and its live session activated, and the
 * caller gets the ids and labels it needs.
 */
import { randomUUID } from 'node:crypto';
import type { SessionMetadata } from '../contracts/live-session.ts';
import type { AvailableModel } from '../contracts/model.ts';
import { defaultSessionProfile, type SelectedModule } from '../contracts/session-profile.ts';
import type { ConversationRecord, CreateConversationInput } from '../contracts/workspace.ts';
import { type CliHost, jsonRequest, openSocket, rpc } from './agent-host.ts';
import { CliError, EXIT } from './cli-error.ts';
import type { CliOptions } from './cli-options.ts';
import { resolveModules } from './module-selection.ts';

const CLI_DOMAIN_ID = 'com.orbanquel.cli';
const DEFAULT_NAME = 'Orbanquel CLI';

export interface CliConversation {
  /** The id of the live session. */
  sessionId: string;
  /** The new task directory. */
  directory: string;
  model: string;
  modules: SelectedModule[];
}

/** Creates a conversation in a task directory of its own, ready for the first message. */
export async function openConversation(
  host: CliHost,
  options: CliOptions,
  appendSystemPrompt: string,
): Promise<CliConversation> {
  const modules = await resolveModules(host, options);
  const model = await chooseModel(host, options);
  // Connect first: a failure here must not leave a new conversation behind.
  await openSocket(host);
  // One name serves both the workspace and the conversation.
  const name = options.name || DEFAULT_NAME;
  const input: CreateConversationInput = {
    requestId: randomUUID(),
    workspace: { kind: 'new', name, parentDirectory: options.cwd },
    name,
    model,
    domainId: CLI_DOMAIN_ID,
    ...(appendSystemPrompt && { appendSystemPrompt }),
    profile: defaultSessionProfile(modules),
  };
  const { conversation, directory } = await jsonRequest<{ conversation: ConversationRecord; directory: string }>(
    host,
    '/api/conversations',
    { method: 'POST', body: input },
  );
  // Must be set before the first message is sent: the final answer of a run is read from the
  // snapshot under this id.
  host.conversationId = conversation.id;
  const activation = `/api/conversations/${conversation.id}/activate`;
  // Activation yields the live session, whose id goes with prompts and aborts. The conversation's
  // own id is for the HTTP paths.
  const { runtime } = await jsonRequest<{ runtime: SessionMetadata }>(host, activation, { method: 'POST', body: {} });
  return { sessionId: runtime.id, directory, model, modules };
}

async function chooseModel(host: CliHost, options: CliOptions): Promise<string> {
  // A model named by the user is passed on as written, without asking the host for its list.
  if (options.model) return options.model;
  const { models } = await rpc<{ models: AvailableModel[] }>(host, { type: 'get_available_models' });
  const [first] = models;
  if (!first) throw new CliError('No configured model is available. Add one in the workbench.', EXIT.host);
  // Has the same provider/model form that --model takes.
  return `${first.provider}/${first.id}`;
}
