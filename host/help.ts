/** What the host prints instead of starting when it is asked for its options. */
export const HELP = `Usage: brelk [options]

Starts the Agent Host and serves the workbench.

Options:
  --port <number>             The first port to try (3001; 0 takes any free one)
  --host <address>            The address to listen on (127.0.0.1)
  --remote                    Allow an address beyond this machine; needs a login
  --open                      Open the workbench in the browser
  --projects-dir <directory>  Where new task directories are created
  --parent-pid <id>           Stop together with this process
  --ready-json                Print a line of JSON when the host is ready
  --desktop                   Run for the desktop application
  --help                      Print this text
`;
