import type { CanvasPresentation } from '../../contracts/canvas.ts';
import type { DocumentCanvasFormat, DocumentCanvasTarget } from '../../contracts/canvas-document.ts';
import type { CitationLocator, SourceVersion } from '../../contracts/citation.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import type { VideoSceneItem } from '../../contracts/video.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';

/** What the canvas can show beside a conversation: the results of its tools, and the files that the user opened. */
export type CanvasView = DocumentView | GeoView | VideoView | CadView;

interface ViewBase {
  /** Also of the view's tab, its panel and its reading position. */
  readonly id: string;
  readonly title: string;
  /** What the view was made from; absent for a document that the user opened. */
  readonly canvas?: CanvasPresentation;
}

export interface DocumentView extends ViewBase {
  readonly kind: 'document';
  readonly sessionId: string;
  readonly path: string;
  readonly source?: SourceVersion;
  readonly format: DocumentCanvasFormat;
  /** Every change brings the view to its locator or target again. */
  readonly navigationId: number;
  readonly canvasTarget?: DocumentCanvasTarget;
  readonly locator?: CitationLocator;
  /** Of a file that the user opened: how often. */
  readonly revision?: number;
}

export interface GeoView extends ViewBase {
  readonly kind: 'geo';
  readonly envelope: VisualizationEnvelope;
}

export interface VideoView extends ViewBase {
  readonly kind: 'video';
  readonly item: VideoSceneItem;
  readonly compareItem?: VideoSceneItem;
  readonly revision: number;
}

/** The drawing is read from the presentation. */
export interface CadView extends ViewBase {
  readonly kind: 'cad';
  readonly canvas: CanvasPresentation;
  readonly revision: number;
}

/** Where a reader has got to in a document. */
export interface DocumentPosition {
  readonly scrollTop: number;
  /** The navigation that was followed last. */
  readonly navigationId: number;
  readonly pdfPage?: number;
  /** "page-width", or a number as text. */
  readonly pdfScale?: string;
}

export interface CanvasRendererProps {
  readonly session: ConversationView;
  readonly view: CanvasView;
  /** The canvas is open and this view is in front. */
  readonly active: boolean;
  /** Of the conversation, by the view's id; renderers read and write it. */
  readonly documentPositions: Map<string, DocumentPosition>;
  /** Tells what "attach" would attach now. */
  readonly onContextChange: (target?: unknown, selection?: unknown) => void;
  readonly onAttachContext: () => void;
  readonly contextStatus: 'idle' | 'busy' | 'done' | 'error';
}
