import { createContext, useContext } from 'react';
import type { DocumentOpenRequest } from './documents.ts';

/** The two ways in which a view, wherever it stands, opens something outside of itself. */

type OpenDocument = (request: DocumentOpenRequest) => void;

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
