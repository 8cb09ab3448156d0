import { useEffect } from 'react';
import { parseModelSpecToModel } from '../../contracts/model-spec.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { createStore } from '../runtime/create-store.ts';
import { useRuntimeState } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStore } from '../runtime/use-store.ts';
import { modelReference } from '../shared/conversation-labels.ts';

interface ModelName {
  /** The model as conversations store it. */
  readonly reference: string;
  readonly model: string;
  /** Empty until it is known. */
  readonly provider: string;
}

const known = createStore<readonly ModelName[]>([]);

/**
 * Returns the name of a conversation's model and its provider. `revision` changes whenever the user may have renamed
 * it.
 */
export function useModelName(session: ConversationView | undefined, revision: unknown): ModelName | undefined {
  const names = useStore(known);
  const isReady = useRuntimeState().health?.dataState === 'ready';
  const reference =
    modelReference(session?.model) || modelReference(parseModelSpecToModel(session?.modelSpec ?? '').model);
  useEffect(() => {
    if (!reference || !isReady) return;
    // Until there is an answer, the reference is shown instead of the name.
    readNames().then(known.set, () => undefined);
  }, [reference, isReady, revision]);
  if (!reference) return undefined;
  return names.find((name) => name.reference === reference) ?? { reference, model: reference, provider: '' };
}

async function readNames(): Promise<readonly ModelName[]> {
  const { platform } = browserKernel.commands;
  const [models, providers] = await Promise.all([platform.getAvailableModels(), platform.getModelProviders()]);
  return models.map((model) => ({
    reference: modelReference(model),
    model: model.name || model.id,
    provider: providers.find(({ id }) => id === model.provider)?.name ?? model.provider,
  }));
}
