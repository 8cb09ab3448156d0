import type { Locale } from '../i18n/i18n.ts';

interface PresentedText {
  readonly name: string;
  readonly description: string;
  readonly features?: readonly string[];
}

interface LocalizedPresentation {
  readonly defaultLocale: Locale;
  readonly locales: { readonly [Name in Locale]?: PresentedText };
}

/** How a module, its skills (by entry path) and its assets (by id) are named and described to people. */
export interface ModulePresentation extends LocalizedPresentation {
  readonly skills?: Readonly<Record<string, LocalizedPresentation>>;
  readonly assets?: Readonly<Record<string, LocalizedPresentation>>;
}

type Words = readonly [name: string, description: string, ...features: string[]];

/** The presentation of a module whose manifest has none; its assets are presented with the module's own words. */
export function makeBuiltinPresentation(
  chinese: Words,
  english: Words,
  assetIds: readonly string[] = [],
): ModulePresentation {
  const [texts, englishTexts] = [chinese, english].map(([name, description, ...features]) => ({
    name,
    description,
    features,
  }));
  const presentation = { defaultLocale: 'zh-CN', locales: { 'zh-CN': texts, 'en-US': englishTexts } } as const;
  if (assetIds.length === 0) return presentation;
  return { ...presentation, assets: Object.fromEntries(assetIds.map((id) => [id, presentation])) };
}
