import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { ROOT, setup } from './setup.mjs';

setup(['python', 'browser', 'font']);
await build();

const host = spawn(process.execPath, [join(ROOT, 'bin', 'brelk'), '--open', ...process.argv.slice(2)], {
  stdio: 'inherit',
});
// The terminal sends its signals to the whole group; this process only waits until the host has stopped in order.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => host.kill(signal));
host.on('exit', (code) => process.exit(code ?? 1));
