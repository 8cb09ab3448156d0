/*
 * Cuts off a host partway through moving a conversation between two workspaces, takes the target
 * folder away and starts the host again. The moved conversation must then be held back alone: it
 * answers 409 and names the folder it waits for, while an unrelated one opens as usual. Once the
 * folder is back, the same host completes the move when the conversation is next opened, without
 * another start.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { call, createConversation, succeed, useModel } from '../support/conversations.ts';
import { createFailingDisk } from '../support/failing-disk.ts';
import { startHost } from '../support/host.ts';

test('a conversation whose move was interrupted waits alone for a missing folder', async () => {
  const disk = createFailingDisk();
  useModel(disk, 'http://127.0.0.1:9');
  let host = await startHost(disk.options);
  await host.isReady();
  const [moved, target, other] = [
    await createConversation(host),
    await createConversation(host),
    await createConversation(host),
  ];
  const history = join(disk.home, 'agent/sessions/orbanquel', `${moved.id}.jsonl`);
  mkdirSync(join(disk.home, 'agent/sessions/orbanquel'), { recursive: true });
  writeFileSync(history, `${JSON.stringify({ type: 'session', version: 3, id: 'h', cwd: moved.directory })}\n`);

  // The history names the target by now, and the source still has the conversation too.
  disk.fail({ at: 1, of: `${basename(moved.directory)}/.brelk/workspace.json` });
  await expect(
    call(host, 'POST', `/api/conversations/${moved.id}/move`, { target: target.workspaceId }),
  ).rejects.toThrow();
  disk.mend();
  // Beside its place, the host would find it.
  const away = join(disk.home, 'away');
  renameSync(target.directory, away);
  // Empty files that are no records lie in both folders during the next start, which must succeed
  // all the same.
  for (const folder of ['data/transfers', 'coordination']) writeFileSync(join(disk.home, folder, '.DS_Store'), '');

  host = await startHost(disk.options);
  await host.isReady();
  const open = ({ id }: { id: string }) => call(host, 'GET', `/api/conversations/${id}/snapshot`);
  expect(await open(other)).toMatchObject({ status: 200 });
  const waiting = await open(moved);
  expect(waiting).toMatchObject({ status: 409, body: { code: 'workspace_transfer_pending' } });
  expect(waiting.body.error).toContain(target.directory);
  // Waiting must not create an empty folder at the target's path, where the rename below puts the
  // real one back.
  expect(existsSync(target.directory)).toBe(false);

  renameSync(away, target.directory);
  expect(await open(moved)).toMatchObject({ status: 200, body: { workspace: { id: target.workspaceId } } });
  const { workspaces }: { workspaces: WorkspaceIndexEntry[] } = await succeed(host, 'GET', '/api/workspaces');
  // The three conversations began in a workspace each. After the move, the source has 0, the
  // unrelated workspace 1, and the target 2: its own and the moved one.
  expect(workspaces.map(({ conversations }) => conversations.length).sort()).toEqual([0, 1, 2]);
});
