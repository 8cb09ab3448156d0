import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import { ModelFailure } from './model-failure.ts';
import type { AnswerEnd } from './protocol.ts';

/** What servers refused, by address and model, for as long as the process lives. */
const refusedForms = new Map<string, Set<string>>();
/** The models that have refused every form, so that the fault must lie in something else that the request held. */
const helpless = new Set<string>();

/**
 * What one model insists on to be asked to think, another one refuses, and few servers tell it beforehand. So `ask` gets
 * the members of the request that speak of thinking in one form after the other, the preferred one first, until the
 * server finds no fault with them; in the end it gets none. Another form that worked is used from then on. When none did,
 * the caller may change the rest of the request, and the next attempt says nothing of thinking.
 */
export async function askInForms(
  { baseUrl, id }: ModelRecord,
  forms: JsonRecord[],
  ask: (form: JsonRecord) => Promise<AnswerEnd>,
): Promise<AnswerEnd> {
  const model = `${baseUrl} ${id}`;
  const refused = new Set(refusedForms.get(model));
  let firstFailure: ModelFailure | undefined;
  for (const form of helpless.delete(model) ? [{}] : [...forms, {}]) {
    const name = JSON.stringify(form);
    if (refused.has(name)) continue;
    try {
      const end = await ask(form);
      refusedForms.set(model, refused);
      return end;
    } catch (error) {
      if (!(error instanceof ModelFailure) || !isAboutForm(error)) throw error;
      firstFailure ??= error;
      refused.add(name);
    }
  }
  helpless.add(model);
  throw firstFailure;
}

/** Servers also refuse reasoning that stands in the messages; no other form would change that. */
function isAboutForm({ status, message }: ModelFailure): boolean {
  return (
    (status === 400 || status === 422) &&
    /thinking|reasoning|effort|encrypted|unsupported (value|parameter)/i.test(message) &&
    !/reasoning_content|messages[.[]\d|input\[\d|\bitems?\b|\bblocks?\b|signature|pass(ed)? back/i.test(message)
  );
}
