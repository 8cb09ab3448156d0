/*
 * Gathers the module versions that the host offers and picks from them the ones for a
 * conversation. moduleCatalog merges the host's two lists into one sorted catalog, which
 * moduleList prints and resolveModules hands to selectModules. There each request becomes one
 * exact id and version, or a usage error. The newest version is found by its position in the
 * catalog, so the sort order is part of the contract between these functions.
 */
import type {
  PlatformOverview,
  SessionOptionAsset,
  SessionOptionModule,
  SessionOptions,
} from '../contracts/platform-overview.ts';
import type { SelectedModule } from '../contracts/session-profile.ts';
import { type CliHost, jsonRequest, rpc } from './agent-host.ts';
import { usageError } from './cli-error.ts';
import type { CliOptions } from './cli-options.ts';

/** The modules of a conversation when the command line names none. */
export const DEFAULT_MODULES: readonly string[] = [];

/** One version of a module. The host lists each version in one or both of its two lists. */
export type CatalogEntry = Pick<SessionOptionModule, 'id' | 'name' | 'version' | 'type' | 'origin' | 'dependencies'> & {
  enabled?: boolean;
  enabledForNewSessions?: boolean;
  assets: Pick<SessionOptionAsset, 'id' | 'kind'>[];
};

/** Returns every module version that the host offers, sorted by id and version. */
export async function moduleCatalog(host: CliHost): Promise<CatalogEntry[]> {
  const [overview, options] = await Promise.all([
    rpc<PlatformOverview>(host, { type: 'get_platform_overview' }),
    jsonRequest<SessionOptions>(host, '/api/platform/session-options'),
  ]);
  const entries = new Map<string, CatalogEntry>();
  for (const module of [...overview.modules, ...options.modules]) {
    const label = selectionLabel(module);
    // Fields from the second list win, and those that only the first one has are kept. A version
    // in both lists can thus carry both enabled flags.
    entries.set(label, { ...entries.get(label), ...module });
  }
  // Naming the fields keeps others that the host may send out of the JSON output. The numeric
  // comparison puts 1.9.0 before 1.10.0, which plain text order would reverse.
  return [...entries.values()]
    .map(({ id, name, version, type, origin, enabled, enabledForNewSessions, dependencies, assets }) => {
      return { id, name, version, type, origin, enabled, enabledForNewSessions, dependencies, assets };
    })
    .sort((a, b) => a.id.localeCompare(b.id) || a.version.localeCompare(b.version, undefined, { numeric: true }));
}

export function moduleList(catalog: readonly CatalogEntry[], isJson: boolean): string {
  if (isJson) return JSON.stringify({ modules: catalog });
  const line = (entry: CatalogEntry) =>
    [selectionLabel(entry), entry.type, entry.origin, isAvailable(entry) ? 'available' : 'disabled'].join('\t');
  return catalog.map(line).join('\n');
}

export async function resolveModules(host: CliHost, options: CliOptions): Promise<SelectedModule[]> {
  const requested = options.modules.length > 0 ? options.modules : DEFAULT_MODULES;
  // Returns before the catalog is fetched, so a conversation without modules costs no requests.
  if (options.noModules || requested.length === 0) return [];
  const catalog = await moduleCatalog(host);
  return selectModules(catalog, requested);
}

export function selectModules(catalog: readonly CatalogEntry[], requested: readonly string[]): SelectedModule[] {
  const selected = requested.map((wanted) => selectModule(catalog, wanted));
  if (new Set(selected.map(({ id }) => id)).size < selected.length) {
    throw usageError('Each Module may be selected only once');
  }
  return selected;
}

export function selectionLabel({ id, version }: SelectedModule): string {
  return `${id}@${version}`;
}

/** Without a version, this is the newest one that new conversations may use. */
function selectModule(catalog: readonly CatalogEntry[], wanted: string): SelectedModule {
  const [, id = wanted, version] = /^(.+)@(.*)$/s.exec(wanted) ?? [];
  const candidates = catalog.filter((entry) => entry.id === id && (version === undefined || entry.version === version));
  // Falls back to a disabled version so that the checks below can say why it is refused, instead
  // of calling it unavailable.
  const found = candidates.findLast(isAvailable) ?? candidates.at(-1);
  if (!found) throw usageError(`Module is unavailable: ${wanted}`);
  if (found.origin === 'installed' && found.enabledForNewSessions === false) {
    throw usageError(`Module is not enabled for new sessions: ${wanted}`);
  }
  if (found.type === 'domain') throw usageError(`A Domain cannot be selected as an optional Module: ${wanted}`);
  return { id: found.id, version: found.version };
}

function isAvailable({ enabled, enabledForNewSessions }: CatalogEntry): boolean {
  // A flag that is missing counts as enabled, since a version may come from a list that doesn't
  // report it.
  return enabled !== false && enabledForNewSessions !== false;
}
