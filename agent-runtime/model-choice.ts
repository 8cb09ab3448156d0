/*
 * Turns a model specification text into provider, model id and optional thinking level.
 */
import type { ThinkingLevel } from '../contracts/model-library.ts';
import { parseModelSpecToModel } from '../contracts/model-spec.ts';

export interface ModelChoice {
  provider: string;
  id: string;
  level: ThinkingLevel | undefined;
}

export function parseModelChoice(text: string): ModelChoice | undefined {
  const { model, level } = parseModelSpecToModel(text);
  // Without a model the result is undefined, and a level parsed alone is dropped.
  return model && { provider: model.provider, id: model.id, level };
}
