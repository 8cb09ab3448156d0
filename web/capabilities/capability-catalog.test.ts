/*
 * Checks the catalog through short text lines of category, name and status, one for each entry.
 * Small factories fill in harmless defaults, so that a test states just what matters to it. The
 * first test covers states, names and order, and the second covers the choice of language.
 */
import { expect, test } from 'vitest';
import type { OverviewModule, PlatformOverview } from '../../contracts/platform-overview.ts';
import { i18n } from '../i18n/i18n.ts';
import { buildCapabilityCatalog } from './capability-catalog.ts';

/**
 * The defaults describe an enabled module that offers nothing, which by itself yields no entry.
 * The cast is needed because fields such as the version are left out.
 */
const module = (id: string, change: Partial<OverviewModule>) =>
  ({ id, name: id, enabled: true, skills: 0, extensions: 0, skillFiles: [], assets: [], ...change }) as OverviewModule;
const skill = (name: string, description?: string) => ({
  entryPath: `${name}.md`,
  name,
  ...(description && { description }),
});
const asset = (id: string, change = {}) => ({ id, kind: 'data' as const, configured: true, active: false, ...change });

/**
 * The interface language stays English, while the `language` argument picks the language of the
 * module texts. Status labels are not part of the lines, so a test doesn't depend on their
 * wording.
 */
function catalogOf(modules: OverviewModule[], errors: PlatformOverview['errors'] = [], language = 'en-US') {
  i18n.changeLanguage('en-US');
  const entries = buildCapabilityCatalog({ modules, errors } as PlatformOverview, i18n.t, language);
  return entries.map(({ category, name, status }) => `${category} ${name}: ${status}`);
}

test('each module and each of its assets is an entry with its own state', () => {
  // Each module stands for one case. "both" has a skill and an extension but counts as a skill,
  // "nameless" has a skill file without a heading, and "off" has an unconfigured asset that must
  // still read as disabled.
  const modules = [
    module('tools', { extensions: 1 }),
    module('both', { extensions: 1, skills: 1, skillFiles: [skill('Maps')] }),
    module('nameless', { skills: 1, skillFiles: [skill('SKILL.md')] }),
    module('data', {
      assets: [
        asset('data:road_network--2026.JSON'),
        asset('data:gone', { configured: false }),
        asset('knowledge:', { kind: 'knowledge', error: 'EACCES' }),
      ],
    }),
    module('off', { enabled: false, extensions: 1, assets: [asset('data:x', { configured: false })] }),
    module('damaged', { extensions: 1 }),
    module('empty', {}),
  ];
  // The order is part of the check: categories come in their fixed order, and entries of one
  // category stay in module order. The asset "knowledge:" has no name of its own and takes that of
  // its module, "data". The module "empty" is absent.
  expect(catalogOf(modules, [{ moduleId: 'damaged', message: 'Invalid manifest' }])).toEqual([
    'skill Maps: ready',
    'skill nameless: ready',
    'data road network 2026: ready',
    'data gone: attention',
    'data x: disabled',
    'knowledge data: attention',
    'tool tools: ready',
    'tool off: disabled',
    'tool damaged: attention',
  ]);
});

test('a module is described in the language of the page if it has it, or else in its own', () => {
  // Both modules have Chinese as their default, but only the second one also has English.
  const presentation = { defaultLocale: 'zh-CN', locales: { 'zh-CN': { name: '地图', description: '' } } } as const;
  const both = { ...presentation, locales: { ...presentation.locales, 'en-US': { name: 'Maps', description: '' } } };
  const names = (language: string) =>
    catalogOf(
      [module('a', { extensions: 1, presentation }), module('b', { extensions: 1, presentation: both })],
      [],
      language,
    );
  // British English finds the American texts of the second module, while the first falls back to
  // its default. For French, neither module has a match, so both use Chinese.
  expect(names('en-GB')).toEqual(['tool 地图: ready', 'tool Maps: ready']);
  expect(names('zh-TW')).toEqual(['tool 地图: ready', 'tool 地图: ready']);
  expect(names('fr-FR')).toEqual(['tool 地图: ready', 'tool 地图: ready']);
});
