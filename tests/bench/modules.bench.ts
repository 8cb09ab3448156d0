/*
 * Measures two costs of the module code: verifying a plan with 1, 100 or 1,000 MB of data, and
 * checking a tool request. For each size, `verification` writes a package with a manifest and
 * checksums, loads it through the registry, assembles a plan and compares its verification with
 * `sha256sum -c`. The rows for tool requests already exist when the exported function runs, and
 * are put behind the others.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import { AssetResolver } from '../../host/asset-resolver.ts';
import { ModuleRegistry } from '../../host/modules/module-registry.ts';
import { SessionAssembler } from '../../host/modules/session-assembly.ts';
import { ToolRequests } from '../../host/modules/tool-requests.ts';

const MEGABYTE = 1024 ** 2;

/**
 * Measured while this file is loading, because later the runner can no longer load what a program imports on first use.
 */
const TOOL_REQUESTS = await toolRequests();

/**
 * Every start of a conversation verifies its data while other conversations are streaming, and every tool call is
 * checked.
 */
export default async function measureModules() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const rows = [];
    // The folders of all sizes stay until the `finally` block, so the run needs about 1,101 MB of
    // disk space.
    for (const size of [1, 100, 1_000]) rows.push(...(await verification(join(folder, String(size)), size)));
    return [...rows, ...TOOL_REQUESTS];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function verification(packageRoot: string, megabytes: number) {
  const data = join(packageRoot, 'data');
  mkdirSync(data, { recursive: true });
  const block = Buffer.alloc(MEGABYTE, 'traffic');
  // Appending one block at a time keeps the memory in use at 1 MB, even for the largest file.
  for (let index = 0; index < megabytes; index += 1) writeFileSync(join(data, 'all.bin'), block, { flag: 'a' });
  // Run inside the data folder, so that the sums name `all.bin` without a path. The baseline below
  // has to run in the same folder to find it.
  const sums = execFileSync('sha256sum', ['all.bin'], { cwd: data });
  writeFileSync(join(data, 'SHA256SUMS'), sums);
  writeFileSync(join(packageRoot, 'prompt.md'), '# Prompt');
  const asset = { id: 'data', kind: 'data', path: 'data', integrityFile: 'data/SHA256SUMS' };
  const manifest = { manifestVersion: 2, id: 'm', name: 'M', version: '1', type: 'domain', platformVersion: '>=3' };
  const contents = { dependencies: [], entrypoints: { prompts: ['prompt.md'] }, contributes: { assets: [asset] } };
  writeFileSync(join(packageRoot, 'manifest.json'), JSON.stringify({ ...manifest, ...contents }));

  const registry = new ModuleRegistry('3.24.0').load([{ manifestPath: join(packageRoot, 'manifest.json') }]);
  const assembler = new SessionAssembler(registry, new AssetResolver(registry), '3.24.0', {}, {});
  // Loading and assembling come before the monitor is enabled, so that only the verification is
  // measured.
  const plan = await assembler.assemble('m', packageRoot);
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const value = await milliseconds(() => assembler.verify(plan));
  delay.disable();
  // This call blocks the event loop until the program ends. The monitor is disabled before it,
  // otherwise the baseline's time would be reported as a wait caused by the verification.
  const baseline = await milliseconds(() => execFileSync('sha256sum', ['-c', 'SHA256SUMS'], { cwd: data }));
  return [
    { name: `plan with ${megabytes} MB of data proved / sha256sum`, value, baseline, unit: 'ms' },
    { name: '  longest wait of other work meanwhile', value: delay.max / 1e6, unit: 'ms' },
  ];
}

async function toolRequests() {
  const requests = new ToolRequests(fileURLToPath(new URL('../..', import.meta.url)));
  const body = { toolCallId: 'c', contractVersion: '1.0.0', kind: 'import', sourcePath: 'a.dxf' };
  const check = () => requests.validateToolRequest('com.orbanquel.cad', body, 'cad.draw');
  // Must precede the rounds below: whatever a first call sets up once belongs to this number and
  // not to the later ones.
  const first = await milliseconds(check);
  const later = await milliseconds(async () => {
    for (let round = 0; round < 1_000; round += 1) await check();
  });
  return [
    { name: 'first check of a tool call', value: first, unit: 'ms' },
    { name: 'each later one / the parsing of its JSON', value: later, baseline: parsing(body), unit: 'µs' },
  ];
}

/** With a thousand rounds, the milliseconds are microseconds for each round. */
function parsing(body: object): number {
  const text = JSON.stringify(body);
  const start = performance.now();
  for (let round = 0; round < 1_000; round += 1) JSON.parse(text);
  return performance.now() - start;
}

/**
 * Takes synchronous and asynchronous actions alike, because awaiting a plain value simply goes on
 * with it.
 */
async function milliseconds(action: () => unknown): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
