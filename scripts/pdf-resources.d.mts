/*
 * Lets TypeScript code type-check its use of a Vite plugin factory that takes no options.
 */
import type { Plugin } from 'vite';

export declare function pdfResources(): Plugin;
