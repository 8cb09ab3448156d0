/*
 * Checks which callers `resolveServiceSession` accepts as a session's extension. Each case alters
 * one running session or the presented token, then compares both the answers sent and the session
 * returned.
 */
import type { ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import type { HttpServices } from '../http/router.ts';
import { type ConversationAccess, resolveServiceSession } from './conversation-access.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';
import { forEachService } from './session-services.ts';

/**
 * Gives every service a different token, so that the geo token is a wrong one for cad.
 */
let count = 0;
/**
 * The plan lacks the video module although a video token exists, so the video case can fail only
 * on the plan.
 */
const running = {
  id: 'brelk_a',
  workspaceId: 'ws_a',
  conversationId: 'conv_a',
  terminating: false,
  resolvedSessionPlan: { modules: [{ id: 'com.orbanquel.cad' }, { id: 'com.orbanquel.geo' }] },
  serviceTokens: forEachService(() => `token-${count++}`),
  lifecycle: { isCurrent: () => true },
} as unknown as PiRpcSession;
const { cad, geo, video } = running.serviceTokens;
const replaced = { lifecycle: { isCurrent: () => false } } as unknown as PiRpcSession;

// Columns: case name, service, presented token, changes to the session, expected error. "Access
// denied" comes from the checks before `reach`, "binding denied" from those after it.
test.each<[string, 'cad' | 'video', string | undefined, Partial<PiRpcSession>, string | undefined]>([
  ['its own token', 'cad', cad, {}, undefined],
  ["another service's token", 'cad', geo, {}, 'CAD host access denied'],
  ['no token', 'cad', undefined, {}, 'CAD host access denied'],
  [
    'an empty token for an empty token',
    'cad',
    '',
    { serviceTokens: forEachService(() => '') },
    'CAD host access denied',
  ],
  ['a module that is not in the plan', 'video', video, {}, 'Video host access denied'],
  ['a session that is being stopped', 'cad', cad, { terminating: true }, 'CAD host access denied'],
  ['a session that was replaced', 'cad', cad, replaced, 'CAD runtime binding denied'],
  ['a conversation that was moved away', 'cad', cad, { workspaceId: 'ws_b' }, 'CAD runtime binding denied'],
])('an extension with %s', async (_, service, token, changes, refusal) => {
  const session = { ...running, ...changes };
  const answers: unknown[] = [];
  // The conversation's workspace stays `ws_a`, so a session changed to `ws_b` no longer matches
  // it.
  const deps = {
    sessions: { get: (id: string) => (id === session.id ? session : undefined) },
    workspaces: { reach: async () => {}, target: () => ({ manifest: { id: 'ws_a' } }) },
    json: (_res: unknown, status: number, body: unknown) => answers.push([status, body]),
  } as unknown as HttpServices & ConversationAccess;
  const found = await resolveServiceSession({} as ServerResponse, { sessionId: session.id, token }, deps, service);
  // A refusal must be answered exactly once, and a success not at all, since the route answers
  // then.
  expect(answers).toEqual(refusal ? [[403, { error: refusal }]] : []);
  expect(found).toBe(refusal ? undefined : session);
});
