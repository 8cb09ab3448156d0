import { resolveAppPaths } from '../node/app-paths.ts';
import { initializeHostLogging } from '../node/diagnostic-log.ts';
import { ignoreOutputFailures } from '../node/output-failures.ts';

ignoreOutputFailures();
// The desktop shell records the output of its host itself.
const isDesktop = process.env.BRELK_DESKTOP === '1' || process.argv.includes('--desktop');
initializeHostLogging(resolveAppPaths().logsDir, !isDesktop);

// One after the other: each begins to work as it is loaded.
await import('./pi-version.ts');
const { startCli } = await import('./server-main.ts');
await startCli();
