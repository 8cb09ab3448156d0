/*
 * Turns code into HTML spans with colours, one message at a time from the page. A request's
 * language is first resolved to a supported name, then its grammar is loaded into the one
 * highlighter that all requests share, and the tokens become markup. Requests wait for their
 * grammars independently, so answers can overtake each other, and the id is what ties an answer to
 * its request.
 */
import { createCssVariablesTheme, createHighlighterCore, type LanguageInput } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import { escapeHtml } from './escape-html.ts';

/** Highlights code in a worker, because loading a grammar takes longer than a frame. */

export interface HighlightRequest {
  readonly id: number;
  readonly source: string;
  readonly language: string;
}

export interface HighlightAnswer {
  readonly id: number;
  /** Absent if the language isn't known or can't be loaded. */
  readonly html?: string | undefined;
}

/** The supported languages. Each one loads when it is first needed. */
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

/**
 * The keys must be lower case, because the lookup lowers the name first, and each value must be a
 * key of `LANGUAGES`. So "C++" becomes "c++" and then "cpp".
 */
const OTHER_NAMES: Record<string, string> = {
  'c#': 'csharp',
  'c++': 'cpp',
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

/**
 * A promise, made once when the worker starts and awaited by each request for a known language. It
 * starts without grammars. With `forgiving`, a pattern that can't be converted to a JavaScript
 * expression is skipped instead of throwing.
 */
const highlighter = createHighlighterCore({
  themes: [createCssVariablesTheme()],
  langs: [],
  engine: createJavaScriptRegexEngine({ forgiving: true }),
});

self.onmessage = async ({ data }: MessageEvent<HighlightRequest>) => {
  // A failure must still be answered, because the page keeps its promise waiting until a message
  // with this id arrives.
  const html = await highlight(data).catch(() => undefined);
  self.postMessage({ id: data.id, html } satisfies HighlightAnswer);
};

async function highlight({ source, language }: HighlightRequest): Promise<string | undefined> {
  const name = language.toLowerCase();
  // `Object.hasOwn` keeps a name such as "constructor" from finding something that plain objects
  // inherit.
  const lang = Object.hasOwn(OTHER_NAMES, name) ? OTHER_NAMES[name] : name;
  if (!lang || !Object.hasOwn(LANGUAGES, lang)) return undefined;
  const colours = await highlighter;
  // The grammar must be loaded before the next call, which is synchronous and can't fetch it.
  await colours.loadLanguage(LANGUAGES[lang] ?? []);
  const lines = colours.codeToTokensBase(source, { lang, theme: 'css-variables' });
  // Only the content is escaped, since the colours come from the theme. The result has bare spans
  // and line breaks without an element around them, so whoever shows it must preserve white space.
  return lines
    .map((line) =>
      line.map(({ content, color }) => `<span style="color:${color}">${escapeHtml(content)}</span>`).join(''),
    )
    .join('\n');
}
