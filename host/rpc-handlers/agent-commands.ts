import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { type AttachmentRecord, buildAttachmentContext } from '../../contracts/attachments.ts';
import { buildCanvasContextPrompt } from '../../contracts/canvas.ts';
import { asRecord } from '../../contracts/common.ts';
import { buildGeoContextPrompt } from '../../contracts/geo-interaction.ts';
import { parseModelSpecToModel } from '../../contracts/model-spec.ts';
import type { RpcCommand, RpcResponse } from '../../contracts/rpc.ts';
import { pictureType } from '../../node/picture.ts';
import { errorMessage } from '../http/answers.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import type { PendingMessage } from '../sessions/session-events.ts';
import type { RpcHandlerTable, RpcReply } from './rpc-command.ts';

/**
 * The commands for a conversation's agent. What the user attached to a message becomes part of its text. Every answer
 * says whether the agent received the command, because only if it didn't may a client send it again.
 */

const PROMPT_TIMEOUT_MS = 300_000;
const TIMEOUT_MS = 60_000;
/**
 * The limit for the encoded pictures, in characters. A single line of the agent's input must not be longer than the
 * agent can read.
 */
const MAXIMUM_INLINE_IMAGES = 5 * 1024 * 1024;

/** These run at most once for each command id, because repeating them would have visible effects. */
const RELIABLE_COMMANDS = ['prompt', 'steer', 'follow_up', 'abort', 'extension_ui_response'];
export const NATIVE_COMMANDS = [
  'prompt',
  'steer',
  'follow_up',
  'abort',
  'compact',
  'get_state',
  'set_auto_compaction',
  'set_model',
  'cycle_model',
  'set_thinking_level',
  'cycle_thinking_level',
  'get_session_stats',
  'get_commands',
  'extension_ui_response',
] as const;

export interface AgentCommandServices {
  getLiveSession(id: string): PiRpcSession | undefined;
  broadcastUpdated(sessionId: string): void;
  /** These functions throw for anything that doesn't belong to the conversation. */
  resolveAttachments(directory: string, ids: string[]): AttachmentRecord[];
  attachmentFilePath(directory: string, attachment: AttachmentRecord): string;
  validateGeoContexts(session: PiRpcSession, ids: string[]): string[];
  validateCanvasContexts(session: PiRpcSession, ids: string[]): string[];
  /** Takes an answer that arrived after the command had been given up. */
  completeCommand(command: RpcCommand, answer: RpcResponse): void;
}

/** A refusal before the agent was involved. Unlike other failures, it says nothing about the delivery. */
class Refusal extends Error {}

export function createNativeRpcHandlers(services: AgentCommandServices): RpcHandlerTable {
  const handle = (command: RpcCommand, reply: RpcReply) => forward(command, reply, services);
  return Object.fromEntries(
    NATIVE_COMMANDS.map((type) => [type, { handle, reliable: RELIABLE_COMMANDS.includes(type) }]),
  );
}

async function forward(command: RpcCommand, reply: RpcReply, services: AgentCommandServices): Promise<RpcResponse> {
  const session = services.getLiveSession(command.sessionId ?? '');
  if (!session) {
    return reply.failure('No active Brelk session. 没有活跃的交通任务，请先创建或选择一个任务。');
  }
  const { type } = command;
  if (type === 'extension_ui_response' && !session.pendingExtensionUiRequests.has(command.id ?? '')) {
    return reply.failure('Extension UI request is no longer pending');
  }
  const previousLevel = session.thinkingLevel;
  if (type === 'set_thinking_level' && command.level) session.adoptChoice({ thinkingLevel: command.level });

  const restoreLevel = () => {
    if (type === 'set_thinking_level') session.adoptChoice({ thinkingLevel: previousLevel });
  };
  let pending: PendingMessage | undefined;
  const discardPending = () => {
    if (pending) session.discardPendingMessage(pending.commandId);
  };
  try {
    if (type === 'abort') await session.abortGeoInteraction();
    const { clientCommandId: _, ...members } = command;
    let sent: RpcCommand = members;
    if (type === 'prompt' || type === 'steer' || type === 'follow_up') {
      const turn = await buildTurn(session, members, services);
      pending = turn.pending;
      if (pending) session.registerPendingMessage(pending);
      sent = turn.command;
    }
    if (type === 'set_model') sent = withModel(members);
    if (type === 'set_model' || type === 'cycle_model') await session.modelSync.reload(session);

    const response = await session.send(sent, {
      timeoutMs: type === 'prompt' ? PROMPT_TIMEOUT_MS : TIMEOUT_MS,
      onLateResponse(late) {
        if (late.success === false) discardPending();
        services.completeCommand(command, answerOf(late));
      },
    });
    const answer = answerOf(response);
    if (answer.success) apply(session, command, response, services);
    else {
      discardPending();
      restoreLevel();
    }
    return answer;
  } catch (error) {
    restoreLevel();
    if (error instanceof Refusal) return reply.failure(error.message);
    const message = errorMessage(error);
    const isUnknown = asRecord(error)?.delivery === 'unknown' || message.includes('RPC command timed out:');
    // If no answer came, the agent may still return the message, which then needs its attachments.
    if (!isUnknown) discardPending();
    return { ...reply.failure(message), delivery: isUnknown ? 'unknown' : 'rejected' };
  }
}

/**
 * Returns the message with everything that the user attached to it, and the record by which the returned message is
 * recognised.
 */
async function buildTurn(
  session: PiRpcSession,
  command: RpcCommand,
  services: AgentCommandServices,
): Promise<{ command: RpcCommand; pending: PendingMessage | undefined }> {
  const { attachmentIds = [], geoContextIds, canvasContextIds, ...members } = command;
  const attachments = services.resolveAttachments(session.cwd, attachmentIds);
  const geoIds = geoContextIds ? services.validateGeoContexts(session, geoContextIds) : [];
  const canvasIds = canvasContextIds ? services.validateCanvasContexts(session, canvasContextIds) : [];
  const { message = '' } = command;
  if (message.trim() === '') throw new Refusal('message must be a non-empty string');

  const seesPictures = acceptsImages(session.model);
  const images = await inlineImages(session.cwd, seesPictures ? attachments : [], services);
  const text = [
    message,
    buildAttachmentContext(attachments, seesPictures, [...images.keys()]),
    buildGeoContextPrompt(geoIds),
    buildCanvasContextPrompt(canvasIds),
  ].join('');
  const turn = { ...members, message: text, ...(images.size > 0 && { images: [...images.values()] }) };
  // The agent handles a plain slash command itself, and no message is ever returned.
  if (message.startsWith('/') && attachmentIds.length + geoIds.length + canvasIds.length === 0) {
    return { command: turn, pending: undefined };
  }
  const commandId = randomUUID();
  return {
    command: { ...turn, id: commandId },
    pending: { commandId, text, attachmentIds, geoContextIds: geoIds, canvasContextIds: canvasIds },
  };
}

function acceptsImages(model: unknown): boolean {
  const { images, input } = asRecord(model) ?? {};
  return images === true || (Array.isArray(input) && input.includes('image'));
}

/**
 * Returns as many pictures as fit, in their order. The agent can open the others as files. The same goes for drawings,
 * scans and HEIC photos, which browsers call images although no model can see them.
 */
async function inlineImages(
  directory: string,
  attachments: readonly AttachmentRecord[],
  { attachmentFilePath }: AgentCommandServices,
): Promise<Map<AttachmentRecord, { type: 'image'; data: string; mimeType: string }>> {
  const images = new Map();
  let room = MAXIMUM_INLINE_IMAGES;
  for (const attachment of attachments) {
    const length = Math.ceil(attachment.size / 3) * 4;
    if (attachment.kind !== 'image' || length > room) continue;
    const picture = await readFile(attachmentFilePath(directory, attachment));
    const mimeType = pictureType(picture);
    if (!mimeType) continue;
    images.set(attachment, { type: 'image', data: picture.toString('base64'), mimeType });
    room -= length;
  }
  return images;
}

function withModel(command: RpcCommand): RpcCommand {
  if (command.provider && command.modelId) return command;
  const { model } = parseModelSpecToModel(command.model ?? '');
  if (!model?.provider) throw new Refusal('模型格式无效，请使用 provider/model');
  return { ...command, provider: model.provider, modelId: model.id };
}

function apply(
  session: PiRpcSession,
  command: RpcCommand,
  response: RpcResponse,
  { broadcastUpdated }: AgentCommandServices,
): void {
  if (command.type === 'extension_ui_response') {
    session.endDialog(command.id ?? '');
    // The agent doesn't acknowledge this, and other windows are still showing the question.
    session.manager.broadcast({ type: 'event', sessionId: session.id, event: response });
  }
  if (command.type === 'set_auto_compaction') {
    session.adoptChoice({ autoCompactionEnabled: command.enabled === true });
    broadcastUpdated(session.id);
  }
}

function answerOf(response: RpcResponse): RpcResponse {
  const success = response.success !== false;
  return { ...response, success, delivery: success ? 'accepted' : 'rejected' };
}
