/*
 * Runs the citation parsers on plain objects and compares what they accept, and for envelopes and
 * registries the exact message of a refusal. One valid source and one evidence item that points to
 * it form a base envelope. Cases spread a change over a copy of it, so the shared objects stay as
 * they are and a refusal comes from the change alone. The registry and detail parsers call the
 * envelope parser first, so their cases concentrate on what they add.
 */
import { expect, test } from 'vitest';
import {
  citationRelativePath,
  isCitationInline,
  parseCitationDetail,
  parseCitationEnvelopeStructured,
  parseCitationLocator,
  parseCitationRegistryStructured,
  publicCitationSource,
  type SourceVersion,
} from './citation.ts';

/**
 * Only the form of a digest counts here, so the same one serves the file, the inline value and the
 * execution inputs.
 */
const sha256 = 'a'.repeat(64);
const file = { kind: 'file', scope: 'session', path: 'a.csv', mimeType: 'text/csv', sha256, size: 0 };
const inline = { kind: 'inline', sha256, value: 'x' };
const source = { sourceVersionId: 'sv_1', sourceKey: 'k', title: 't', acquiredAt: 'now', content: file };
const item = { evidenceId: 'e_1', sourceVersionId: 'sv_1', locator: { kind: 'source' }, contentKind: 'excerpt' };
const envelope = { protocol: 're-zuriziza', version: '3.0', sources: [source], evidence: [item] };

test('an accepted envelope keeps its sources unchanged and rebuilds its evidence', () => {
  // The members stand in an unusual order, and `executionRef` has one that its check doesn't look
  // at. Both must survive, because the parser hands back the received source itself.
  const full = {
    title: 't',
    sourceVersionId: 'sv_2',
    sourceKey: 'k',
    acquiredAt: 'now',
    content: inline,
    metadata: { url: 'HTTPS://a', author: [], bibliographicType: 'EB/OL' },
    executionRef: { path: 'run.json', sha256, operation: 'buffer', inputHashes: [sha256], more: 1 },
  };
  const evidence = { text: 'x', ...item, locator: { page: 3, kind: 'document' } };
  const { value } = parseCitationEnvelopeStructured({
    ...envelope,
    sources: [source, full],
    evidence: [evidence],
    nextOffset: 0,
    more: 1,
  });
  // Compared as JSON text because `toEqual` ignores the order of members, on which digests and ids
  // depend. The evidence gets its fixed order back, `text` last and `kind` before `page`, and the
  // envelope's unknown `more` is dropped.
  expect(JSON.stringify(value)).toBe(
    JSON.stringify({
      ...envelope,
      sources: [source, full],
      evidence: [{ ...item, locator: { kind: 'document', page: 3 }, contentKind: 'excerpt', text: 'x' }],
      nextOffset: 0,
    }),
  );
  // Evidence needs a source, but an envelope may have neither.
  expect(parseCitationEnvelopeStructured({ ...envelope, sources: [], evidence: [] }).ok).toBe(true);
});

const unsupported =
  'Unsupported citation format; only re-zuriziza 3.0 is supported. Existing files have not been modified.';
const badSource = 'Invalid or duplicate SourceVersion.';
const badFile = 'Invalid controlled file reference.';
const badInline = 'Invalid or oversized inline result.';
const badMetadata = 'Invalid source metadata.';
const badEvidence = 'Invalid, duplicate or dangling Evidence.';
/**
 * Replaces whole members of the source, so a changed `content` has to be given in full.
 */
const sourceWith = (change: object) => ({ sources: [{ ...source, ...change }] });

// Some rows have two faults and so fix the order of the checks: version before lists, bibliography
// type before URL. A file with a `value` already fails the frame that lists the permitted members,
// hence the message about the source and not the one about the file. An unknown content kind is
// judged as inline. `metadata: null` is refused because the member exists, and an empty `sources`
// leaves the evidence dangling.
test.each<[object, string]>([
  [{ version: '3.1', sources: 1 }, unsupported],
  [{ evidence: undefined }, 'sources and evidence must be arrays.'],
  [sourceWith({ extra: 1 }), badSource],
  [sourceWith({ content: { ...file, value: 'x' } }), badSource],
  [{ sources: [source, source] }, badSource],
  [sourceWith({ content: { ...file, path: '../a' } }), badFile],
  [sourceWith({ content: { ...file, scope: 'asset' } }), badFile],
  [sourceWith({ content: { ...file, assetId: 'a' } }), badFile],
  [sourceWith({ content: { ...inline, kind: 'web' } }), badInline],
  [sourceWith({ content: { ...inline, value: null } }), badInline],
  [sourceWith({ metadata: { isbn: '1' } }), badMetadata],
  [sourceWith({ metadata: null }), badMetadata],
  [sourceWith({ metadata: { bibliographicType: 'X', url: 'file:///a' } }), 'Invalid bibliography type.'],
  [sourceWith({ metadata: { url: 'ftp://a' } }), 'Source URL must be an HTTP(S) URL, not a local path.'],
  [sourceWith({ executionRef: { path: 'run.json', sha256, operation: 'buffer' } }), 'Invalid execution reference.'],
  [{ sources: [] }, badEvidence],
  [{ evidence: [item, item] }, badEvidence],
  [{ evidence: [{ ...item, text: '' }] }, badEvidence],
  [{ nextOffset: '2' }, 'Invalid pagination offset.'],
])('the envelope change %j is refused at its first fault', (change, message) => {
  const { ok, diagnostics } = parseCitationEnvelopeStructured({ ...envelope, ...change });
  expect(ok).toBe(false);
  // The whole list is compared, so a second finding would fail the test.
  expect(diagnostics).toEqual([{ code: 'invalid_type', path: 'citations', message, severity: 'error' }]);
});

test('a registry needs its id and every inline value', () => {
  const registry = { ...envelope, schemaVersion: 2, sessionId: 'ws_1' };
  expect(parseCitationRegistryStructured(registry).value).toEqual(registry);
  // An envelope may omit the value of an inline source, a stored registry may not. The id stays
  // `sv_1`, so the evidence still finds its source.
  const bare = { ...source, content: { kind: 'inline', sha256 } };
  for (const change of [{ schemaVersion: 1 }, { sessionId: '' }, { sources: [bare] }]) {
    expect(parseCitationRegistryStructured({ ...registry, ...change }).diagnostics[0]?.message).toBe(
      'Unsupported or incomplete Citation registry. Existing files have not been modified.',
    );
  }
  // The envelope is parsed first, so its own message wins over that of the registry.
  expect(parseCitationRegistryStructured({ ...registry, version: '2.0' }).diagnostics[0]?.message).toBe(unsupported);
});

// A document or table locator must name a place, so a lone kind or empty `columns` isn't enough,
// and an end needs a start that isn't greater. The kind is checked against a list before it
// selects a reader; without that, `constructor` would find the function that every object
// inherits.
test.each([
  [{ kind: 'source' }, true],
  [{ kind: 'source', page: 1 }, false],
  [{ kind: 'result' }, false],
  [{ kind: 'document' }, false],
  [{ kind: 'document', lineEnd: 5 }, false],
  [{ kind: 'document', lineStart: 5, lineEnd: 5 }, true],
  [{ kind: 'document', page: 1.5 }, false],
  [{ kind: 'table', columns: [] }, false],
  [{ kind: 'table', rowStart: 3, rowEnd: 2 }, false],
  [{ kind: 'table', cell: '$A$1:$C$20' }, true],
  [{ kind: 'table', cell: 'A0' }, false],
  [{ kind: 'constructor' }, false],
])('the locator %j is accepted: %s', (locator, isAccepted) => {
  expect(parseCitationLocator(locator)).toEqual(isAccepted ? locator : undefined);
});

test('an inline value is a text or a complete table of limited size', () => {
  // The limit of 262,144 applies to the JSON form, in which the two quotation marks count: 262,142
  // + 2 just fits.
  expect(isCitationInline('x'.repeat(262_142))).toBe(true);
  expect(isCitationInline('x'.repeat(262_143))).toBe(false);
  expect(isCitationInline({ columns: ['a'], rows: Array(200).fill([null]) })).toBe(true);
  expect(isCitationInline({ columns: ['a'], rows: Array(201).fill([null]) })).toBe(false);
  // Without columns and rows every row has the right width, so only the separate check for a
  // column refuses this.
  expect(isCitationInline({ columns: [], rows: [] })).toBe(false);
  expect(isCitationInline({ rows: [] })).toBe(false);
  expect(isCitationInline({ columns: ['a'], rows: [[1, 2]] })).toBe(false);
});

test('a detail is rebuilt with its permitted preview', () => {
  // Source and evidence are valid here, so nothing but the preview can make the result undefined.
  const detail = (preview: unknown) => parseCitationDetail({ source, evidence: item, preview })?.preview;
  const table = { columns: ['a'], rows: [[1]] };
  expect(detail({ kind: 'none', reason: '', code: 'missing' })).toEqual({ kind: 'none', reason: '', code: 'missing' });
  expect(detail({ kind: 'none', reason: '', code: 'gone' })).toBeUndefined();
  // Rows count from 1, so a `rowStart` of 0 is left out, but the preview is still accepted.
  expect(detail({ kind: 'table', table, rowStart: 0, truncated: false })).toEqual({
    kind: 'table',
    table,
    truncated: false,
  });
  // Refused for the missing `truncated`, not for the empty text.
  expect(detail({ kind: 'text', text: '' })).toBeUndefined();
  const other = { ...item, sourceVersionId: 'sv_2' };
  expect(parseCitationDetail({ source, evidence: other, preview: { kind: 'none', reason: '' } })).toBeUndefined();
});

test('what leaves the host has no inline values, and no path leads out of its root', () => {
  expect(publicCitationSource({ ...source, content: inline } as SourceVersion).content).toEqual({
    kind: 'inline',
    sha256,
  });
  for (const path of ['', '/a', '\\a', 'C:a', 'a\\b', 'a//b', 'a/', './a', 'a/..', 'a\0', 'a'.repeat(1_001)]) {
    // The second argument names the failing path, cut so that the longest one doesn't fill the
    // report.
    expect(citationRelativePath(path), path.slice(0, 10)).toBe(false);
  }
  expect(citationRelativePath('a'.repeat(1_000))).toBe(true);
});
