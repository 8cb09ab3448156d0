import type { SessionOptionModule } from '../../contracts/platform-overview.ts';
import { defaultSessionProfile, type SessionProfileV1, type TaskTimeRange } from '../../contracts/session-profile.ts';
import type { WorkspaceDefaults } from '../../contracts/workspace.ts';
import type { Translate } from '../i18n/i18n.ts';
import { localizedModulePresentation, presentationOf } from '../shared/module-presentation.ts';

/** What a conversation can be created with, and the profile that results from the user's choices. */

export const DEFAULT_DOMAIN_ID = 'com.orbanquel.workbench';
export const DEFAULT_TIME_ZONE = 'Asia/Shanghai';

/** The task as the user entered it. */
export interface TaskScope {
  readonly city: string;
  readonly project: string;
  readonly spatialScope: string;
  readonly start: string;
  readonly end: string;
}

export const EMPTY_SCOPE: TaskScope = { city: '', project: '', spatialScope: '', start: '', end: '' };

/** Versions by module id, in the order in which the modules were chosen. */
export type ModuleChoice = ReadonlyMap<string, string>;

/** All versions of a module that are available to new conversations. */
export interface ModuleGroup {
  readonly id: string;
  readonly versions: readonly SessionOptionModule[];
  readonly defaultVersion: string;
}

export function moduleGroups(modules: readonly SessionOptionModule[]): ModuleGroup[] {
  const groups = new Map<string, SessionOptionModule[]>();
  for (const module of modules) {
    if (!module.enabledForNewSessions) continue;
    const versions = groups.get(module.id);
    if (versions) versions.push(module);
    else groups.set(module.id, [module]);
  }
  return [...groups].map(([id, versions]) => {
    const preferred = versions.find(({ selectedByDefault }) => selectedByDefault) ?? versions.at(-1);
    return { id, versions, defaultVersion: preferred?.version ?? '' };
  });
}

export function chosenByDefault(
  profile: SessionProfileV1 | null | undefined,
  modules: readonly SessionOptionModule[],
): ModuleChoice {
  const selected = profile?.modules.selected ?? modules.filter(({ selectedByDefault }) => selectedByDefault);
  // A built-in module has only the version that comes with the application, which may be newer than the workspace's
  // defaults.
  const builtins = new Map(modules.flatMap(({ id, version, origin }) => (origin === 'builtin' ? [[id, version]] : [])));
  return new Map(selected.map(({ id, version }) => [id, builtins.get(id) ?? version]));
}

export function scopeOf(profile: SessionProfileV1 | null | undefined): TaskScope {
  const { city = '', project = '', spatialScope, timeRange } = profile?.task ?? {};
  const { start = '', end = '' } = timeRange ?? {};
  return { city, project, spatialScope: spatialScope?.label ?? '', start, end };
}

/**
 * Returns the workspace's default task with the user's changes. Whatever they left alone stays exactly as it was,
 * including the time zone.
 */
export function profileFor(
  defaults: WorkspaceDefaults['profile'] | undefined,
  scope: TaskScope,
  choice: ModuleChoice,
): SessionProfileV1 {
  const former = scopeOf(defaults);
  const { task, modules } = defaultSessionProfile([...choice].map(([id, version]) => ({ id, version })));
  const { spatialScope, timeRange, city: _city, project: _project, ...kept } = defaults?.task ?? task;

  const label = scope.spatialScope.trim();
  const entered = {
    city: scope.city.trim(),
    project: scope.project.trim(),
    spatialScope: scope.spatialScope === former.spatialScope ? spatialScope : label && { label },
    timeRange: scope.start === former.start && scope.end === former.end ? timeRange : enteredRange(scope, timeRange),
  };
  const filled = Object.fromEntries(Object.entries(entered).filter(([, value]) => value));
  return { schemaVersion: 1, task: { ...kept, ...filled }, modules };
}

function enteredRange({ start, end }: TaskScope, former: TaskTimeRange | undefined): TaskTimeRange | undefined {
  return start && end ? { start, end, timezone: former?.timezone ?? DEFAULT_TIME_ZONE } : undefined;
}

/** Explains why the chosen modules can't be used, with one text for each missing or damaged asset. */
export function assetProblems(
  choice: ModuleChoice,
  modules: readonly SessionOptionModule[],
  t: Translate,
  language: string,
): string[] {
  return modules
    .filter(({ id, version }) => choice.get(id) === version)
    .flatMap((module) =>
      module.assets.flatMap(({ id, configured, integrity }) => {
        if (configured && integrity !== 'missing') return [];
        const hasName = presentationOf(module)?.assets?.[id] !== undefined;
        const asset = hasName ? localizedModulePresentation(module, language, { assetId: id }).name : id;
        const problem = t(configured ? 'sessions.integrityMissing' : 'sessions.assetMissing');
        return [`${localizedModulePresentation(module, language).name}: ${asset} ${problem}`];
      }),
    );
}

/** Returns the chosen modules whose version isn't available to new conversations. */
export function unavailableChoices(choice: ModuleChoice, modules: readonly SessionOptionModule[]) {
  return [...choice]
    .map(([id, version]) => ({ id, version }))
    .filter(
      (chosen) =>
        !modules.some(
          ({ id, version, enabledForNewSessions }) =>
            enabledForNewSessions && id === chosen.id && version === chosen.version,
        ),
    );
}
