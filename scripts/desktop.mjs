/*
 * Builds what is stale, opens the window, and gives up if none opened although this run rebuilt
 * something.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { build, HOST_RECORDS } from './build.mjs';
import { giveUp, ROOT, setup } from './setup.mjs';

await setup(['python', 'browser'], ['bash', 'font', 'dialogs']);
/**
 * Taken before the build, because the workbench's stamp carries the time its bundling began, not
 * when it ended.
 */
const startedAt = Date.now();
await build();
// The application runs in this very process, so that Ctrl-C reaches it directly.
const { startDesktop } = await import('../dist/desktop/main.js');
const hasWindow = await startDesktop();
const isUpdate = [...HOST_RECORDS, 'dist/.types/workbench.built'].some(
  (record) => statSync(join(ROOT, record)).mtimeMs >= startedAt,
);
if (!hasWindow && isUpdate)
  giveUp('The version from before the update is still open. Close its window and start again.');
