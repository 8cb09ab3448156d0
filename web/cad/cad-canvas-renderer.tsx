/*
 * Shows a canvas view as a drawing if its kind is `cad`, otherwise nothing.
 */
import type { CanvasRendererProps } from '../canvas/canvas-view.ts';
import { CadCanvas } from './cad-canvas.tsx';
import './cad.css';

export default function CadCanvasRenderer({ view, ...props }: CanvasRendererProps) {
  return view.kind === 'cad' ? <CadCanvas view={view} {...props} /> : null;
}
