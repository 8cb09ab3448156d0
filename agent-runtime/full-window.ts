import type { AnswerBuilder } from './answer-builder.ts';
import type { UsableModel } from './model-catalogue.ts';
import { messageTokens } from './model-context.ts';
import { ModelFailure } from './wire/model-failure.ts';
import type { AnswerEnd, ModelRequest } from './wire/protocol.ts';

/** In tokens. No limit for answers is that low. */
const SHORTEST_ANSWER = 16;

/** The request has left no room for an answer. Some servers cut the request to their window, and don't say so. */
export class FullWindow extends ModelFailure {
  /** What the server has room for, in tokens. */
  readonly size: number;

  constructor(size: number) {
    super(`The server has room for ${size} tokens only. Load its model with a larger context length.`, {
      refused: 'length',
    });
    this.size = size;
  }
}

/** Asks the model, and rejects with a `FullWindow` if its answer ended at the limit as soon as it had begun. */
export async function askModel(model: UsableModel, request: ModelRequest, answer: AnswerBuilder): Promise<AnswerEnd> {
  const end = await model.protocol.ask(request, answer);
  const { stopReason, usage } = end;
  if (stopReason !== 'length' || !usage?.total) return end;
  // Services don't always count the thoughts that they hide, and some count before the answer is complete.
  const isHidden = usage.output === 0 && request.outputLimit !== undefined;
  const isShort = usage.output < SHORTEST_ANSWER && messageTokens(answer.message) < 2 * SHORTEST_ANSWER;
  if (isShort && !isHidden) throw new FullWindow(usage.total);
  return end;
}
