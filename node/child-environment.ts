/** Anybody who reads these can sign in to the host, and none of the programs that it starts needs them. */
const HOST_SECRETS = new Set(['BRELK_USER', 'BRELK_PASS', 'BRELK_COOKIE_SECRET']);

/**
 * Returns the environment for a program that the host starts: the host's own without its credentials, overlaid with
 * `additions`.
 */
export function childEnvironment(additions: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const variables = Object.entries({ ...process.env, ...additions });
  // Names of variables are case-insensitive on Windows.
  return Object.fromEntries(variables.filter(([name]) => !HOST_SECRETS.has(name.toUpperCase())));
}
