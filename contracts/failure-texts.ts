import { AGENT_FAILURES } from './failure-texts/agent.ts';
import { CONVERSATION_FAILURES } from './failure-texts/conversations.ts';
import { DRAWING_FAILURES } from './failure-texts/drawings.ts';
import { FILE_FAILURES } from './failure-texts/files.ts';
import { MIGRATION_FAILURES } from './failure-texts/migration.ts';
import { MODEL_FAILURES } from './failure-texts/models.ts';
import { MODULE_FAILURES } from './failure-texts/modules.ts';

/**
 * Failures travel in the words of the program in which they occurred, some in Chinese and some in English, because
 * programs compare them and logs contain them. Before one is shown, it is translated here into the reader's language.
 */

export type TextLanguage = 'zh-CN' | 'en-US';
/**
 * A text in both languages, with the names of inserted values in double braces. The third member is the wording that a
 * program uses if it is neither of the two.
 */
export type TextPair = readonly [chinese: string, english: string, written?: string];

/**
 * Returns a known text in the requested language, whichever language it is in. Any other text is returned unchanged.
 */
export type TextTranslator = (text: string, language: TextLanguage) => string;

const PLACE = /\{\{(\w+)\}\}/;

export function textTranslator(pairs: readonly TextPair[]): TextTranslator {
  const plain = new Map<string, TextPair>();
  const withPlaces: { pattern: RegExp; names: string[]; pair: TextPair }[] = [];
  for (const pair of pairs) {
    for (const text of pair) {
      // Splitting gives fixed pieces and names in turn.
      const pieces = text?.split(PLACE) ?? [];
      if (pieces.length === 1) plain.set(withoutStop(pieces[0] ?? ''), pair);
      if (pieces.length < 2) continue;
      // A sentence that is only sometimes added at the end may be missing.
      const value = (index: number) => (index === pieces.length - 2 && !pieces.at(-1) ? '([^]*?)' : '([^]+?)');
      const source = pieces.map((piece, index) => (index % 2 ? value(index) : escapePattern(piece))).join('');
      withPlaces.push({
        pattern: new RegExp(`^${source}$`),
        names: pieces.filter((_, index) => index % 2),
        pair,
      });
    }
  }

  // The longest patterns come first, because one failure may begin with the complete text of another.
  withPlaces.sort((one, other) => other.pattern.source.length - one.pattern.source.length);

  return function translate(text: string, language: TextLanguage): string {
    const column = language === 'zh-CN' ? 0 : 1;
    const known = plain.get(withoutStop(text));
    if (known) return known[column];
    for (const { pattern, names, pair } of withPlaces) {
      const [, ...values] = pattern.exec(text) ?? [];
      if (values.length === 0) continue;
      // An inserted value may be a failure itself.
      const byName = new Map(names.map((name, index) => [name, translate(values[index] ?? '', language)]));
      return pair[column].replace(new RegExp(PLACE, 'g'), (_, name) => byName.get(name) ?? '');
    }
    return text;
  };
}

export const FAILURE_TEXTS: readonly TextPair[] = [
  ...AGENT_FAILURES,
  ...CONVERSATION_FAILURES,
  ...MODEL_FAILURES,
  ...FILE_FAILURES,
  ...DRAWING_FAILURES,
  ...MODULE_FAILURES,
  ...MIGRATION_FAILURES,
];

export const translateFailure = textTranslator(FAILURE_TEXTS);

/** Some programs end a failure with a full stop, others don't. */
function withoutStop(text: string): string {
  return text.replace(/[.。]$/, '');
}

function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}
