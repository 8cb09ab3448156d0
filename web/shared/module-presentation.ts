import type { LocalizedPresentation, LocalizedText, ModulePresentation } from '../../contracts/module.ts';
import type { Locale } from '../i18n/i18n.ts';
import { BUILTIN_MODULE_PRESENTATIONS } from './builtin-module-presentations.ts';

/** The names and descriptions of modules, their skills and their assets in the page's language. */

export const MODULE_TYPE_LABELS = {
  module: 'settings.module.package',
  capability: 'settings.module.plugin',
  domain: 'settings.module.domain',
} as const;

interface PresentedModule {
  readonly id: string;
  readonly name: string;
  readonly presentation?: ModulePresentation;
}

interface ModuleText {
  readonly name: string;
  readonly description: string;
  readonly features: readonly string[];
}

export function presentationOf(module: PresentedModule): ModulePresentation | undefined {
  return module.presentation ?? BUILTIN_MODULE_PRESENTATIONS.get(module.id);
}

export function presentationForLocale(
  presentation: LocalizedPresentation | undefined,
  language: string,
): LocalizedText | undefined {
  if (!presentation) return undefined;
  const { locales, defaultLocale } = presentation;
  return locales[localeOf(language) ?? defaultLocale] ?? locales[defaultLocale];
}

/** Returns the texts of a module, or of one of its assets or skills. A part without its own texts uses the module's. */
export function localizedModulePresentation(
  module: PresentedModule,
  language: string,
  part: { readonly assetId?: string; readonly skillPath?: string } = {},
): ModuleText {
  const presentation = presentationOf(module);
  const { assetId, skillPath } = part;
  const own = assetId ? presentation?.assets?.[assetId] : skillPath ? presentation?.skills?.[skillPath] : undefined;
  const texts = presentationForLocale(own, language) ?? presentationForLocale(presentation, language);
  return {
    name: texts?.name || module.name,
    description: texts?.description ?? '',
    features: texts?.features ?? [],
  };
}

/** Returns the names of a module and its parts in every language. */
export function capabilitySearchText(module: PresentedModule): string {
  const presentation = presentationOf(module);
  if (!presentation) return module.name;
  const parts = [
    presentation,
    ...Object.values(presentation.skills ?? {}),
    ...Object.values(presentation.assets ?? {}),
  ];
  const texts = parts
    .flatMap(({ locales }) => Object.values(locales))
    .flatMap(({ name, description, features = [] }) => [name, description, ...features]);
  return [module.name, ...texts].join(' ');
}

/**
 * Makes an id such as "data:road_network-2026.json" readable. Returns an empty text if nothing but the kind is left.
 */
export function assetDisplayName(assetId: string): string {
  return assetId
    .replace(/^(?:data|knowledge|template):/, '')
    .replace(/[-_]+/g, ' ')
    .replace(/\.(?:json|ya?ml|md)$/i, '')
    .trim();
}

function localeOf(language: string): Locale | undefined {
  const name = language.toLowerCase();
  if (name.startsWith('zh')) return 'zh-CN';
  return name.startsWith('en') ? 'en-US' : undefined;
}
