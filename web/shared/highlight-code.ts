import type { HighlighterCore, LanguageInput } from 'shiki/core';

/** The languages that are coloured, each fetched when a text of it is first shown. */
const LANGUAGES: Record<string, LanguageInput> = {
  bash: () => import('shiki/langs/bash.mjs'),
  c: () => import('shiki/langs/c.mjs'),
  cpp: () => import('shiki/langs/cpp.mjs'),
  csharp: () => import('shiki/langs/csharp.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
  go: () => import('shiki/langs/go.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  ini: () => import('shiki/langs/ini.mjs'),
  java: () => import('shiki/langs/java.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  jsx: () => import('shiki/langs/jsx.mjs'),
  markdown: () => import('shiki/langs/markdown.mjs'),
  matlab: () => import('shiki/langs/matlab.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  r: () => import('shiki/langs/r.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  scss: () => import('shiki/langs/scss.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  toml: () => import('shiki/langs/toml.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  typescript: () => import('shiki/langs/typescript.mjs'),
  xml: () => import('shiki/langs/xml.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
};

const OTHER_NAMES: Record<string, string> = {
  cs: 'csharp',
  geojson: 'json',
  h: 'c',
  hpp: 'cpp',
  js: 'javascript',
  md: 'markdown',
  py: 'python',
  rs: 'rust',
  sh: 'bash',
  shell: 'bash',
  ts: 'typescript',
  yml: 'yaml',
  zsh: 'bash',
};

const MAXIMUM_LENGTH = 200_000;
const KEPT_RESULTS = 200;

let highlighter: Promise<HighlighterCore> | undefined;
const results = new Map<string, string>();

/** The markup of a text that was coloured before, so that a view drawn anew doesn't flicker. */
export function highlightedBefore(source: string, language: string): string | undefined {
  return results.get(`${language}\n${source}`);
}

/**
 * A program text as HTML, its parts in the colours of the page's theme (`--shiki-…` in the styles). Nothing for a
 * language that isn't known, for a text too long to be worth it, and when the colouring can't be fetched.
 */
export async function highlightCode(source: string, language: string): Promise<string | undefined> {
  const name = language.toLowerCase();
  const lang = Object.hasOwn(OTHER_NAMES, name) ? OTHER_NAMES[name] : name;
  if (!lang || !Object.hasOwn(LANGUAGES, lang) || source.length > MAXIMUM_LENGTH) return undefined;
  try {
    highlighter ??= createHighlighter();
    const colours = await highlighter;
    await colours.loadLanguage(LANGUAGES[lang] ?? []);
    const lines = colours.codeToTokensBase(source, { lang, theme: 'css-variables' });
    const html = lines.map((line) => line.map(({ content, color }) => coloured(content, color)).join('')).join('\n');
    if (results.size >= KEPT_RESULTS) results.clear();
    results.set(`${language}\n${source}`, html);
    return html;
  } catch {
    // Without colours the text reads as well; the next one tries again.
    highlighter = undefined;
    return undefined;
  }
}

async function createHighlighter(): Promise<HighlighterCore> {
  const [{ createCssVariablesTheme, createHighlighterCore }, { createJavaScriptRegexEngine }] = await Promise.all([
    import('shiki/core'),
    import('shiki/engine/javascript'),
  ]);
  return createHighlighterCore({
    themes: [createCssVariablesTheme()],
    langs: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
}

function coloured(text: string, colour: string | undefined): string {
  const span = document.createElement('span');
  span.textContent = text;
  if (colour) span.style.color = colour;
  return colour ? span.outerHTML : span.innerHTML;
}
