/** What an open Office document can do. What a format doesn't have is absent. */
export interface OfficeViewerHandle {
  readonly format: OfficeFormat;
  /** Marks the matches and gives their number. */
  findText(query: string): number | Promise<number>;
  findNext(): void | Promise<void>;
  findPrev(): void | Promise<void>;
  clearFind(): void | Promise<void>;
  zoomIn(): void;
  zoomOut(): void;
  fitWidth(): void;
  fitPage(): void;
  /** Pages and slides count from 1. */
  goToPage?(page: number): void;
  goToSlide?(slide: number): void;
  goToSheet?(name: string): void | Promise<void>;
  /** A reference as in "B7", on the sheet that is shown. */
  scrollToCell?(cell: string): void | Promise<void>;
  copySelection?(): Promise<{ readonly status: CopyStatus }>;
  destroy(): void;
}

export type OfficeFormat = 'docx' | 'xlsx' | 'pptx';
export type CopyStatus = 'copied' | 'empty-selection' | 'too-large' | 'clipboard-unavailable' | 'clipboard-denied';

export interface OfficePosition {
  /** From 1; 0 before anything is known. */
  readonly current: number;
  readonly total: number;
  /** The name of a sheet. */
  readonly label?: string;
}

export interface OfficeCallbacks {
  onError(cause: unknown): void;
  onPosition(position: OfficePosition): void;
  /** Of the slide in front; empty when it has none. */
  onNotes(notes: string): void;
}
