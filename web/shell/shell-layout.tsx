/*
 * Lays out the workbench from parts that the caller has already rendered. `ShellLayout` puts the
 * sidebar, the main column and the workspace side by side, and `MainColumn` divides its space
 * between the canvas and the conversation. Parts that are covered or hidden stay mounted and
 * become inert, so they keep their state but take no focus or clicks. The width of the
 * conversation goes from `usePaneWidth` to the style sheet through a custom property.
 */
import { type CSSProperties, type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { ErrorBoundary } from '../shared/error-boundary.tsx';
import { useCanvasPhase } from './canvas-phase.ts';
import { type PaneWidth, usePaneWidth } from './pane-width.ts';
import type { Pane } from './panes.ts';

interface ShellSlots {
  readonly header: ReactNode;
  readonly sidebar: ReactNode;
  readonly tabs: ReactNode;
  readonly conversation: ReactNode;
  readonly workspace: ReactNode;
  readonly canvas: ReactNode;
}

/**
 * Arranges the parts of the workbench. The settings cover the whole working area, where everything stays as it is. An
 * error in one panel doesn't affect the others.
 */
export function ShellLayout({
  header,
  sidebar,
  tabs,
  conversation,
  workspace,
  canvas,
  canvasOpen,
  cover,
  settings,
  settingsOpen,
  onCloseSettings,
  overlays,
}: ShellSlots & {
  canvasOpen: boolean;
  /** The pane that covers the others, if any. */
  cover: Pane | undefined;
  settings?: ReactNode;
  settingsOpen: boolean;
  /**
   * Also handed to the error boundary around the settings, so that they can be closed after they
   * have failed.
   */
  onCloseSettings: () => void;
  overlays: ReactNode;
}) {
  const panes = useRef<HTMLDivElement>(null);
  // Inert panes stay mounted and their videos would play on behind the settings, so they are
  // paused here. Nothing starts them again when the settings close.
  useEffect(() => {
    if (settingsOpen) for (const video of panes.current?.querySelectorAll('video') ?? []) video.pause();
  }, [settingsOpen]);
  return (
    <div className="shell">
      {header}
      <div className="shell-body">
        <div ref={panes} className="shell-panes" inert={settingsOpen}>
          <ErrorBoundary>{sidebar}</ErrorBoundary>
          <MainColumn {...{ tabs, conversation, canvas, canvasOpen, cover }} />
          <ErrorBoundary>{workspace}</ErrorBoundary>
        </div>
        {settingsOpen && (
          <div className="shell-settings">
            <ErrorBoundary onClose={onCloseSettings}>{settings}</ErrorBoundary>
          </div>
        )}
      </div>
      {overlays}
    </div>
  );
}

/**
 * Two signals control the canvas. `canvasOpen` decides at once whether the canvas and the handle
 * can be used, while the phase decides how the column is styled and whether its width is measured.
 * `cover` makes whatever lies below the covering pane inert: the whole column for the sidebar or
 * files, the conversation alone for the canvas.
 */
function MainColumn({
  tabs,
  conversation,
  canvas,
  canvasOpen,
  cover,
}: Pick<ShellSlots, 'tabs' | 'conversation' | 'canvas'> & { canvasOpen: boolean; cover: Pane | undefined }) {
  const column = useRef<HTMLElement>(null);
  const phase = useCanvasPhase(canvasOpen);
  // The width is fitted to the column in every phase except `closed`, and fitted again whenever
  // the column changes its size.
  const pane = usePaneWidth(column, phase !== 'closed');
  // The cast is needed because `CSSProperties` doesn't know custom properties.
  const style = { '--conversation-pane-width': `${pane.width}px` } as CSSProperties;
  return (
    <main
      ref={column}
      className="main-column"
      data-canvas={phase}
      data-resizing={pane.isResizing}
      style={style}
      inert={cover === 'sidebar' || cover === 'files'}
    >
      <div className="canvas-slot" inert={!canvasOpen}>
        <ErrorBoundary>{canvas}</ErrorBoundary>
      </div>
      <ResizeHandle pane={pane} isShown={canvasOpen} />
      <section className="conversation-slot" inert={cover === 'canvas'}>
        {tabs}
        <ErrorBoundary>{conversation}</ErrorBoundary>
      </section>
    </main>
  );
}

/**
 * The handle stays mounted while the canvas is closed, but is inert then. It can take the focus
 * because the arrow keys and Home also change the width.
 */
function ResizeHandle({ pane, isShown }: { pane: PaneWidth; isShown: boolean }) {
  const { t } = useTranslation();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a movable separator needs the focus, which a rule can't have.
    <div
      {...pane.handle}
      className="resize-handle"
      role="separator"
      aria-orientation="vertical"
      aria-label={t('shell.resizeConversation')}
      aria-valuenow={pane.width}
      tabIndex={0}
      inert={!isShown}
    />
  );
}
