/*
 * Compares four synchronous storage operations with plain calls that do a similar job. Each pair
 * goes through `compare`, which runs the two alternately for 400 rounds and returns the medians
 * that complete a row. All files lie in one temporary folder. The order of the pairs matters,
 * since the baseline of the redaction reads the log that the pair before it has written.
 */
import {
  appendFileSync,
  closeSync,
  fsyncSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createDiagnosticLogger } from '../../node/diagnostic-log.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { redactDiagnosticText } from '../../node/redaction.ts';
import { acquireWriteLease } from '../../node/write-lease.ts';
import { median } from '../support/median.ts';

const ROUNDS = 400;

/** State is written while the host answers others, so each of these operations holds up everybody. */
export default async function measureStorage() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const record = { schemaVersion: 1, processes: Array.from({ length: 20 }, (_, id) => ({ id, state: 'stopped' })) };
    const file = join(folder, 'record.json');
    const plain = join(folder, 'plain.json');
    const log = createDiagnosticLogger(join(folder, 'log.jsonl'));
    const fields = { command: 'prompt', sessionId: 'abc', message: 'The model did not answer in time' };
    return [
      {
        name: 'atomic JSON write with backup / write, flush, rename',
        ...compare(
          () => writeJsonAtomic(file, record),
          () => replacePlainly(plain, `${JSON.stringify(record, null, 2)}\n`),
        ),
      },
      {
        name: 'lease taken and given back / a file made and removed',
        ...compare(
          () => acquireWriteLease(file)(),
          () => {
            // In the first round, `plain.json` still exists from the pair before and is merely
            // emptied. Removing it makes sure that each later round creates a new file.
            closeSync(openSync(plain, 'w'));
            rmSync(plain);
          },
        ),
      },
      {
        name: 'log line / the same bytes appended',
        ...compare(
          () => log('warn', 'rpc_failed', fields),
          () => appendFileSync(join(folder, 'plain.log'), `${JSON.stringify({ event: 'rpc_failed', ...fields })}\n`),
        ),
      },
      {
        name: 'redaction of 64 KiB of program output / its reading',
        ...compare(
          () => redactDiagnosticText(OUTPUT),
          () => readFileSync(join(folder, 'plain.log'), 'utf8'),
        ),
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * A line has 73 characters, so 900 of them are 65,700, just over 64 KiB.
 */
const OUTPUT = `{ headers: { authorization: 'Bearer abc', accept: '*/*' }, status: 401 }\n`.repeat(900);

/**
 * The flush has to come before the renaming, so that the final name doesn't refer to content that
 * hasn't reached the disk. The temporary file lies beside the target, because a file can't be
 * renamed across file systems.
 */
function replacePlainly(file: string, text: string): void {
  const descriptor = openSync(`${file}.tmp`, 'w');
  writeSync(descriptor, text);
  fsyncSync(descriptor);
  closeSync(descriptor);
  renameSync(`${file}.tmp`, file);
}

/** Measures both in turn, so that a busy moment of the machine affects both. Returns the median of each. */
function compare(ours: () => unknown, baseline: () => unknown): { value: number; baseline: number; unit: string } {
  const times = { ours: [] as number[], baseline: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    times.ours.push(microseconds(ours));
    times.baseline.push(microseconds(baseline));
  }
  return { value: median(times.ours), baseline: median(times.baseline), unit: 'µs' };
}

/**
 * The action must be synchronous, as a promise would not be awaited.
 */
function microseconds(action: () => unknown): number {
  const start = process.hrtime.bigint();
  action();
  // Subtracts while the values are still big integers, so no precision is lost in the conversion.
  // 2,500 ns become 2.5 µs.
  return Number(process.hrtime.bigint() - start) / 1_000;
}
