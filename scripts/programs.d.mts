export declare function programFile(
  name: 'python' | 'browser' | 'ffmpeg' | 'font' | 'pdftotext' | 'openssl',
): string | undefined;
