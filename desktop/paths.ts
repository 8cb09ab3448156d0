import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { resolveAppPaths } from '../node/app-paths.ts';

export interface DesktopPaths {
  appRoot: string;
  resourcesDir: string;
  /**
   * The host and the command-line client use the same folder, so the user's models and conversations are available
   * everywhere.
   */
  userDataDir: string;
  piAgentDir: string;
  logsDir: string;
  agentHostEntrypoint: string;
  /** The manifest of the runtimes in a packaged build. A development tree has none. */
  runtimeManifest: string | undefined;
}

export function resolveDesktopPaths(environment: NodeJS.ProcessEnv = process.env): DesktopPaths {
  // This file runs from `dist/desktop`, two levels below the application's root.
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
