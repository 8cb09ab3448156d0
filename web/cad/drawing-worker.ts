import { buildDrawing } from './drawing-builder.ts';
import type { DrawingModel } from './drawing-model.ts';

/** Reads drawings beside the page: a large one takes seconds. */
export type DrawingAnswer = { readonly model: DrawingModel } | { readonly failure: string };

self.onmessage = ({ data }: MessageEvent<Uint8Array>) => {
  try {
    const model = buildDrawing(data);
    const pieces = [...model.lines, ...model.triangles, ...model.dots];
    const transfer = [model.entityLayers.buffer, model.boxes.buffer].concat(
      pieces.flatMap(({ points, colors, owners }) => [points.buffer, colors.buffer, owners.buffer]),
    );
    answer({ model }, transfer as ArrayBuffer[]);
  } catch (error) {
    answer({ failure: error instanceof Error ? error.message : String(error) });
  }
};

function answer(message: DrawingAnswer, transfer: ArrayBuffer[] = []): void {
  self.postMessage(message, { transfer });
}
