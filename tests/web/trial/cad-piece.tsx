/*
 * Mounts the CAD renderer without the rest of the workbench, on one fixed DXF view. The context it
 * reports is written as JSON to `data-context`, where a browser test can read it.
 */
import { useState } from 'react';
import type { CanvasPresentation } from '../../../contracts/canvas.ts';
import CadCanvasRenderer from '../../../web/cad/cad-canvas-renderer.tsx';
import type { CadView, CanvasRendererProps } from '../../../web/canvas/canvas-view.ts';

/**
 * The page is opened with `?sha256=<digest>`; without it, the payload carries null.
 */
const query = new URLSearchParams(location.search);
const VIEW: CadView = {
  id: 'cad:junction',
  kind: 'cad',
  title: 'Junction',
  revision: 1,
  canvas: {
    presentationId: 'p',
    viewId: 'cad:junction',
    revision: 1,
    payload: { format: 'dxf', path: 'cad/junction/r1.dxf', sha256: query.get('sha256'), units: 'm' },
  } as unknown as CanvasPresentation,
};

/** A drawing as the canvas shows it. The test that opens the page must serve the file and name its digest. */
export function CadPiece() {
  // Stays empty until the renderer first reports a context, so a test can tell "none yet" from a
  // reported one.
  const [context, setContext] = useState('');
  const props: Omit<CanvasRendererProps, 'session' | 'view'> = {
    active: true,
    documentPositions: new Map(),
    onContextChange: (target, selection) => setContext(JSON.stringify({ target, selection })),
    onAttachContext: () => undefined,
    contextStatus: 'idle',
  };
  return (
    <div style={{ height: 600 }} data-context={context}>
      <CadCanvasRenderer {...props} session={{ id: 'c' } as CanvasRendererProps['session']} view={VIEW} />
    </div>
  );
}
