import { createContext, useContext } from 'react';
import type { DocumentOpenRequest } from './documents.ts';

/** The two ways for a view to open something outside itself. */

/** `onFailure` lets the caller show why the document couldn't be opened. Without it, the workbench does. */
type OpenDocument = (request: DocumentOpenRequest, onFailure?: (cause: unknown) => void) => void;

export const DocumentOpenerContext = createContext<OpenDocument>(() => {
  throw new Error('Document opener is unavailable');
});

export function useDocumentOpener(): OpenDocument {
  return useContext(DocumentOpenerContext);
}

type OpenCitation = (conversationId: string, evidenceIds: readonly string[]) => void;

export const CitationOpenerContext = createContext<OpenCitation>(() => undefined);

export function useCitationOpener(): OpenCitation {
  return useContext(CitationOpenerContext);
}
