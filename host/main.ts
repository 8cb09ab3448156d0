import { resolveAppPaths } from '../node/app-paths.ts';
import { initializeHostLogging, logHostError } from '../node/diagnostic-log.ts';
import { messageOf } from '../node/failure.ts';
import { ignoreOutputFailures } from '../node/output-failures.ts';
import { HELP } from './help.ts';

ignoreOutputFailures();
if (process.argv.includes('--help') || process.argv.includes('-h')) process.stdout.write(HELP);
else await start().catch(giveUp);

async function start(): Promise<void> {
  // The desktop shell records its host's output itself.
  const isDesktop = process.env.BRELK_DESKTOP === '1' || process.argv.includes('--desktop');
  initializeHostLogging(resolveAppPaths().logsDir, !isDesktop);

  // The order matters, because each module starts to work as soon as it is loaded.
  await import('./pi-version.ts');
  const { startCli } = await import('./server-main.ts');
  await startCli();
}

/** The reason is mostly a wrong setting. The log has the place in the code, too. */
function giveUp(error: unknown): never {
  logHostError('start_failed', error);
  console.error(`[Brelk] Failed to start: ${messageOf(error)}`);
  process.exit(1);
}
