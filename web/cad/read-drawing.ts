import type { DrawingModel } from './drawing-model.ts';
import type { DrawingAnswer } from './drawing-worker.ts';

/**
 * Reads a DXF file in a worker of its own. The bytes are moved to the worker, which ends at once when the signal
 * aborts. Fails with what is wrong with the file.
 */
export function readDrawing(bytes: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<DrawingModel> {
  const worker = new Worker(new URL('./drawing-worker.ts', import.meta.url), { type: 'module' });
  return new Promise<DrawingModel>((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    worker.onmessage = ({ data }: MessageEvent<DrawingAnswer>) => {
      if ('model' in data) resolve(data.model);
      else reject(new Error(data.failure));
    };
    worker.onerror = ({ message }) => reject(new Error(message || 'CAD drawing could not be opened.'));
    // Happens when the page has no memory left for the drawing.
    worker.onmessageerror = () => reject(new Error('CAD drawing could not be opened.'));
    worker.postMessage(bytes, [bytes.buffer]);
  }).finally(() => worker.terminate());
}
