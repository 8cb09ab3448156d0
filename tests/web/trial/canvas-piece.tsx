/*
 * Shows the canvas pane with real tab state but empty contents, so that only tabs and sharing are
 * at work. Clicks go through the same tab functions the canvas module provides.
 */
import { useState } from 'react';
import type { CanvasPresentation } from '../../../contracts/canvas.ts';
import { CanvasPane } from '../../../web/canvas/canvas-pane.tsx';
import {
  type CanvasTabState,
  closeCanvasTab,
  EMPTY_CANVAS_TABS,
  focusCanvasTab,
} from '../../../web/canvas/canvas-tabs.ts';
import type { CanvasView, DocumentView } from '../../../web/canvas/canvas-view.ts';

const TITLES = [
  '延误分析报告.md',
  'detector_0815.csv',
  'Signal plans of the eastern ring road, third revision',
  '规范.pdf',
];
const VIEWS: readonly CanvasView[] = TITLES.map((title, index) => ({
  id: `view:${index}`,
  kind: 'document',
  title,
  sessionId: 'c',
  path: title,
  format: 'markdown',
  navigationId: 0,
  canvas: { presentationId: `p${index}`, viewId: `view:${index}`, revision: 1 } as CanvasPresentation,
})) satisfies DocumentView[];

function Blank() {
  return null;
}

/** The canvas with a slow host. The button "Answer" lets the host accept the attached context. */
export function CanvasPiece() {
  // The first view gets no tab: `view:1` to `view:3` are open, and `view:0` is known but closed.
  const tabIds = VIEWS.slice(1).map(({ id }) => id);
  const [state, setState] = useState<CanvasTabState>({ ...EMPTY_CANVAS_TABS, tabIds, activeId: 'view:1', open: true });
  // `resolve` is wrapped in an object because React would call a bare function given to
  // `setAnswer` as an updater. The promise from `onShareContext` stays pending until the button
  // calls `give`; sharing again before that replaces the earlier `resolve`.
  const [answer, setAnswer] = useState<{ readonly give: () => void }>();
  return (
    <>
      <div style={{ position: 'relative', height: 420 }}>
        <CanvasPane
          session={{ id: 'c' }}
          views={VIEWS}
          state={state}
          documentPositions={new Map()}
          rendererFor={() => Blank}
          onActivate={(id) => setState((former) => focusCanvasTab(former, id))}
          onCloseTab={(id) => setState((former) => closeCanvasTab(former, id))}
          onClose={() => undefined}
          onShareContext={() => new Promise((resolve) => setAnswer({ give: resolve }))}
        />
      </div>
      {answer && (
        <button type="button" onClick={answer.give}>
          Answer
        </button>
      )}
    </>
  );
}
