import { existsSync, mkdirSync, readdirSync, realpathSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ROOT, runTool, setup } from './setup.mjs';

/** The compiler writes these files whenever a part of the host changes. `bin/brelk` checks them too. */
export const HOST_RECORDS = ['contracts', 'node', 'host'].map((name) => `dist/.types/${name}.tsbuildinfo`);

/** Builds whatever in `dist/` is older than its sources. */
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

/** Builds what the programs need to run unbundled. */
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
  // Files changed during the build may not be part of it, so the stamp carries the time at which the build began.
  utimesSync(stamp, startedAt, startedAt);
}

/** The time of the latest change below a path. Bundled output doesn't count. */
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
