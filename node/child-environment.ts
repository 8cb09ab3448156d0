/** Anybody who reads these can sign in to the host, and none of the programs that it starts needs them. */
const HOST_SECRETS = new Set(['BRELK_USER', 'BRELK_PASS', 'BRELK_COOKIE_SECRET']);

/**
 * With this variable, the executable of the desktop runtime runs a script as plain Node.js does. Many editors are built
 * on the same runtime and wouldn't open with it.
 */
export const PLAIN_SCRIPT_SWITCH = 'ELECTRON_RUN_AS_NODE';

/**
 * Returns the environment for a program that the application starts: the application's own without its credentials and
 * without what is meant for its own runtime, overlaid with `additions`.
 */
export function childEnvironment(additions: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const { [PLAIN_SCRIPT_SWITCH]: _, ...inherited } = process.env;
  const variables = Object.entries({ ...inherited, ...additions });
  // Names of variables are case-insensitive on Windows.
  return Object.fromEntries(variables.filter(([name]) => !HOST_SECRETS.has(name.toUpperCase())));
}
