/*
 * Converts five generated folders one after another and times each conversion, next to a plain
 * read of the same history and a check of the running processes. The folders are written first,
 * then the migration is initialized to list its items, and a single runner takes their ids in
 * turn. `measure` wraps each step and gives both its duration and its longest event loop delay.
 * The two rows reported at the end are medians of these: durations against reading, pauses against
 * the process check.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { planCitationMigration } from '../../host/citations/citation-migration.ts';
import { WorkspaceMigration } from '../../host/migration/workspace-migration.ts';
import { WorkspaceMigrationRunner } from '../../host/migration/workspace-migration-runner.ts';
import { assertWorkspaceProcessesStopped } from '../../host/processes/process-inspection.ts';
import { preparePythonInterpreter } from '../../host/processes/python-interpreter.ts';
import { WorkspaceRuntimeGate } from '../../host/workspaces/running/workspace-runtime.ts';
import { acquireWriteLease } from '../../node/write-lease.ts';
import { writeFile, writeLegacyFolder } from '../support/legacy-folder.ts';
import { median } from '../support/median.ts';
import { createUserData } from '../support/workspaces.ts';

const FOLDERS = 5;
/**
 * Each turn holds the text of 1,925 characters twice, as the thinking and as the tool's result.
 * 5,000 turns with 3,850 characters make 19.25 MB, and the JSON around them brings a history to
 * about 20 MB.
 */
const TURNS = 5_000;

/**
 * How long it takes to convert a folder of an earlier version with a history of 20 MB; the baseline reads such a
 * history once. Also measures how long others have to wait meanwhile. There, the baseline only checks the running
 * processes, which every conversion does twice.
 */
export default async function bench() {
  const data = await createUserData();
  const [agentDir, tasks] = [join(data.root, 'agent'), join(data.root, 'tasks')];
  // Held from before the folders are written until the `finally` block, so it covers the
  // initialization and all conversions.
  const release = acquireWriteLease(join(agentDir, 'host'));
  try {
    writeFolders(tasks, data.store.sessionsDirectory);
    const migration = new WorkspaceMigration(data.store, {
      agentDir,
      workspaceRoots: [tasks],
      recoverTransfers: async () => {},
    });
    // Awaited before the first conversion, so that the time it takes isn't part of a measurement.
    await preparePythonInterpreter('python3');
    const gate = new WorkspaceRuntimeGate('python3', join(data.root, 'logs'), join(data.root, 'guards'));
    const collaborators = { migration, gate, pythonCommand: 'python3', convertCitations: planCitationMigration };
    const runner = new WorkspaceMigrationRunner(collaborators);
    const { items } = await migration.initialize();

    const conversions = [];
    const readings = [];
    const inspections = [];
    for (const { id, histories } of items) {
      conversions.push(await measure(() => runner.convert(id)));
      // The history is read after its folder has been converted. Should an item have no history,
      // the path is the sessions directory itself, and reading it fails instead of giving a
      // baseline close to zero.
      const file = join(data.store.sessionsDirectory, histories[0]?.key ?? '');
      readings.push(
        await measure(async () =>
          readFileSync(file, 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line)),
        ),
      );
      inspections.push(await measure(() => assertWorkspaceProcessesStopped(tasks, 'python3')));
    }
    return [
      {
        name: 'Convert a folder with a history of 20 MB',
        value: median(conversions.map(({ duration }) => duration)),
        baseline: median(readings.map(({ duration }) => duration)),
        unit: 'ms',
      },
      {
        name: 'Longest pause of the host meanwhile',
        value: median(conversions.map(({ pause }) => pause)),
        baseline: median(inspections.map(({ pause }) => pause)),
        unit: 'ms',
      },
    ];
  } finally {
    // The lease lies below the root of the user data, so it is given back before that data is
    // removed.
    release();
    data.remove();
  }
}

async function measure(work: () => Promise<unknown>): Promise<{ duration: number; pause: number }> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const startedAt = performance.now();
  await work();
  const duration = performance.now() - startedAt;
  delay.disable();
  // The histogram counts in nanoseconds: a maximum of 12,000,000 is a pause of 12 ms.
  return { duration, pause: delay.max / 1e6 };
}

/** This is a separate function, so that none of its data is still in memory during the measurement. */
function writeFolders(tasks: string, sessions: string): void {
  const talk = longTalk();
  // Only the rows with a tool call carry a timing, so the rows with results drop out here. The
  // pairs have keys such as `tool:call_0`.
  const timings = talk.flatMap(({ timing }) => (timing ? [[`tool:${timing.sourceId}`, timing]] : []));
  for (let index = 0; index < FOLDERS; index += 1) {
    // All folders get the same rows, so the medians are taken over equal amounts of work.
    const directory = writeLegacyFolder({ tasks, sessions }, `${index}`, [talk.map(({ row }) => row)]);
    const records = Object.fromEntries(timings);
    const updatedAt = new Date().toISOString();
    writeFile(join(directory, '.brelk/timing-metrics.v1.json'), { schemaVersion: 1, updatedAt, records });
  }
}

/** Returns tool calls with their results, and the times recorded for them. */
function longTalk() {
  const text = 'The flow of the morning peak is 1,234 vehicles an hour.'.repeat(35);
  return Array.from({ length: TURNS }, (_, index) => {
    const sourceId = `call_${index}`;
    // Keeps the times in ascending order. The first call is at 1,000, its tool runs from 1,001 to
    // 1,002, its result follows at 1,003, and the next call is at 2,000.
    const at = 1_000 * (index + 1);
    const call = {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: text },
        { type: 'toolCall', id: sourceId },
      ],
    };
    const result = { role: 'toolResult', toolCallId: sourceId, content: [{ type: 'text', text }] };
    const timing = { kind: 'tool', sourceId, startedAt: at + 1, endedAt: at + 2, durationMs: 1 };
    return [
      { row: { type: 'message', id: `c${index}`, message: { ...call, timestamp: at } }, timing },
      { row: { type: 'message', id: `r${index}`, message: { ...result, timestamp: at + 3 } }, timing: undefined },
    ];
  }).flat();
}
