import { parseModelSpecToModel } from '../../contracts/model-spec.ts';
import { Failure } from '../../node/failure.ts';
import type { PiModels } from './pi-models.ts';

/** Throws unless the model that a conversation is to use is configured. Its thinking level doesn't matter. */
export async function validateWorkspaceModel(
  spec: string,
  models: Pick<PiModels, 'listAvailablePiModels'>,
): Promise<void> {
  const { model } = parseModelSpecToModel(spec);
  const available = model ? await models.listAvailablePiModels() : [];
  if (model && available.some(({ provider, id }) => provider === model.provider && id === model.id)) return;
  throw new Failure('Selected model is unavailable. Choose a configured model.', {
    code: 'model_unavailable',
    status: 400,
  });
}
