import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import { ModelFailure } from './model-failure.ts';
import type { AnswerEnd } from './protocol.ts';

/** The members of a protocol's requests that not every server knows, each with what takes its place. */
export type OptionalMembers = Readonly<Record<string, (value: unknown) => JsonRecord>>;

export const leftOut = () => ({});

/** Records with these names contain others that tools have chosen. */
const OF_TOOLS = ['parameters', 'parametersJsonSchema', 'input_schema', 'input', 'args'];

/** The members that servers refused, by address and model, for the lifetime of the process. */
const refusedMembers = new Map<string, ReadonlySet<string>>();

/**
 * Calls `ask` with the body of a request, and replaces those of its optional members that the server names as a fault,
 * wherever they are in it. `unknown` are those that it is known to refuse.
 */
export async function askWithMembers(
  { baseUrl, id }: ModelRecord,
  body: JsonRecord,
  { optional, unknown = [] }: { optional: OptionalMembers; unknown?: readonly string[] },
  ask: (body: JsonRecord) => Promise<AnswerEnd>,
): Promise<AnswerEnd> {
  const server = `${baseUrl} ${id}`;
  const refused = new Set(refusedMembers.get(server) ?? unknown);
  for (;;) {
    const sent = new Set<string>();
    try {
      const end = await ask(fit(body, optional, refused, sent));
      refusedMembers.set(server, refused);
      return end;
    } catch (error) {
      const named = [...sent].filter((name) => error instanceof ModelFailure && isAboutMember(error, name));
      if (named.length === 0) throw error;
      for (const name of named) refused.add(name);
    }
  }
}

/** Adds the names of the optional members that remain to `sent`. */
function fit(
  record: JsonRecord,
  optional: OptionalMembers,
  refused: ReadonlySet<string>,
  sent: Set<string>,
): JsonRecord {
  const fitValue = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(fitValue);
    const inner = asRecord(value);
    return inner ? fit(inner, optional, refused, sent) : value;
  };
  const members = Object.entries(record).flatMap(([name, value]): [string, unknown][] => {
    const { [name]: replace } = optional;
    if (replace && refused.has(name)) return Object.entries(fit(replace(value), optional, refused, sent));
    if (replace) sent.add(name);
    const isOfTool = OF_TOOLS.includes(name) && !Array.isArray(value);
    return [[name, isOfTool ? value : fitValue(value)]];
  });
  return Object.fromEntries(members);
}

const UNKNOWN =
  /\b(extra|unknown|unrecogni[sz]ed|unsupported|unexpected|additional)\b|(\bnot|cannot|n't) (allow|find|know|permit|recogni[sz]|support)|未知|不支持|无法识别/i;

function isAboutMember({ status, refused, message }: ModelFailure, name: string): boolean {
  if ((status !== 400 && status !== 422) || refused === 'length') return false;
  if (/[_A-Z]/.test(name)) return new RegExp(`\\b${name}\\b`).test(message);
  // Other names are ordinary words, which a refusal may contain for any reason.
  return UNKNOWN.test(message) && new RegExp(`[^\\w\\s-] ?${name}\\b|\\b${name}:`).test(message);
}
