import { join } from 'node:path';
import { setup } from '../../scripts/setup.mjs';

/** `node tests/model-server/start.mjs [port]`: a model without a key, to click through the workbench. */

// In a fresh clone, the workbench may still be installing the libraries.
await setup([]);
const { runnerImport } = await import('vite');
const load = async (name) => {
  const { module } = await runnerImport(join(import.meta.dirname, name), { configFile: false, logLevel: 'error' });
  return module;
};
const { startModelServer } = await load('model-server.ts');
const { spokenScript } = await load('spoken-script.ts');
const server = await startModelServer(spokenScript, { port: Number(process.argv[2] ?? 4010) });
console.log(`The scripted model server listens at ${server.baseUrl}
Add it in the workbench's settings as a local model, then write "!tool bash {\\"command\\": \\"ls\\"}" or just anything.`);
