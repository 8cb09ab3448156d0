/*
 * Checks for three kinds of record that a read that fails for a moment doesn't cost the entries
 * already in the file. Each case adds an entry, tries another while the file is unreadable, adds a
 * third, and then looks for the first and third on disk. The cases share one conversation but use
 * different files.
 */
import fs, { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CANVAS_CONTEXT_PROTOCOL, CANVAS_CONTEXT_VERSION } from '../../contracts/version.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { addCanvasContext } from '../canvas/canvas-contexts.ts';
import { recordAttachmentMessageRefs } from '../sessions/attachment-message-refs.ts';
import { TimingMetricsStore } from '../sessions/timing-metrics-store.ts';
import { conversationStatePath } from './workspace-metadata.ts';

const cwd = temporaryFolder();
const conversationId = 'conv_00000000-0000-4000-8000-000000000000';
mkdirSync(join(cwd, '.brelk'));
writeFileSync(join(cwd, '.brelk/workspace.json'), '{}');

function whileUnreadable(file: string, work: () => void): void {
  const setReader = (read: typeof fs.readFileSync) => {
    fs.readFileSync = read;
    // Named imports of `readFileSync` in other modules see the replacement only after this call.
    syncBuiltinESMExports();
  };
  const original = fs.readFileSync;
  setReader(((path: string, options: undefined) => {
    // Only the tested file fails, so that other reads go on as usual.
    if (path === file) throw Object.assign(new Error('too many open files'), { code: 'EMFILE' });
    return original(path, options);
  }) as typeof original);
  try {
    work();
  } finally {
    // Restored as soon as `work` returns, so `work` has to be synchronous.
    setReader(original);
  }
}

test.each<[string, (name: string) => void]>([
  [
    'attachment-message-refs.json',
    (text) => recordAttachmentMessageRefs(cwd, conversationId, { text, attachmentIds: [] }),
  ],
  [
    'canvas-contexts.json',
    (contextId) => {
      const view = { adapterId: 'a', viewId: 'v', revision: 1, resources: [], createdAt: new Date(0).toISOString() };
      const kind = { protocol: CANVAS_CONTEXT_PROTOCOL, version: CANVAS_CONTEXT_VERSION } as const;
      addCanvasContext({ cwd, conversationId }, { ...kind, ...view, contextId });
    },
  ],
  [
    'timing-metrics.v1.json',
    (toolCallId) => {
      const timing = new TimingMetricsStore(cwd, conversationId);
      timing.recordTool(toolCallId, 1, 2, 1);
      timing.save();
    },
  ],
])('what is in %s stays there if it can’t be read for a moment', (name, add) => {
  const file = conversationStatePath({ cwd, conversationId }, name);
  add('first');
  whileUnreadable(file, () => {
    // An addition may throw or do without its entry, but if it throws, the message must give the
    // cause.
    try {
      add('second');
    } catch (error) {
      expect(String(error)).toContain('can’t be read (EMFILE)');
    }
  });
  add('third');
  // The `s` flag lets the dot match line breaks. Whether "second" was stored is left open.
  expect(readFileSync(file, 'utf8')).toMatch(/first.*third/s);
});
