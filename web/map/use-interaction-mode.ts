import { useEffect, useEffectEvent, useState } from 'react';
import type { GeoInteractionRequest } from '../../contracts/geo-interaction.ts';
import type { InteractionMode } from './draft-interactions.ts';
import type { GeoMapRuntime } from './geo-map-runtime.ts';

/** Returns what a click on the map does, and a function to choose it. A question of the agent has a mode of its own. */
export function useInteractionMode(runtime: GeoMapRuntime | undefined, request: GeoInteractionRequest | undefined) {
  const requestId = request?.requestId;
  const [choice, setChoice] = useState<{ mode: InteractionMode; requestId?: string }>({ mode: 'browse' });
  if (choice.requestId !== requestId) setChoice({ mode: request?.mode ?? 'browse', requestId });
  const { mode } = choice;

  const follow = useEffectEvent(() => {
    const { targetLayerIds, maxFeatures } = request ?? {};
    runtime?.setInteractionMode(mode, request && { forRequest: true, targetLayerIds, maxFeatures });
  });
  // The map learns of every choice here, and nowhere else: it may have been made while the map was still opening.
  useEffect(() => follow(), [runtime, mode, requestId]);

  return [mode, (next: InteractionMode) => setChoice({ mode: next, requestId })] as const;
}
