/*
 * Checks that the tracker keeps apart two things: the newest manifest it accepted, and whether
 * that manifest's own entry still vouches for it. The steps of the first test share one tracker,
 * so their order matters.
 */
import { expect, it } from 'vitest';
import { SessionCapabilityTracker } from './session-capability-tracker.ts';

const manifest = (revision: number, others: object = {}) => ({
  schemaVersion: 1,
  revision,
  model: null,
  thinkingLevel: 'off',
  tools: [],
  ...others,
});
const entry = (id: string, data: object) => ({ type: 'custom', customType: 'pi-web-bridge', id, data });

it("treats an agent's tools as live only while its own report is in the history", () => {
  const tracker = new SessionCapabilityTracker('0.80.10');
  const seen = () => [tracker.observation().envelope?.revision, tracker.observation().live];
  const history = [entry('a', manifest(1))];
  expect(tracker.applyLatest(history).kind).toBe('accepted');
  expect(seen()).toEqual([1, false]);

  expect(tracker.applyPayload(manifest(2), 'b').kind).toBe('accepted');
  // Rejected because revision 2 is already held, yet still live: entry b is in the history.
  expect(tracker.applyLatest([...history, entry('b', manifest(2))]).kind).toBe('rejected');
  expect(seen()).toEqual([2, true]);

  // An unreadable manifest never replaces a valid one.
  expect(tracker.applyPayload(manifest(3, { tools: 7 }), 'c').kind).toBe('invalid');
  expect([...seen(), tracker.snapshot().ok]).toEqual([2, false, false]);

  expect(tracker.applyPayload(manifest(4), 'd').kind).toBe('accepted');
  // Entry d is absent here, so liveness ends, while the older revision 1 can't displace 4.
  tracker.applyLatest(history);
  expect(seen()).toEqual([4, false]);
  expect(tracker.applyLatest([]).kind).toBe('missing');
  // An empty history also forgets the revision; otherwise 1 would be refused after 4.
  expect(tracker.applyPayload(manifest(1), 'e').kind).toBe('accepted');
});

it('reports what a runtime lacks, judged by the version for which the host asked it', () => {
  const capabilities = { piVersion: '0.1.0', bridgeVersion: 1, geoSceneVersion: '1.0', extensionUiKinds: ['select'] };
  const tracker = new SessionCapabilityTracker('0.80.10');
  tracker.applyPayload(manifest(1, { capabilities: { ...capabilities, eventReplay: true } }));
  // Array lengths must match too, so an additional mismatch for piVersion 0.1.0 would fail here.
  expect(tracker.snapshot()).toMatchObject({ ok: false, mismatches: [{ field: 'extensionUiKinds' }] });
});
