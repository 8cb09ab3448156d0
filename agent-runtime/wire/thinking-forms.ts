import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import { ModelFailure } from './model-failure.ts';
import type { AnswerEnd } from './protocol.ts';

/** The forms that servers refused, by address and model, for the lifetime of the process. */
const refusedForms = new Map<string, Set<string>>();
/** Models that refused every form. The fault must lie in another part of the request. */
const helpless = new Set<string>();

/**
 * Models differ in how they need to be asked to think. What one insists on, another refuses, and few servers say so
 * beforehand. So `ask` is called with one form of the request's thinking members after the other, the preferred one
 * first, until the server accepts it; the last attempt has none. The form that worked is used from then on. If none
 * worked, the caller may change the rest of the request, and the next attempt doesn't mention thinking.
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

/** Servers also refuse reasoning inside the messages, and no other form would change that. */
function isAboutForm({ status, message }: ModelFailure): boolean {
  return (
    (status === 400 || status === 422) &&
    /thinking|reasoning|effort|encrypted|unsupported (value|parameter)/i.test(message) &&
    // A gateway may have lost the thinking on its way.
    (/when .?thinking.? is enabled/i.test(message) ||
      !/reasoning_content|messages[.[]\d|input\[\d|\bitems?\b|\bblocks?\b|signature|pass(ed)? back/i.test(message))
  );
}
