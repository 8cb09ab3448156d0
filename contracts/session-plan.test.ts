/*
 * Checks the two parsers that turn unknown input into a session profile or a resolved session
 * plan. One valid profile, and one valid plan that contains it, are the base of the cases; a case
 * spreads its changes over a copy and leaves the base as it is. Accepted cases compare the rebuilt
 * value, refused ones the complete list of findings as text.
 */
import { expect, test } from 'vitest';
import { diagnosticMessage } from './diagnostic.ts';
import { parseResolvedSessionPlanStructured } from './session-plan.ts';
import { defaultSessionProfile, parseSessionProfileStructured } from './session-profile.ts';

/**
 * Has the length of a SHA-256 digest in hexadecimal. The same length in capitals is refused below,
 * so the lower case matters.
 */
const digest = 'a'.repeat(64);
const profile = defaultSessionProfile([{ id: 'roads', version: '1' }]);
/**
 * A bare date may stand beside a local time without an offset, and the zone name may have three
 * parts.
 */
const timeRange = { start: '2026-08-01', end: '2026-08-01T08:00', timezone: 'America/Argentina/La_Rioja' };

const executable = { path: '/m/ffmpeg', sha256: digest };
const runtime = { id: 'f', kind: 'ffmpeg', platform: 'darwin', arch: 'arm64', version: '7' };
const module = {
  id: 'roads',
  version: '1',
  packageRoot: '/m',
  type: 'domain',
  origin: 'builtin',
  entrypoints: [{ kind: 'skill', path: '/m/skill.md' }],
  nativeRuntimes: [{ ...runtime, ffmpeg: executable, ffprobe: executable }],
  canvasViews: [{ adapterId: 'map', kind: 'geo', protocolVersion: '1.0' }],
};
const asset = {
  id: 'a',
  moduleId: 'roads',
  moduleVersion: '1',
  path: '/m/data',
  kind: 'data',
  integrityStatus: 'verified',
  integrityFile: '/m/data/sums',
  integrityFileSha256: digest,
};
const plan = {
  schemaVersion: 3,
  platform: { name: 'Orbanquel Agent', version: '3.24.0' },
  profile,
  domain: { id: 'roads', version: '1' },
  modules: [module],
  assets: [asset],
  runtime: { piVersion: '0.80.10' },
  workspace: '/w',
  createdAt: 'now',
};

const parsers = { profile: parseSessionProfileStructured, plan: parseResolvedSessionPlanStructured };

// The second item of a row is both the valid input and the expected result; the third is laid over
// it for the input only. So unknown members, a numeric city, a project of 301 characters and a
// numeric pythonVersion must vanish without a diagnostic, and the other accepted platform name
// must come back as "Orbanquel Agent".
test.each<[keyof typeof parsers, object, object]>([
  ['profile', profile, {}],
  ['profile', { ...profile, task: { ...profile.task, timeRange, spatialScope: { label: 'x' } } }, {}],
  ['profile', profile, { task: { ...profile.task, city: 5, project: 'p'.repeat(301), other: 1 } }],
  ['plan', plan, {}],
  ['plan', plan, { platform: { name: 'Orbanquel Traffic Agent', version: '3.24.0' }, other: 1 }],
  ['plan', plan, { runtime: { piVersion: '0.80.10', pythonVersion: 3 } }],
  ['plan', plan, { assets: [{ ...asset, other: 1 }] }],
])('a %s is rebuilt from its permitted members (%#)', (kind, expected, change) => {
  expect(parsers[kind]({ ...expected, ...change })).toEqual({ ok: true, value: expected, diagnostics: [] });
});

const findings = {
  task: '[invalid_type] error at profile.task: task must be an object.',
  kind: '[unsupported_value] error at profile.task.kind: Unsupported task kind.',
  outputs:
    '[invalid_type] error at profile.task.expectedOutputs: expectedOutputs must contain unique supported outputs.',
  range: '[invalid_type] error at profile.task.timeRange: timeRange requires ordered ISO dates and an IANA timezone.',
  module: (index: number) => `[invalid_type] error at plan.modules[${index}]: Invalid or duplicate resolved Module.`,
};
const withTask = (change: object) => ({ task: { ...profile.task, ...change } });

// One bad member doesn't end the parsing: a missing task yields three findings, and those of the
// nested profile stand between the plan's own. In the long module list, index 1 gets no finding
// although index 0 has the same id, because a broken entry doesn't claim its id; index 2 then
// repeats the valid one. Index 3 lists a canvas view twice, and index 4 has a digest in capitals.
// Another version of a selected module also counts as a duplicate.
test.each<[keyof typeof parsers, object, string[]]>([
  ['profile', { task: undefined }, [findings.task, findings.kind, findings.outputs]],
  ['profile', withTask({ expectedOutputs: ['map', 'map'], timeRange: null }), [findings.outputs, findings.range]],
  ['profile', withTask({ timeRange: { ...timeRange, end: '2026-07-31T23:59:59+08:00' } }), [findings.range]],
  ['profile', withTask({ timeRange: { ...timeRange, timezone: 'UTC' } }), [findings.range]],
  [
    'profile',
    {
      schemaVersion: 2,
      modules: { selectionMode: 'all', selected: [...profile.modules.selected, { id: 'roads', version: '2' }] },
    },
    [
      '[unknown_schema_version] error at profile.schemaVersion: Unsupported session profile schemaVersion.',
      '[unsupported_value] error at profile.modules.selectionMode: selectionMode must be explicit or compat-default.',
      '[invalid_type] error at profile.modules.selected[1]: Each selected Module requires a unique id and version.',
    ],
  ],
  [
    'plan',
    { schemaVersion: '3', profile: { ...profile, task: 1 }, platform: { name: 'Other', version: '1' }, runtime: [] },
    [
      '[unknown_schema_version] error at plan.schemaVersion: Unsupported resolved session plan schemaVersion.',
      findings.task,
      findings.kind,
      findings.outputs,
      '[invalid_type] error at plan.platform: Invalid platform identity.',
      '[invalid_type] error at plan: runtime, workspace and createdAt are required.',
    ],
  ],
  [
    'plan',
    {
      modules: [
        { ...module, entrypoints: undefined },
        module,
        module,
        { ...module, id: 'b', canvasViews: [...module.canvasViews, ...module.canvasViews] },
        {
          ...module,
          id: 'c',
          nativeRuntimes: [{ ...runtime, ffmpeg: executable, ffprobe: { ...executable, sha256: 'A'.repeat(64) } }],
        },
      ],
      assets: [{ ...asset, integrityFileSha256: 'A'.repeat(64) }],
    },
    [
      ...[0, 2, 3, 4].map(findings.module),
      '[invalid_type] error at plan.assets[0]: Invalid or duplicate resolved asset.',
    ],
  ],
])('a %s is refused with every finding in order (%#)', (kind, change, expected) => {
  // The change is spread last so that it wins; a member set to undefined there hides the valid one
  // too.
  const { ok, diagnostics } = parsers[kind]({ ...(kind === 'plan' ? plan : profile), ...change });
  expect(ok).toBe(false);
  expect(diagnostics.map(diagnosticMessage)).toEqual(expected);
});
