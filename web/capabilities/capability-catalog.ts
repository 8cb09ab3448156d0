/*
 * Turns the platform overview into sorted entries that the sidebar panel and the capability center
 * can show without looking at modules again. A module gives one entry for its skills or tools, if
 * it has some, and one for each asset. All entries of a module carry the same module facts, while
 * name, description and status are worked out for each. Disabled beats every other status, then
 * problems, then ready.
 */
import type {
  ModuleAssetStatus,
  OverviewModule,
  PlatformOverview,
  SkillFilePreview,
} from '../../contracts/platform-overview.ts';
import type { Translate } from '../i18n/i18n.ts';
import type { IconName } from '../shared/icon.tsx';
import {
  assetDisplayName,
  capabilitySearchText,
  localizedModulePresentation,
  presentationOf,
} from '../shared/module-presentation.ts';

/** The agent's capabilities as a flat list, with an entry for each module and for each of its assets. */

export const CAPABILITY_CATEGORIES = ['skill', 'data', 'knowledge', 'tool', 'template'] as const;
/**
 * Derived from the array, whose order also decides how entries are sorted and how the filters are
 * lined up.
 */
export type CapabilityCategory = (typeof CAPABILITY_CATEGORIES)[number];

/**
 * The record type demands an icon for each category, so a new category without one fails type
 * checking.
 */
export const CAPABILITY_CATEGORY_ICONS: Readonly<Record<CapabilityCategory, IconName>> = {
  skill: 'task',
  data: 'table',
  knowledge: 'citation',
  tool: 'tool',
  template: 'report',
};

type CapabilityStatus = 'ready' | 'attention' | 'disabled';

export interface CapabilityEntry {
  /**
   * Starts with the category and the module's id, and for assets ends with the asset's id. The
   * tool entry of module "tools" is "tool:tools", and asset "data:gone" of module "data" is
   * "data:data:data:gone".
   */
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly features: readonly string[];
  /** The module's names in every language. */
  readonly searchText: string;
  readonly category: CapabilityCategory;
  readonly status: CapabilityStatus;
  readonly statusLabel: string;
  readonly moduleId: string;
  readonly moduleName: string;
  readonly moduleVersion: string;
  readonly moduleType: OverviewModule['type'];
  readonly moduleRemovable: boolean;
  readonly moduleOrigin: OverviewModule['origin'];
  /**
   * Holds all assets of the module, even if the entry itself stands for just one of them.
   */
  readonly moduleAssets: readonly NamedAsset[];
  readonly skillFiles: readonly SkillFilePreview[];
  /**
   * Set only on the module's own entry, not on those of its assets.
   */
  readonly toolDiagnostics?: OverviewModule['toolDiagnostics'];
  /**
   * Missing on the module's own entry, which is how the details tell the two kinds apart.
   */
  readonly assetId?: string;
}

export type NamedAsset = ModuleAssetStatus & { readonly name: string };

export function buildCapabilityCatalog(
  overview: PlatformOverview,
  t: Translate,
  language: string,
): readonly CapabilityEntry[] {
  const entries = overview.modules.flatMap((module) => {
    // A module counts as damaged if the overview reports an error under its id or if one of its
    // skill files has an error. This affects the module's own entry; the assets are judged by
    // their own state.
    const isDamaged =
      overview.errors.some(({ moduleId }) => moduleId === module.id) || module.skillFiles.some(({ error }) => error);
    return moduleEntries(module, isDamaged, t, language);
  });
  const place = ({ category }: CapabilityEntry) => CAPABILITY_CATEGORIES.indexOf(category);
  // Sorting in place is fine here, since `flatMap` made a new array. The sort is stable, so
  // entries of one category keep the order of the modules.
  return entries.sort((one, other) => place(one) - place(other));
}

/**
 * Names and texts have two sources. A module with a presentation is described by its localized
 * texts; otherwise the names come from skill files, asset ids and finally the module itself.
 */
function moduleEntries(module: OverviewModule, isDamaged: boolean, t: Translate, language: string): CapabilityEntry[] {
  const isPresented = presentationOf(module) !== undefined;
  // Set only if there is exactly one skill file. With two or more, no single file can speak for
  // the module, so its own name is used.
  const [onlySkill] = module.skillFiles.length === 1 ? module.skillFiles : [];
  const texts = localizedModulePresentation(module, language, { skillPath: onlySkill?.entryPath });
  const skillDescriptions = module.skillFiles.map(({ description }) => description).filter(Boolean);
  // Falls through on empty strings too: first the module's text, then the skill descriptions with
  // one on each line, and at last a general note.
  const description = texts.description || skillDescriptions.join('\n') || t('capability.noDescription');
  // Without a presentation, an asset has no description of its own and borrows the description and
  // features of the module. An id that yields no display name, such as "knowledge:", gives the
  // module's name.
  const assetTexts = ({ id }: { id: string }) => {
    if (isPresented) return localizedModulePresentation(module, language, { assetId: id });
    return { name: assetDisplayName(id) || module.name, description, features: texts.features };
  };

  const shared = {
    searchText: capabilitySearchText(module),
    moduleId: module.id,
    moduleName: localizedModulePresentation(module, language).name,
    moduleVersion: module.version,
    moduleType: module.type,
    moduleRemovable: module.removable,
    moduleOrigin: module.origin,
    moduleAssets: module.assets.map((asset) => ({ ...asset, name: assetTexts(asset).name })),
    skillFiles: module.skillFiles.map((file) => ({
      ...file,
      name: isPresented ? localizedModulePresentation(module, language, { skillPath: file.entryPath }).name : file.name,
    })),
  };

  const own: CapabilityEntry[] = [];
  // A module with neither skills nor extensions gets no entry of its own, but its assets are still
  // listed.
  if (module.skills > 0 || module.extensions > 0) {
    // Skills take precedence, so a module with one skill and one extension appears once, as a
    // skill.
    const category = module.skills > 0 ? 'skill' : 'tool';
    // A skill without a heading is called "SKILL.md", so use the module's name instead.
    const skillName = onlySkill && onlySkill.name !== 'SKILL.md' ? onlySkill.name : undefined;
    own.push({
      ...shared,
      id: `${category}:${module.id}`,
      name: isPresented ? texts.name : (skillName ?? module.name),
      description,
      features: texts.features,
      category,
      ...moduleStatus(module, isDamaged, t),
      toolDiagnostics: module.toolDiagnostics,
    });
  }
  const assets = module.assets.map((asset): CapabilityEntry => {
    const { name, description: ownDescription, features } = assetTexts(asset);
    return {
      ...shared,
      id: `${asset.kind}:${module.id}:${asset.id}`,
      name,
      description: ownDescription,
      features,
      category: asset.kind,
      ...assetStatus(asset, module.enabled, t),
      assetId: asset.id,
    };
  });
  return [...own, ...assets];
}

type Status = Pick<CapabilityEntry, 'status' | 'statusLabel'>;

/**
 * The checks go from strongest to weakest. A disabled module never asks for attention, and damage
 * hides problems with assets. One unconfigured or failing asset is enough to give an enabled
 * module the status "attention".
 */
function moduleStatus(module: OverviewModule, isDamaged: boolean, t: Translate): Status {
  if (!module.enabled) return { status: 'disabled', statusLabel: t('settings.module.status.disabled') };
  if (isDamaged) return { status: 'attention', statusLabel: t('capability.moduleError') };
  const pending = module.assets.filter(({ configured, error }) => !configured || error);
  if (pending.length === 0) return { status: 'ready', statusLabel: t('settings.module.status.enabled') };
  // If one asset lacks configuration and another has an error, the label reports the error.
  const hasError = pending.some(({ error }) => error);
  return {
    status: 'attention',
    statusLabel: hasError ? t('capability.resourceError') : t('capability.pendingConfig'),
  };
}

/**
 * Follows the same order as the module's status, so an asset of a disabled module reads as
 * disabled even if it is unconfigured, and an error outranks missing configuration.
 */
function assetStatus(asset: ModuleAssetStatus, isModuleEnabled: boolean, t: Translate): Status {
  if (!isModuleEnabled) return { status: 'disabled', statusLabel: t('settings.module.status.disabled') };
  if (asset.error) return { status: 'attention', statusLabel: t('capability.resourceError') };
  if (!asset.configured) return { status: 'attention', statusLabel: t('capability.pendingConfig') };
  return { status: 'ready', statusLabel: t('capability.configured') };
}
