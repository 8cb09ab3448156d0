import type { DocumentCanvasTarget } from '../../contracts/canvas-document.ts';
import type { ReaderProps } from './reader-parts.tsx';

export function OfficeReader(_: ReaderProps & { onContext: (target: DocumentCanvasTarget) => void }) {
  return null;
}
