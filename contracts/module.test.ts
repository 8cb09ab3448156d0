/*
 * Runs manifests through the structured parser and compares both the rebuilt value and the
 * diagnostics in their order. Each case spreads its members over one minimal valid manifest, so a
 * result differs only through what the case adds or replaces. The spread is shallow, so a case
 * that sets contributes or presentation supplies that whole member. The last test checks
 * separately which names may become a folder.
 */
import { expect, test } from 'vitest';
import { diagnosticMessage } from './diagnostic.ts';
import { isDirectoryName, parseModuleManifestStructured } from './module.ts';

const text = { name: 'Roads', description: 'All of them' };
const presentation = { defaultLocale: 'en-US', locales: { 'en-US': text } };
const executable = { path: 'bin/x', sha256: 'a'.repeat(64) };
const asset = { id: 'd', kind: 'data', path: 'data' };
const runtime = {
  id: 'f',
  kind: 'ffmpeg',
  platform: 'darwin',
  arch: 'arm64',
  version: '7',
  executables: { ffmpeg: executable, ffprobe: executable },
};
const view = { adapterId: 'map', kind: 'geo', protocolVersion: '1.0' };
const manifest = {
  manifestVersion: 2,
  id: 'org.roads',
  name: 'Roads',
  version: '1.0.0',
  type: 'module',
  platformVersion: '>=3 <4',
  dependencies: [],
};

// Each row holds the expected members first and the input second. Blanks around paths and
// upper-case digests are normalized, while unknown members vanish without a finding. A malformed
// required or integrityFile is dropped too, and its asset survives. An empty artifactTypes stays
// an empty list, but an empty assets list disappears, because lists of records are left out when
// no entry was accepted.
test.each([
  [{}, {}],
  [{ entrypoints: { skills: ['a.md'] } }, { entrypoints: { skills: [' a.md '], other: 1 }, description: 5 }],
  [{ contributes: { artifactTypes: [] } }, { contributes: { artifactTypes: [], assets: [] } }],
  [{ contributes: { assets: [asset] } }, { contributes: { assets: [{ ...asset, required: null, integrityFile: 1 }] } }],
  [
    { contributes: { nativeRuntimes: [runtime], canvasViews: [view] } },
    {
      contributes: {
        canvasViews: [view],
        nativeRuntimes: [
          {
            ...runtime,
            executables: { ffmpeg: executable, ffprobe: { ...executable, sha256: 'A'.repeat(64) } },
          },
        ],
      },
    },
  ],
  [
    { entrypoints: { skills: ['a.md'] }, presentation: { ...presentation, skills: { 'a.md': presentation } } },
    { entrypoints: { skills: ['a.md'] }, presentation: { ...presentation, skills: { 'a.md': presentation }, x: 1 } },
  ],
])('a manifest is rebuilt from its permitted members (%#)', (expected, input) => {
  const value = { ...manifest, ...expected };
  expect(parseModuleManifestStructured({ ...manifest, ...input })).toEqual({ ok: true, value, diagnostics: [] });
});

const texts = 'Expected an array of non-empty strings.';
const localized = 'Expected localized names, descriptions and optional feature lists for zh-CN/en-US.';

// The findings are compared in order, so these rows also fix the order of reading: name comes
// before id because all four texts are read before the id's pattern is checked, and Canvas views
// come before assets. The text "core" gives two findings for dependencies, one for its type and
// one because no list resulted.
test.each([
  [
    { manifestVersion: '2' },
    ['[unknown_schema_version] error at $.manifestVersion: schemaVersion="2" is not supported (expected 2).'],
  ],
  [
    { id: '-roads', name: '', type: 'Module', dependencies: 'core' },
    [
      '[missing_text_field] error at $.name: name is required.',
      '[unsupported_value] error at $.id: id may contain only letters, numbers, dots, underscores and hyphens.',
      '[unsupported_value] error at $.type: Expected one of: module, capability, domain.',
      `[invalid_type] error at $.dependencies: ${texts}`,
      '[missing_required_field] error at $.dependencies: dependencies is required.',
    ],
  ],
  // After trimming, this skill's path would be the package itself.
  [{ entrypoints: { skills: [' '] } }, [`[invalid_type] error at $.entrypoints.skills: ${texts}`]],
  [
    { contributes: { canvasViews: [view, { ...view, more: 1 }, view], assets: [{ ...asset, kind: 'x' }] } },
    [
      '[invalid_type] error at $.contributes.canvasViews[1]: Canvas view requires adapterId, kind and protocolVersion.',
      '[duplicate_id] error at $.contributes.canvasViews[2].adapterId: Duplicate Canvas adapterId: map',
      '[invalid_type] error at $.contributes.assets[0]: Asset requires id, kind and path.',
    ],
  ],
  [{ presentation: null }, [`[invalid_type] error at $.presentation: ${localized}`]],
  [
    {
      presentation: {
        defaultLocale: 'en-US',
        locales: { 'en-US': { ...text, features: Array(13).fill('f') }, 'fr-FR': text },
        skills: { 'a.md': presentation },
      },
    },
    [
      `[invalid_type] error at $.presentation.locales.en-US: ${localized}`,
      `[invalid_type] error at $.presentation.locales.fr-FR: ${localized}`,
      '[unsupported_value] error at $.presentation.skills.a.md: Presentation entry must refer to a declared Skill or asset.',
    ],
  ],
])('a faulty manifest is refused with all its faults (%#)', (change, expected) => {
  const result = parseModuleManifestStructured({ ...manifest, ...change });
  expect(result).toMatchObject({ ok: false, value: undefined });
  expect(result.diagnostics.map(diagnosticMessage)).toEqual(expected);
});

// The name "1.0 " fails only by its last character and ".imports" only by its first. The empty
// text fails because the pattern needs at least one character.
test('only the name of a single folder may become one', () => {
  const names = ['1.0.0-beta+build', '../other/1.0.0', 'a/b', 'a\\b', '..', '.', '.imports', 'C:', '1.0 ', ''];
  expect(names.filter(isDirectoryName)).toEqual(['1.0.0-beta+build']);
});
