/**
 * The agent runtime: one process for one live conversation, controlled by JSON lines on its standard input and output.
 * It ends when its input ends. `--version` only prints the version and works even if nothing else does.
 */

const RUNTIME_VERSION = '0.80.10';

const parameters = process.argv.slice(2);
if (parameters.length === 1 && parameters[0] === '--version') {
  process.stdout.write(`${RUNTIME_VERSION}\n`);
} else {
  const { startConversation } = await import('./conversation-process.ts');
  startConversation(parameters);
}
