import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { WorkspaceMigration } from '../../host/migration/workspace-migration.ts';
import { acquireWriteLease } from '../../node/write-lease.ts';
import { median } from '../support/median.ts';
import { createUserData } from '../support/workspaces.ts';

/**
 * The cost that every command has before it does anything: finding its conversation, and checking that the data is
 * ready. The baseline is ten times the time with a tenth as many workspaces. As long as both are similar, the cost
 * grows only linearly.
 */
export default async function bench() {
  const rows = [];
  let previous: { workspaces: number; milliseconds: number } | undefined;
  for (const workspaces of [10, 100, 300]) {
    const milliseconds = await timeToFind(workspaces);
    const baseline = previous && (previous.milliseconds * workspaces) / previous.workspaces;
    rows.push({
      name: `Find a conversation among ${workspaces} workspaces`,
      value: milliseconds,
      unit: 'ms',
      baseline,
    });
    previous = { workspaces, milliseconds };
  }
  const alone = await timeOfGate(0);
  rows.push({ name: 'Readiness of a workspace without an inventory of others', value: alone, unit: 'ms' });
  rows.push({
    name: 'Readiness of a workspace beside 500 inventoried sources',
    value: await timeOfGate(500),
    unit: 'ms',
    baseline: alone,
  });
  return rows;
}

async function timeToFind(workspaces: number): Promise<number> {
  const data = await createUserData();
  try {
    let last = '';
    for (let index = 0; index < workspaces; index += 1) {
      const { manifest } = await data.addWorkspace(`w${index}`, 3);
      last = manifest.conversations[0]?.id ?? '';
    }
    return milliseconds(() => data.store.findConversation(last));
  } finally {
    data.remove();
  }
}

async function timeOfGate(items: number): Promise<number> {
  const data = await createUserData();
  const agentDir = join(data.root, 'agent');
  const release = acquireWriteLease(join(agentDir, 'host'));
  try {
    for (let index = 0; index < items; index += 1) {
      const directory = join(data.root, 'tasks', `legacy${index}`);
      mkdirSync(join(directory, '.brelk'), { recursive: true });
      const history = `${JSON.stringify({ type: 'session', id: `h${index}`, cwd: directory })}\n`;
      mkdirSync(data.store.sessionsDirectory, { recursive: true });
      writeFileSync(join(data.store.sessionsDirectory, `${index}.jsonl`), history);
    }
    const { workspaceId } = await data.addWorkspace('w');
    const migration = new WorkspaceMigration(data.store, {
      agentDir,
      workspaceRoots: [join(data.root, 'tasks')],
      recoverTransfers: async () => {},
    });
    await migration.initialize();
    return milliseconds(() => migration.assertWorkspaceReady(workspaceId));
  } finally {
    release();
    data.remove();
  }
}

/** Returns the median of single runs. */
function milliseconds(run: () => void): number {
  const times = Array.from({ length: 50 }, () => {
    const startedAt = performance.now();
    run();
    return performance.now() - startedAt;
  });
  return median(times);
}
