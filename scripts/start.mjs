import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { ROOT, setup } from './setup.mjs';

// When npm is told to end, it only ends the shell between itself and this process. The host would stay behind and keep
// the data locked, so it watches npm's shell. If that is gone already, nobody waits for the workbench any more.
const parent = process.env.npm_lifecycle_event ? process.ppid : process.pid;

await setup(['python'], ['bash', 'browser', 'font']);
await build();
if (process.env.npm_lifecycle_event && process.ppid !== parent) process.exit(1);

// This way the workbench, the command-line client and the desktop application all find the same models and
// conversations.
const { resolveAppPaths } = await import('../dist/node/app-paths.js');
const env = { ...process.env, PI_CODING_AGENT_DIR: resolveAppPaths().piAgentDir };

const parameters = ['--open', '--parent-pid', String(parent), ...process.argv.slice(2)];
const host = spawn(process.execPath, [join(ROOT, 'bin', 'brelk'), ...parameters], { stdio: 'inherit', env });
// This process lives until the host has stopped in order. It forwards signals, because a signal may reach this process
// alone. Not so on Windows: there a forwarded signal would kill the host at once, and so would the end of this process
// when the window is closed.
const isWindows = process.platform === 'win32';
for (const signal of isWindows ? ['SIGINT', 'SIGHUP'] : ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => isWindows || host.kill(signal));
}
host.on('exit', (code) => process.exit(code ?? 1));
