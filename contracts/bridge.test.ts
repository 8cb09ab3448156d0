import { expect, test } from 'vitest';
import {
  acceptBridgeRevision,
  latestPiWebBridgeEnvelopeStructured,
  type PiWebBridgeEnvelope,
  parsePiWebBridgeEnvelopeStructured,
} from './bridge.ts';
import { matchCapabilities, parseRuntimeCapabilities, runtimeCapabilities } from './capabilities.ts';
import { diagnosticMessage } from './diagnostic.ts';

const tool = { name: 'read', description: '', active: true };
const envelope = { schemaVersion: 1, revision: 1, model: null, thinkingLevel: 'off', tools: [tool] };

test('an accepted envelope is rebuilt from its permitted members only', () => {
  const model = { provider: 'p', id: 'm', window: 9 };
  const parameters = { type: 'object' };
  const { ok, value } = parsePiWebBridgeEnvelopeStructured({
    ...envelope,
    model,
    tools: [{ ...tool, parameters, promptGuidelines: 5, other: 1 }],
    other: 1,
  });
  expect(ok).toBe(true);
  expect(value).toEqual({
    ...envelope,
    model,
    tools: [{ ...tool, parameters }],
    capabilities: runtimeCapabilities('0.80.10'),
  });
  expect(parsePiWebBridgeEnvelopeStructured({ ...envelope, model: 'p/m' }).value?.model).toBeNull();
});

const badModel =
  '[unsupported_value] error at envelope.model: model.provider and model.id must be strings when model is provided.';

test.each<[object | null, string[]]>([
  [null, ['[invalid_type] error at envelope: Envelope must be an object.']],
  [
    { schemaVersion: '1' },
    ['[unknown_schema_version] error at envelope.schemaVersion: Unsupported schemaVersion "1"; expected 1.'],
  ],
  [{ revision: 0 }, ['[out_of_range] error at envelope.revision: revision must be a positive integer.']],
  [{ model: { provider: 'p' } }, [badModel]],
  [
    { model: { provider: 'p' }, tools: [tool, { description: '' }] },
    [badModel, '[missing_required_field] error at envelope.tools[1].name: Tool name is required.'],
  ],
  [{ capabilities: null }, ['[invalid_type] error at capabilities: Runtime capabilities must be an object.']],
])('the envelope change %j is refused', (change, expected) => {
  const { ok, diagnostics } = parsePiWebBridgeEnvelopeStructured(change && { ...envelope, ...change });
  expect(ok).toBe(false);
  expect(diagnostics.map(diagnosticMessage)).toEqual(expected);
});

test('the first valid envelope with the highest revision in a history applies', () => {
  const entry = (data: unknown) => ({ type: 'custom', customType: 'pi-web-bridge', data });
  const latest = (...data: unknown[]) => latestPiWebBridgeEnvelopeStructured(data.map(entry));
  const at = (revision: number, thinkingLevel = 'off') => ({ ...envelope, revision, thinkingLevel });
  expect(latest(at(1), at(3, 'first'), at(0), at(3, 'second'), at(2)).value).toMatchObject(at(3, 'first'));
  expect(latest(at(0)).diagnostics).toHaveLength(1);
  expect(latest('text').diagnostics[0]?.message).toBe('No valid pi-web-bridge envelope was found.');
  expect(latestPiWebBridgeEnvelopeStructured([{ type: 'message' }]).diagnostics[0]?.message).toBe(
    'No pi-web-bridge envelope present in supplied entries.',
  );
});

test('a revision is accepted only above the current one', () => {
  const next = { ...envelope, revision: 5 } as unknown as PiWebBridgeEnvelope;
  expect(acceptBridgeRevision(undefined, next)).toEqual({ accepted: true });
  expect(acceptBridgeRevision(4, next)).toEqual({ accepted: true });
  expect(acceptBridgeRevision(next, next)).toMatchObject({
    accepted: false,
    diagnostic: { severity: 'warning', expected: 6, received: 5 },
  });
});

test('capabilities report every wrong member, and every shortfall against this build', () => {
  const { diagnostics } = parseRuntimeCapabilities({ bridgeVersion: 2, extensionUiKinds: ['toast'] });
  expect(diagnostics.map(({ path }) => path.replace('capabilities.', ''))).toEqual([
    'piVersion',
    'bridgeVersion',
    'geoSceneVersion',
    'extensionUiKinds',
    'eventReplay',
  ]);
  expect(diagnostics[1]).toMatchObject({ message: 'Unsupported bridgeVersion 2.', expected: 1, received: 2 });
  const match = matchCapabilities({
    ...runtimeCapabilities('0.80.9'),
    extensionUiKinds: ['input', 'select', 'confirm'],
  });
  expect(match.ok ? [] : match.mismatches.map(({ message }) => message)).toEqual([
    'Pi runtime is older than minimum 0.80.10.',
    'Missing extension UI kinds: editor, notify.',
  ]);
  expect(matchCapabilities(runtimeCapabilities('0.81.0')).ok).toBe(true);
});
