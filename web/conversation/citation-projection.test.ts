/*
 * Checks how citation markers become numbered references, from evidence envelopes through each
 * message's projection to the copied text. One envelope belongs to the whole conversation, and the
 * other arrives in a tool result between two assistant messages. Where that result stands decides
 * which of them can cite its evidence.
 */
import { expect, test } from 'vitest';
import type { CitationEnvelope, Evidence, SourceVersion } from '../../contracts/citation.ts';
import { i18n } from '../i18n/i18n.ts';
import type { TranscriptEntry } from '../runtime/transcript.ts';
import { citationProjectionsByEntry, copyTextWithReferences } from './citation-projection.ts';

const source = (id: string): SourceVersion => ({
  sourceVersionId: id,
  sourceKey: id,
  title: `${id}.csv`,
  acquiredAt: '2026-08-15T08:20:00.000Z',
  content: { kind: 'file', scope: 'session', path: `${id}.csv`, mimeType: 'text/csv', sha256: '0'.repeat(64), size: 1 },
});

/**
 * The line break in the text shows that quotes are put on one line: `e3` is copied as "row 3".
 */
const evidence = (id: string, sourceVersionId: string, rowStart: number): Evidence => ({
  evidenceId: id,
  sourceVersionId,
  locator: { kind: 'table', rowStart },
  contentKind: 'excerpt',
  text: `row\n ${rowStart}`,
});

const envelope = (sources: SourceVersion[], items: Evidence[]): CitationEnvelope => ({
  protocol: 're-zuriziza',
  version: '3.0',
  sources,
  evidence: items,
});

test('a message numbers its sources from 1, cites only those registered before it, and is copied with them', () => {
  i18n.changeLanguage('zh-CN');
  const flows = envelope([source('flows')], [evidence('e1', 'flows', 1), evidence('e2', 'flows', 2)]);
  const delays = envelope([source('delays')], [evidence('e3', 'delays', 3)]);
  const details = { citations: delays, deliverableEvidenceIds: ['e3'] };
  const text = 'A[[cite:e3]] B[[cite:e1,e2]] C[[cite:gone]] `[[cite:e1]]`';
  const say = (content: string): TranscriptEntry => ({ message: { role: 'assistant', content } });
  const entries = [say('Early[[cite:e3]]'), { message: { role: 'toolResult', details } }, say(text)];

  const { byEntry } = citationProjectionsByEntry(entries, flows);
  const [early, late] = [...byEntry.values()];
  // `e3` is registered only after this message, so it stays unavailable here.
  expect(early).toMatchObject({ citations: [], unavailableIds: ['e3'] });
  expect(late?.artifacts.map(({ source: { title } }) => title)).toEqual(['delays.csv']);
  // Sources are numbered by their first citation: `e3` gives `delays` 1, then `e1` and `e2` share
  // 2, because both belong to `flows`. The marker in backticks stays as written.
  expect(copyTextWithReferences(text, late)).toBe(
    [
      'A[1] B[2] C[引用不可用] `[[cite:e1]]`',
      '',
      '## 参考文献',
      '',
      '1. **delays.csv** — 数据行 3（原文摘录）：row 3',
      '2. **flows.csv** — 数据行 1（原文摘录）：row 1；数据行 2（原文摘录）：row 2',
    ].join('\n'),
  );
});
