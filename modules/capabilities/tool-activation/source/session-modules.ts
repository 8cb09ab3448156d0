import { listOf, members, text } from '../../../../contracts/parser-kit.ts';

/** A module in the conversation's plan, as the host describes it to the agent process. */
export interface SessionModule {
  id: string;
  version: string;
  name: string;
  description: string;
  /** The module's own descriptions in every language, and the front matter of its skills. */
  searchText: string;
  extensions: string[];
  skills: string[];
}

const anyText = (value: unknown) => (typeof value === 'string' ? value : '');
const paths = listOf(text());

const sessionModules = listOf(
  members<SessionModule>({
    id: text(),
    version: anyText,
    name: anyText,
    description: anyText,
    searchText: anyText,
    extensions: paths,
    skills: paths,
  }),
);

export function readSessionModules(json: string | undefined): SessionModule[] {
  return sessionModules(JSON.parse(json || '[]')) ?? [];
}

/** Returns the modules that match the request, the best match first. */
export function findModules(modules: readonly SessionModule[], query: string): SessionModule[] {
  const terms = termsOf(query);
  return modules
    .map((module) => {
      const text = [module.id, module.name, module.description, module.searchText].join(' ').toLowerCase();
      return { module, score: terms.filter((term) => text.includes(term)).length };
    })
    .filter(({ score }) => score > 0)
    .sort((first, second) => second.score - first.score)
    .map(({ module }) => module);
}

/** Returns words. In languages without spaces, it returns pairs of characters. */
function termsOf(query: string): string[] {
  const words = query.toLowerCase().match(/[\p{Script=Han}]+|[\p{L}\p{N}]+/gu) ?? [];
  return words.flatMap((word) => {
    if (!/\p{Script=Han}/u.test(word) || word.length < 3) return [word];
    return Array.from({ length: word.length - 1 }, (_, index) => word.slice(index, index + 2));
  });
}
