/** The host's own door: whoever reads them can sign in, and no program that it starts needs them. */
const HOST_SECRETS = ['BRELK_USER', 'BRELK_PASS', 'BRELK_COOKIE_SECRET'];

/** The environment for every program that the host starts: its own without its credentials, and `additions` over it. */
export function childEnvironment(additions: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const environment = { ...process.env, ...additions };
  for (const name of HOST_SECRETS) delete environment[name];
  return environment;
}
