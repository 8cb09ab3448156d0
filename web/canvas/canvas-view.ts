import type { CanvasPresentation } from '../../contracts/canvas.ts';
import type { DocumentCanvasFormat, DocumentCanvasTarget } from '../../contracts/canvas-document.ts';
import type { CitationLocator, SourceVersion } from '../../contracts/citation.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import type { VideoSceneItem } from '../../contracts/video.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';

/** What the canvas can show beside a conversation: results of its tools, and files that the user has opened. */
export type CanvasView = DocumentView | GeoView | VideoView | CadView;

interface ViewBase {
  /** Also identifies the view's tab, its panel and its reading position. */
  readonly id: string;
  readonly title: string;
  /** The presentation that the view was made from. Documents that the user opened have none. */
  readonly canvas?: CanvasPresentation;
}

export interface DocumentView extends ViewBase {
  readonly kind: 'document';
  readonly sessionId: string;
  readonly path: string;
  readonly source?: SourceVersion;
  readonly format: DocumentCanvasFormat;
  /** Whenever this changes, the view scrolls to its locator or target again. */
  readonly navigationId: number;
  readonly canvasTarget?: DocumentCanvasTarget;
  readonly locator?: CitationLocator;
  /** How often the user has opened this file. */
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
  /** The last presentation of each video, by the video's id. Until there is a new one, the picture stays. */
  readonly presentedBy: Readonly<Record<string, string>>;
}

/** The drawing's file is named in the presentation. */
export interface CadView extends ViewBase {
  readonly kind: 'cad';
  readonly canvas: CanvasPresentation;
  readonly revision: number;
}

/** Where a reader has got to in a document. */
export interface DocumentPosition {
  readonly scrollTop: number;
  /** The last navigation that was followed. */
  readonly navigationId: number;
  readonly pdfPage?: number;
  /** Either "page-width" or a number. */
  readonly pdfScale?: string;
}

export interface CanvasRendererProps {
  readonly session: ConversationView;
  readonly view: CanvasView;
  /** Whether the canvas is open and this view is in front. */
  readonly active: boolean;
  /** The conversation's reading positions by view id. Renderers read and update them. */
  readonly documentPositions: Map<string, DocumentPosition>;
  /** Reports what "attach" would attach now. Instead of a target, it takes a function that finds it when needed. */
  readonly onContextChange: (target?: unknown, selection?: unknown) => void;
  readonly onAttachContext: () => void;
  readonly contextStatus: 'idle' | 'busy' | 'done' | 'error';
}
