/*
 * Checks how model entries become groups that can be filtered, and how a module's status is
 * chosen. The tests call the functions directly, without rendering, on partial objects cast to the
 * full types.
 */
import { expect, test } from 'vitest';
import type { ProviderSummary } from '../../contracts/model.ts';
import type { ModuleAssetStatus, OverviewModule } from '../../contracts/platform-overview.ts';
import { i18n } from '../i18n/i18n.ts';
import { matchingGroups, normalizeModelEntry, providerGroups } from './model-groups.ts';
import { moduleStatus } from './module-row.tsx';

test('models are found by provider and ability, and a provider with a key is listed even without models', () => {
  // Covers objects and plain strings. The first slash ends the provider, so `b/folder/three` is
  // the model `folder/three` of `b`. With nothing before the slash, `/four` stays whole and falls
  // under the unknown provider.
  const rows = [
    { provider: 'b', id: 'one', name: 'Opal', contextWindow: 1_499, images: true },
    { provider: 'a', id: 'two', name: 'Flint', thinking: 'true' },
    'b/folder/three',
    '/four',
  ].map((entry) => normalizeModelEntry(entry, i18n.t));
  // `b` gets its display name from here. `unused` has neither models nor a stored credential, so
  // it must not appear.
  const summaries = [
    { id: 'b', name: 'Alpha' },
    { id: 'emptied', name: 'Gone', custom: true, credentialStored: true },
    { id: 'unused', name: 'Unused' },
  ] as ProviderSummary[];
  const groups = providerGroups(rows, summaries, 'en-US');
  const found = (...filter: [string, 'all' | 'reasoning' | 'images']) =>
    matchingGroups(groups, ...filter).map(({ name, models }) => [name, ...models.map(({ modelId }) => modelId)]);

  expect(found('', 'all')).toEqual([
    ['a', 'two'],
    ['Alpha', 'one', 'folder/three'],
    ['Gone'],
    [i18n.t('settings.model.unknownProvider'), '/four'],
  ]);
  // Spaces and case don't matter, and a match on the provider's name keeps all its models.
  expect(found(' ALPHA ', 'all')).toEqual([['Alpha', 'one', 'folder/three']]);
  // An ability filter also removes groups without a matching model, such as `Gone`.
  expect(found('', 'images')).toEqual([['Alpha', 'one']]);
  expect(found('fl', 'reasoning')).toEqual([['a', 'two']]);
  // Text and ability must both match: Opal exists but doesn't reason.
  expect(found('opal', 'reasoning')).toEqual([]);
});

test('a module needs attention only when no other module provides what it lacks', () => {
  const there = { kind: 'data', configured: true, active: false } as ModuleAssetStatus;
  const missing = { kind: 'data', configured: false, active: false } as ModuleAssetStatus;
  const unneeded = { ...missing, kind: 'knowledge' } as ModuleAssetStatus;
  // Only `knowledge` is active in the plan, so nothing makes up for an unconfigured data asset.
  const statusOf = (assets: ModuleAssetStatus[], enabled = true) =>
    moduleStatus({ enabled, assets } as OverviewModule, new Set(['knowledge' as const]));
  // Each of the first three cases also meets a condition for a later status, which pins down the
  // order of the checks.
  expect([
    statusOf([{ ...there, active: true }], false),
    statusOf([{ ...there, active: true }, missing]),
    statusOf([there, missing, unneeded]),
    statusOf([there, unneeded]),
    statusOf([there]),
  ]).toEqual(['disabled', 'active', 'missing', 'substituted', 'enabled']);
});
