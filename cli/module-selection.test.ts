import { expect, test } from 'vitest';
import { type CatalogEntry, selectModules } from './module-selection.ts';

function entry(id: string, version: string, members: Partial<CatalogEntry> = {}): CatalogEntry {
  return { id, version, name: id, type: 'module', origin: 'installed', dependencies: [], assets: [], ...members };
}

const off = { enabledForNewSessions: false };
/**
 * Kept in the order that moduleCatalog produces, because the selection takes the last match as the
 * newest: 1.10.0 comes after 1.9.0.
 */
const catalog = [
  entry('flows', '1.9.0'),
  entry('flows', '1.10.0'),
  entry('flows', '2.0.0', off),
  entry('old', '1.0.0', off),
  entry('workbench', '1.0.0', { type: 'domain', origin: 'builtin' }),
];

test.each([
  [['flows'], 'flows@1.10.0'],
  [['flows@1.9.0'], 'flows@1.9.0'],
  [['flows@2.0.0'], 'Module is not enabled for new sessions: flows@2.0.0'],
  [['old'], 'Module is not enabled for new sessions: old'],
  [['flows@3'], 'Module is unavailable: flows@3'],
  [['@flows'], 'Module is unavailable: @flows'],
  [['workbench'], 'A Domain cannot be selected as an optional Module: workbench'],
  [['flows', 'flows@1.9.0'], 'Each Module may be selected only once'],
])('%j gives %s', (requested, expected) => {
  const select = () => selectModules(catalog, requested).map(({ id, version }) => `${id}@${version}`);
  if (expected.includes(' ')) expect(select).toThrow(expect.objectContaining({ message: expected, exitCode: 2 }));
  else expect(select()).toEqual([expected]);
});
