/** What an open Office document can do. Operations that its format doesn't support are absent. */
export interface OfficeViewerHandle {
  readonly format: OfficeFormat;
  /** Marks the matches and returns how many there are. */
  findText(query: string): number | Promise<number>;
  /** Marks cited words, first those below the heading of their section, and returns how many there are. */
  findQuote?(words: string, section: string): Promise<number>;
  findNext(): void | Promise<void>;
  findPrev(): void | Promise<void>;
  clearFind(): void | Promise<void>;
  zoomIn(): void;
  zoomOut(): void;
  fitWidth(): void;
  fitPage(): void;
  /** Pages and slides count from 1. */
  goToPage?(page: number): void;
  /** Marks the heading of a section, and returns whether there is one. */
  goToSection?(section: string): boolean;
  goToSlide?(slide: number): void;
  goToSheet?(name: string): void | Promise<void>;
  /** Takes a reference such as "B7" on the current sheet. */
  scrollToCell?(cell: string): void | Promise<void>;
  copySelection?(): Promise<{ readonly status: CopyStatus }>;
  destroy(): void;
}

export type OfficeFormat = 'docx' | 'xlsx' | 'pptx';
export type CopyStatus = 'copied' | 'empty-selection' | 'too-large' | 'clipboard-unavailable' | 'clipboard-denied';

export interface OfficePosition {
  /** Counts from 1. It is 0 until the position is known. */
  readonly current: number;
  readonly total: number;
  /** The name of a sheet. */
  readonly label?: string;
}

export interface OfficeCallbacks {
  onError(cause: unknown): void;
  onPosition(position: OfficePosition): void;
  /** Receives the notes of the current slide, or an empty text. */
  onNotes(notes: string): void;
}
