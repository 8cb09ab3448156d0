import type { ComponentType } from 'react';
import { CAD_CANVAS_ADAPTER_ID } from '../../contracts/canvas-cad.ts';
import {
  DOCUMENT_CANVAS_ADAPTER_ID,
  GEO_CANVAS_ADAPTER_ID,
  VIDEO_CANVAS_ADAPTER_ID,
} from '../../contracts/canvas-document.ts';
import { canvasAdapterFor, canvasAdapterRegistry } from '../canvas/canvas-adapters.ts';
import type { CanvasRendererProps, CanvasView } from '../canvas/canvas-view.ts';
import { lazyView } from '../shared/lazy-view.tsx';

type Renderer = ComponentType<CanvasRendererProps>;

/** Where the renderer of each adapter lies, by the adapter's id. Each is large, and is fetched when a view first needs it. */
const loaders: Readonly<Record<string, () => Promise<{ default: Renderer }>>> = {
  [CAD_CANVAS_ADAPTER_ID]: () => import('../cad/cad-canvas-renderer.tsx'),
  [DOCUMENT_CANVAS_ADAPTER_ID]: () => import('../documents/document-canvas-renderer.tsx'),
  [GEO_CANVAS_ADAPTER_ID]: () => import('../map/geo-canvas-renderer.tsx'),
  [VIDEO_CANVAS_ADAPTER_ID]: () => import('../video/video-canvas-renderer.tsx'),
};

const renderers = new Map<string, Renderer>();

/** The component that draws a view, the same for all views of an adapter; null where this build has none. */
export function rendererFor({ canvas, kind }: Pick<CanvasView, 'canvas' | 'kind'>): Renderer | null {
  const adapter = canvas
    ? canvasAdapterFor(canvas.adapterId)
    : canvasAdapterRegistry.find((candidate) => candidate.kind === kind);
  const load = adapter && loaders[adapter.adapterId];
  if (!load) return null;
  const renderer = renderers.get(adapter.adapterId) ?? lazyView(load);
  renderers.set(adapter.adapterId, renderer);
  return renderer;
}
