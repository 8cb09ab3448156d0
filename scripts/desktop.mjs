import { build } from './build.mjs';
import { setup } from './setup.mjs';

await setup(['python', 'browser'], ['bash', 'font', 'dialogs']);
await build();
// In this very process, so that Ctrl-C reaches the application itself.
const { startDesktop } = await import('../dist/desktop/main.js');
await startDesktop();
