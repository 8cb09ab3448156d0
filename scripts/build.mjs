import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  statfsSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { oneAtATime } from './one-at-a-time.mjs';
import { assertWritable, FULL_DISK, giveUp, LOCK, ROOT, setup } from './setup.mjs';

/** The compiler writes these files whenever a part of the host changes. `bin/brelk` checks them too. */
export const HOST_RECORDS = ['contracts', 'node', 'host'].map((name) => `dist/.types/${name}.tsbuildinfo`);

const BUILD_SIZE = 100 * 1024 * 1024;

/** Builds whatever in `dist/` is older than its sources. */
export function build() {
  return alone(async () => {
    await compileAll();
    await whenStale('host', [...HOST_RECORDS, 'package-lock.json', 'scripts/build-host.mjs'], async () => {
      const { buildHost } = await load('./build-host.mjs');
      await buildHost();
    });
    await whenStale('workbench', ['web', 'contracts', 'package-lock.json'], async () => {
      // The bundler takes what follows for a parameter and not for a part of the path.
      if (/[?#]/.test(ROOT)) giveUp(`The workbench can't be built in ${ROOT}. Rename the folder without "#" and "?".`);
      const { build: bundle } = await load('vite');
      await bundle({ configFile: join(ROOT, 'web', 'vite.config.ts'), logLevel: 'warn' });
    });
  });
}

/** Builds what the programs need to run unbundled. */
export function compile() {
  return alone(compileAll);
}

function alone(work) {
  return oneAtATime(LOCK, 'building', async () => {
    try {
      await work();
    } catch (error) {
      // Each tool has its own way to fail where it can't write, and none is easy to understand.
      const { bavail, bsize } = statfsSync(ROOT);
      if (bavail * bsize < BUILD_SIZE) giveUp(FULL_DISK);
      assertWritable('dist');
      throw error;
    }
  });
}

async function compileAll() {
  if (!(await runs('inherit', '-b'))) {
    // The compiler has said what is wrong with the code. If it can't even tell its version, the code isn't to blame.
    if (!(await runs('ignore', '--version'))) blameLibraries();
    throw new Error('The code could not be compiled');
  }
  await whenStale('modules', ['modules', 'contracts', 'scripts/build-modules.mjs'], async () => {
    const { buildModules } = await load('./build-modules.mjs');
    await buildModules();
  });
}

async function runs(stdio, parameter) {
  const compiler = join(ROOT, 'node_modules', 'typescript', 'bin', 'tsc');
  const [status] = await once(spawn(process.execPath, [compiler, parameter], { cwd: ROOT, stdio }), 'exit');
  return status === 0;
}

async function load(tool) {
  try {
    return await import(tool);
  } catch (error) {
    return blameLibraries(error);
  }
}

function blameLibraries(error) {
  if (error) console.error(error);
  giveUp(`The libraries are damaged. Delete the folder ${join(ROOT, 'node_modules')} and start again.`);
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
