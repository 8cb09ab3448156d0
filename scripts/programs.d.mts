/**
 * Types the program lookup for TypeScript callers, who must handle undefined, as when `pdftotext`
 * isn't on the search path.
 */
export declare function programFile(
  name: 'python' | 'browser' | 'ffmpeg' | 'font' | 'dialogs' | 'pdftotext' | 'openssl',
): string | undefined;
