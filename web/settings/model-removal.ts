import { browserKernel } from '../runtime/page.ts';

/** What the user is asked to confirm before it is removed. */
export type Removal =
  | { readonly kind: 'disconnectProvider' | 'deleteProvider'; readonly provider: string; readonly name: string }
  | { readonly kind: 'deleteModel'; readonly provider: string; readonly modelId: string; readonly name: string };

/** Identifies the button that started a removal. */
export function removalMarker(removal: Removal): string {
  const model = removal.kind === 'deleteModel' ? `/${removal.modelId}` : '';
  return `${removal.kind}:${removal.provider}${model}`;
}

export function carryOut(removal: Removal): Promise<void> {
  const { platform } = browserKernel.commands;
  if (removal.kind === 'deleteModel') return platform.deleteModel(removal.provider, removal.modelId);
  return removal.kind === 'deleteProvider'
    ? platform.deleteModelProvider(removal.provider)
    : platform.disconnectModelProvider(removal.provider);
}
