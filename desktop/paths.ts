import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { resolveAppPaths } from '../node/app-paths.ts';

export interface DesktopPaths {
  appRoot: string;
  resourcesDir: string;
  /** The same as the host and the command-line client use: the user's models and conversations are everywhere. */
  userDataDir: string;
  piAgentDir: string;
  logsDir: string;
  agentHostEntrypoint: string;
  /** The description of the runtimes that a packaged build carries; a development tree has none. */
  runtimeManifest: string | undefined;
}

export function resolveDesktopPaths(environment: NodeJS.ProcessEnv = process.env): DesktopPaths {
  // Above the build's folder, which holds the shell's own.
  const appRoot = dirname(dirname(import.meta.dirname));
  const { resourcesDir, userDataDir, piAgentDir, logsDir } = resolveAppPaths({
    ...environment,
    BRELK_APP_ROOT: appRoot,
  });
  const runtimeManifest = join(resourcesDir, 'runtime-manifest.json');
  return {
    appRoot,
    resourcesDir,
    userDataDir,
    piAgentDir,
    logsDir,
    agentHostEntrypoint: join(appRoot, 'bin', 'brelk'),
    runtimeManifest: existsSync(runtimeManifest) ? runtimeManifest : undefined,
  };
}
