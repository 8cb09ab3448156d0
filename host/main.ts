import { resolveAppPaths } from '../node/app-paths.ts';
import { initializeHostLogging } from '../node/diagnostic-log.ts';
import { ignoreOutputFailures } from '../node/output-failures.ts';
import { HELP } from './help.ts';

ignoreOutputFailures();
if (process.argv.includes('--help') || process.argv.includes('-h')) process.stdout.write(HELP);
else await start();

async function start(): Promise<void> {
  // The desktop shell records its host's output itself.
  const isDesktop = process.env.BRELK_DESKTOP === '1' || process.argv.includes('--desktop');
  initializeHostLogging(resolveAppPaths().logsDir, !isDesktop);

  // The order matters, because each module starts to work as soon as it is loaded.
  await import('./pi-version.ts');
  const { startCli } = await import('./server-main.ts');
  await startCli();
}
