import { buildDrawing } from './drawing-builder.ts';
import type { DrawingModel } from './drawing-model.ts';

/** Reads drawings outside the page's own thread, because a large one takes seconds. */
export type DrawingAnswer = { readonly model: DrawingModel } | { readonly failure: string };

self.onmessage = ({ data }: MessageEvent<Uint8Array>) => {
  try {
    const model = buildDrawing(data);
    const lists = model.chunks.flatMap(({ points, colors, owners, orders }) => [points, colors, owners, orders]);
    answer({ model }, [model.entityLayers, ...lists].map(({ buffer }) => buffer) as ArrayBuffer[]);
  } catch (error) {
    answer({ failure: error instanceof Error ? error.message : String(error) });
  }
};

function answer(message: DrawingAnswer, transfer: ArrayBuffer[] = []): void {
  self.postMessage(message, { transfer });
}
