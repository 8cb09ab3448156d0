/** The host's own door: whoever reads them can sign in, and no program that it starts needs them. */
const HOST_SECRETS = new Set(['BRELK_USER', 'BRELK_PASS', 'BRELK_COOKIE_SECRET']);

/** The environment for every program that the host starts: its own without its credentials, and `additions` over it. */
export function childEnvironment(additions: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const variables = Object.entries({ ...process.env, ...additions });
  // Windows knows a variable under any mixture of cases.
  return Object.fromEntries(variables.filter(([name]) => !HOST_SECRETS.has(name.toUpperCase())));
}
