/*
 * Measures how long the event loop is blocked while evidence is registered in a workspace with a
 * large registry. The registry is generated, written to a temporary folder and listed once; then
 * each round changes a small file, registers it and times a plain parse and stringify of the same
 * registry text as the baseline. The medians of both series are reported.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { Evidence, SourceVersion } from '../../contracts/citation.ts';
import { citationEnvelope } from '../../host/citations/citation-registry-store.ts';
import { CitationService } from '../../host/citations/citation-service.ts';
import { median } from '../support/median.ts';

const ROUNDS = 15;
const SOURCES = 4_000;

/**
 * How long others have to wait while an agent registers evidence in a workspace that already has 4 MiB of it. The
 * baseline is the time needed to read and write such a registry in one go.
 */
export default async function bench() {
  const cwd = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    mkdirSync(join(cwd, '.brelk'));
    // The later keys win over those of the envelope. The id has to be the one that the session
    // below uses.
    const text = JSON.stringify({ ...largeEnvelope(), schemaVersion: 2, sessionId: 'ws' });
    writeFileSync(join(cwd, '.brelk/citations.json'), text);
    const session = { cwd, citationRegistryId: 'ws', entries: [], resolvedSessionPlan: { assets: [] } };
    const citation = new CitationService();
    // Reads the registry before the first round, so that the first measurement does not include
    // loading it.
    await citation.list(session);
    const pauses: number[] = [];
    const baselines: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      // New content in each round, so that there is always a new version to register.
      writeFileSync(join(cwd, 'note.txt'), `${round}`);
      const place = { path: 'note.txt', contentKind: 'source-only', locator: { kind: 'source' } } as const;
      pauses.push(await longestPause(() => citation.resolve(session, [place])));
      const start = performance.now();
      // The results are thrown away, as only the time counts. The disk is not involved.
      JSON.stringify(JSON.parse(text));
      baselines.push(performance.now() - start);
    }
    const name = 'Longest pause of the host during a registration';
    return [{ name, value: median(pauses), baseline: median(baselines), unit: 'ms' }];
  } finally {
    rmSync(cwd, { recursive: true });
  }
}

/**
 * Counts only the time in which the event loop cannot run, not the time spent waiting for files.
 * The histogram is in nanoseconds, so a maximum of 3,500,000 becomes 3.5 ms.
 */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await work();
  delay.disable();
  return delay.max / 1e6;
}

function largeEnvelope() {
  const sources: SourceVersion[] = [];
  const evidence: Evidence[] = [];
  for (let index = 0; index < SOURCES; index += 1) {
    // Turns the index into a unique value with the length of a hash: 255 becomes 62 zeros followed
    // by `ff`.
    const sha256 = index.toString(16).padStart(64, '0');
    const [sourceVersionId, path] = [`sv_${sha256}`, `data/${index}.csv`];
    const content = { kind: 'file', scope: 'session', path, mimeType: 'text/csv', sha256, size: index } as const;
    sources.push({ sourceVersionId, sourceKey: `session:ws:${path}`, title: path, acquiredAt: 'now', content });
    const locator = { kind: 'table', rowStart: 1 } as const;
    // Six repetitions make 330 characters, which together with the long ids brings the registry to
    // its intended size.
    const text = 'The flow of the morning peak is 1,234 vehicles an hour.'.repeat(6);
    evidence.push({ evidenceId: `e_${sha256}`, sourceVersionId, locator, contentKind: 'summary', text });
  }
  return citationEnvelope(sources, evidence);
}
