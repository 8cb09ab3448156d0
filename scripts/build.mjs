import { existsSync, mkdirSync, readdirSync, realpathSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ROOT, runTool, setup } from './setup.mjs';

/** What the compiler writes with each change of what the host consists of. `bin/brelk` looks at them too. */
export const HOST_RECORDS = ['contracts', 'node', 'host'].map((name) => `dist/.types/${name}.tsbuildinfo`);

/** Builds into `dist/` what is older than its sources. */
export async function build() {
  await compile();
  await whenStale('host', [...HOST_RECORDS, 'package-lock.json', 'scripts/build-host.mjs'], async () => {
    const { buildHost } = await import('./build-host.mjs');
    await buildHost();
  });
  await whenStale('workbench', ['web', 'contracts', 'package-lock.json'], async () => {
    const { build: bundle } = await import('vite');
    await bundle({ configFile: join(ROOT, 'web', 'vite.config.ts'), logLevel: 'warn' });
  });
}

/** What the programs need to run file by file. */
export async function compile() {
  runTool('typescript/bin/tsc', '-b');
  await whenStale('modules', ['modules', 'contracts', 'scripts/build-modules.mjs'], async () => {
    const { buildModules } = await import('./build-modules.mjs');
    await buildModules();
  });
}

async function whenStale(name, sources, make) {
  const stamp = join(ROOT, 'dist', '.types', `${name}.built`);
  if (existsSync(stamp) && sources.every((source) => newest(join(ROOT, source)) < statSync(stamp).mtimeMs)) return;
  console.log(`Building the ${name}`);
  const startedAt = new Date();
  await make();
  mkdirSync(join(ROOT, 'dist', '.types'), { recursive: true });
  writeFileSync(stamp, '');
  // What was changed while it was built may not be in it yet.
  utimesSync(stamp, startedAt, startedAt);
}

/** The latest change below a path, bundled output aside. */
function newest(path) {
  const status = statSync(path);
  if (!status.isDirectory()) return status.mtimeMs;
  return readdirSync(path, { withFileTypes: true })
    .filter((entry) => !entry.name.endsWith('.mjs') && entry.name !== 'extensions')
    .reduce((latest, entry) => Math.max(latest, newest(join(path, entry.name))), status.mtimeMs);
}

if (realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) {
  await setup([]);
  await build();
}
