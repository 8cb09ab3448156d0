import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isWritable } from './is-writable.mjs';
import { oneAtATime } from './one-at-a-time.mjs';
import { requirePrograms } from './programs.mjs';
import { installPythonPackages } from './python-packages.mjs';

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
export const LOCK = join(ROOT, 'dist', '.types', 'at-work');

/** The libraries for Node.js and Python, and what is built from them. */
const NEEDED_ROOM = '900 MB';
export const FULL_DISK = `There isn't enough room on the disk: setting up needs ${NEEDED_ROOM}. Make room and start again.`;
const NO_NETWORK = `The libraries can't be fetched, because the network doesn't answer. Connect this machine and start again. If it is connected, "npm ping" says what is wrong.`;
/** Without a network, some versions of npm only report a fault of their own. */
const NETWORK_FAILURES =
  /Exit handler never called|\b(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|ERR_SOCKET_TIMEOUT|FETCH_ERROR)\b/;

/** Prepares a fresh clone for building and running. It does nothing if everything is in place. */
export function setup(needed, helpful) {
  return oneAtATime(LOCK, 'setting up', async () => {
    await requirePrograms(needed, helpful);
    const isComplete = hasNodePackages();
    if (!isComplete) assertWritable('node_modules');
    const pythonPackages = installPythonPackages(ROOT);
    if (!isComplete) await installNodePackages();
    await pythonPackages;
  });
}

export function assertWritable(name) {
  if (isWritable(join(ROOT, name))) return;
  const remedy = `Use a clone of its own, or hand the folder over with: sudo chown -R "$USER" "${ROOT}"`;
  giveUp(`This account can't write to ${ROOT}, which another one has made. ${remedy}`);
}

/**
 * Whether each library is there in the version that was tested. npm's own list of them can't tell: it stays whole when
 * another program deletes what it lists. But npm writes it last, so without it an installation was interrupted.
 */
function hasNodePackages() {
  if (!existsSync(join(ROOT, 'node_modules', '.package-lock.json'))) return false;
  const wanted = Object.entries(JSON.parse(readFileSync(join(ROOT, 'package-lock.json'), 'utf8')).packages);
  return wanted.every(([path, { version, optional }]) => {
    if (path === '') return true;
    const there = installedVersion(path);
    return there === version || (optional && there === undefined);
  });
}

function installedVersion(path) {
  try {
    return JSON.parse(readFileSync(join(ROOT, path, 'package.json'), 'utf8')).version;
  } catch {
    return undefined;
  }
}

async function installNodePackages() {
  console.log('Installing the libraries');
  // Without a network npm would otherwise wait for more than a minute before it says so.
  const patience = ['--fetch-retry-mintimeout=2000', '--fetch-retry-maxtimeout=10000'];
  // The tools that build the workbench count as development libraries, and their programs for each system as optional
  // ones. Some machines leave these out.
  const kinds = ['--include=dev', '--include=optional'];
  // The user's own settings may put the libraries elsewhere, and refuse those that ask for a later Node.js because of
  // features that aren't used here.
  const ownWays = ['--install-strategy=hoisted', '--no-engine-strict'];
  const parameters = ['ci', ...kinds, ...ownWays, '--no-audit', '--no-fund', '--loglevel=warn', ...patience];
  // npm is a script on Windows, and only a shell can start it.
  const npm = spawn('npm', parameters, {
    cwd: ROOT,
    stdio: ['ignore', 'inherit', 'pipe'],
    shell: process.platform === 'win32',
  });
  // Asked to end, npm would go on for seconds and delete what the next start installs.
  const end = () => npm.kill('SIGKILL');
  process.on('exit', end);
  let report = '';
  npm.stderr.setEncoding('utf8').on('data', (text) => {
    report += text;
  });
  const [status] = await once(npm, 'close');
  process.off('exit', end);
  // npm only warns of files that it could not write.
  const isIncomplete = report.includes('TAR_ENTRY_ERROR');
  if (status === 0 && !isIncomplete && hasNodePackages()) return;
  // Otherwise the next start might take what is there for complete.
  rmSync(join(ROOT, 'node_modules'), { recursive: true, force: true });
  // Others end as if they had installed everything.
  giveUp(status === 0 && !isIncomplete ? NO_NETWORK : explain(report));
}

function explain(report) {
  if (report.includes('ENOSPC')) return FULL_DISK;
  if (NETWORK_FAILURES.test(report)) return NO_NETWORK;
  const lines = report.split('\n').filter((line) => line.trim() && !line.includes('EBADENGINE'));
  return `npm could not install the libraries:\n${lines.join('\n')}`;
}

/** Ends the command with a sentence that says what to do, in place of a stack trace. */
export function giveUp(reason) {
  console.error(`\n${reason}`);
  process.exit(1);
}
