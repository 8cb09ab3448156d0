import { build } from './build.mjs';
import { setup } from './setup.mjs';

await setup(['python', 'browser'], ['bash', 'font', 'dialogs']);
await build();
// The application runs in this very process, so that Ctrl-C reaches it directly.
const { startDesktop } = await import('../dist/desktop/main.js');
await startDesktop();
