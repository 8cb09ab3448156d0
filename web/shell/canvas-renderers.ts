import type { ComponentType } from 'react';
import type { CanvasRendererProps, CanvasView } from '../canvas/canvas-view.ts';
import { lazyView } from '../shared/lazy-view.tsx';

/** The components that draw each kind of view. Their code is large, so it loads when a view first needs it. */
const renderers: Readonly<Record<CanvasView['kind'], ComponentType<CanvasRendererProps>>> = {
  cad: lazyView(() => import('../cad/cad-canvas-renderer.tsx')),
  document: lazyView(() => import('../documents/document-canvas-renderer.tsx')),
  geo: lazyView(() => import('../map/geo-canvas-renderer.tsx')),
  video: lazyView(() => import('../video/video-canvas-renderer.tsx')),
};

export function rendererFor({ kind }: CanvasView): ComponentType<CanvasRendererProps> {
  return renderers[kind];
}
