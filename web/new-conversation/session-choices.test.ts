/*
 * Checks how profiles and user input become the choices for a new conversation. A default profile
 * is read into a scope, altered as the user might do it and turned back into a task, which the
 * profile parser must accept. The other tests run small module lists through the grouping, the
 * detection of unusable choices, the asset texts and the default versions.
 */
import { expect, test } from 'vitest';
import type { SessionOptionModule } from '../../contracts/platform-overview.ts';
import { parseSessionProfileStructured, type SessionProfileV1 } from '../../contracts/session-profile.ts';
import { i18n } from '../i18n/i18n.ts';
import {
  assetProblems,
  chosenByDefault,
  EMPTY_SCOPE,
  moduleGroups,
  profileFor,
  scopeOf,
  unavailableChoices,
} from './session-choices.ts';

/**
 * The time zone differs from DEFAULT_TIME_ZONE, so a result that lost the workspace's own zone
 * can't match by chance.
 */
const defaults: SessionProfileV1 = {
  schemaVersion: 1,
  task: {
    kind: 'report',
    city: '杭州',
    spatialScope: { label: '城北' },
    timeRange: { start: '2026-08-15T07:00', end: '2026-08-15T09:00', timezone: 'Europe/Berlin' },
    expectedOutputs: ['map', 'report'],
  },
  modules: { selectionMode: 'explicit', selected: [] },
};
const scope = scopeOf(defaults);

// A city of ' ' is trimmed to nothing and left out of the task, which toEqual treats like the
// expected undefined. A start without an end gives no time range.
test.each([
  ['left unchanged', defaults, scope, defaults.task],
  ['emptied', defaults, EMPTY_SCOPE, { kind: 'report', expectedOutputs: ['map', 'report'] }],
  [
    'partly changed',
    defaults,
    { ...scope, city: ' ', spatialScope: ' 城南 ', end: '2026-08-15T10:00' },
    {
      ...defaults.task,
      city: undefined,
      spatialScope: { label: '城南' },
      timeRange: { ...defaults.task.timeRange, end: '2026-08-15T10:00' },
    },
  ],
  [
    'given a start without an end',
    null,
    { ...EMPTY_SCOPE, project: '一期', start: '2026-08-15T07:00' },
    { kind: 'data-query', project: '一期', expectedOutputs: ['answer'] },
  ],
])('a scope that was %s gives a task that the host accepts', (_, former, entered, task) => {
  const profile = profileFor(former, entered, new Map([['a', '1.0.0']]));
  expect(profile.task).toEqual(task);
  expect(profile.modules).toEqual({ selectionMode: 'explicit', selected: [{ id: 'a', version: '1.0.0' }] });
  // The JSON round trip drops keys whose value is undefined, so the parser's result needn't
  // contain them.
  expect(parseSessionProfileStructured(profile)).toMatchObject({
    ok: true,
    value: JSON.parse(JSON.stringify(profile)),
  });
});

const option = (id: string, version: string, change: Partial<SessionOptionModule> = {}) =>
  ({
    id,
    name: id,
    version,
    enabledForNewSessions: true,
    selectedByDefault: false,
    assets: [],
    ...change,
  }) as SessionOptionModule;

test('the choices of a new conversation, and what makes them invalid', () => {
  // No version of "roads" is selected by default, so the last one listed, 2.0.0, becomes the
  // group's default. "old" is disabled and gets no group.
  const modules = [
    option('roads', '1.0.0', {
      assets: [
        { id: 'data:roads', kind: 'data', configured: false, integrity: 'missing' },
        { id: 'data:signals', kind: 'data', configured: true, integrity: 'missing' },
        { id: 'data:fine', kind: 'data', configured: true, integrity: 'unverified' },
      ],
    }),
    option('maps', '1.0.0'),
    option('roads', '2.0.0'),
    option('old', '1.0.0', { enabledForNewSessions: false }),
  ];
  expect(moduleGroups(modules).map(({ id, defaultVersion }) => `${id}@${defaultVersion}`)).toEqual([
    'roads@2.0.0',
    'maps@1.0.0',
  ]);
  // Only "roads" can be used: "old" is disabled, and "maps" exists only as 1.0.0.
  const choice = new Map([
    ['roads', '1.0.0'],
    ['old', '1.0.0'],
    ['maps', '0.9.0'],
  ]);
  expect(unavailableChoices(choice, modules).map(({ id }) => id)).toEqual(['old', 'maps']);
  // The problem texts follow the language of i18n, the module names the argument below, so both
  // must agree.
  i18n.changeLanguage('en-US');
  // An asset that is both unconfigured and missing is reported once, as not configured.
  // "unverified" is no problem.
  expect(assetProblems(choice, modules, i18n.t, 'en-US')).toEqual([
    'roads: data:roads asset not configured',
    'roads: data:signals integrity file missing or invalid',
  ]);
});

test('a workspace’s defaults from before an update use the current built-in modules', () => {
  const selected = [
    { id: 'rail', version: '1.0.0' },
    { id: 'own', version: '1.0.0' },
  ];
  const former = { ...defaults, modules: { ...defaults.modules, selected } };
  const modules = [option('rail', '2.0.0', { origin: 'builtin' }), option('own', '2.0.0', { origin: 'installed' })];
  // "rail" is built in and moves to 2.0.0, while "own" keeps the version that the defaults name.
  expect([...chosenByDefault(former, modules)]).toEqual([
    ['rail', '2.0.0'],
    ['own', '1.0.0'],
  ]);
});
