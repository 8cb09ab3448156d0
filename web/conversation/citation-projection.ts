import { type CitationEnvelope, parseCitationEnvelope } from '../../contracts/citation.ts';
import {
  type CitationEntry,
  citationEvidenceIndex,
  citationIdsInText,
  citationPlaceText,
  citationTitle,
  numberCitationMarkers,
} from '../../contracts/citation-compiler.ts';
import { asRecord } from '../../contracts/common.ts';
import { i18n } from '../i18n/i18n.ts';
import { contentParts, type TranscriptEntry, type TranscriptMessage } from '../runtime/transcript.ts';

type EvidenceIndex = ReadonlyMap<string, CitationEntry>;

export interface NumberedCitation extends CitationEntry {
  /** The number of the source in the message, starting from 1. */
  readonly number: number;
}

/** What a message cites. */
export interface CitationProjection {
  readonly citations: readonly NumberedCitation[];
  /** The cited files that the agent has delivered. */
  readonly artifacts: readonly NumberedCitation[];
  readonly numbers: ReadonlyMap<string, number>;
  readonly unavailableIds: readonly string[];
}

const NO_DELIVERABLES: ReadonlySet<string> = new Set();

/** Returns the message as it was written, including what the host added for the agent. */
export function rawMessageText(message: TranscriptMessage): string {
  if (typeof message.content === 'string') return message.content;
  const texts = contentParts(message).filter(({ type }) => type === 'text');
  return texts.map(({ text = '' }) => text).join('\n');
}

export function projectCitations(
  evidenceIds: readonly string[],
  available: EvidenceIndex,
  deliverables: ReadonlySet<string> = NO_DELIVERABLES,
): CitationProjection {
  const sources = new Map<string, number>();
  const citations = evidenceIds.flatMap((id) => {
    const entry = available.get(id);
    if (!entry) return [];
    const { sourceVersionId } = entry.source;
    const number = sources.get(sourceVersionId) ?? sources.size + 1;
    sources.set(sourceVersionId, number);
    return { ...entry, number };
  });
  return {
    citations,
    artifacts: citations.filter(({ evidence }) => deliverables.has(evidence.evidenceId)),
    numbers: new Map(citations.map(({ evidence, number }) => [evidence.evidenceId, number])),
    unavailableIds: evidenceIds.filter((id) => !available.has(id)),
  };
}

/**
 * Returns the citations of every message. A message can cite the conversation's evidence and whatever tools have
 * registered before it. `available` is what a message at the end could cite.
 */
export function citationProjectionsByEntry(
  entries: readonly TranscriptEntry[],
  envelope: CitationEnvelope | null,
): { readonly byEntry: ReadonlyMap<TranscriptEntry, CitationProjection>; readonly available: EvidenceIndex } {
  const stored = envelope ? citationEvidenceIndex(envelope) : new Map<string, CitationEntry>();
  const available = new Map(stored);
  const deliverables = new Set<string>();
  const byEntry = new Map<TranscriptEntry, CitationProjection>();
  for (const entry of entries) {
    const { message } = entry;
    if (message?.role === 'toolResult') {
      const registered = registeredBy(message);
      // A source may have got its title after this result.
      for (const [id, citation] of registered.evidence) available.set(id, stored.get(id) ?? citation);
      for (const id of registered.deliverables) deliverables.add(id);
    } else if (message?.role === 'user' || message?.role === 'assistant') {
      const ids = citedIds(message);
      if (ids.length > 0) byEntry.set(entry, projectCitations(ids, available, deliverables));
    }
  }
  return { byEntry, available };
}

export function citationProjectionForText(text: string, available: EvidenceIndex): CitationProjection | undefined {
  const ids = citationIdsInText(text);
  return ids.length > 0 ? projectCitations(ids, available) : undefined;
}

/** Messages never change, but a long conversation is processed again with every new one. */
const citedByMessage = new WeakMap<TranscriptMessage, readonly string[]>();
const registeredByResult = new WeakMap<TranscriptMessage, ReturnType<typeof readRegistered>>();

export function citedIds(message: TranscriptMessage): readonly string[] {
  const ids = citedByMessage.get(message) ?? citationIdsInText(rawMessageText(message));
  citedByMessage.set(message, ids);
  return ids;
}

function registeredBy(message: TranscriptMessage) {
  const registered = registeredByResult.get(message) ?? readRegistered(message);
  registeredByResult.set(message, registered);
  return registered;
}

function readRegistered({ details }: TranscriptMessage) {
  const { citations, deliverableEvidenceIds } = asRecord(details) ?? {};
  const envelope = citations === undefined ? undefined : parseCitationEnvelope(citations);
  const ids = Array.isArray(deliverableEvidenceIds) ? deliverableEvidenceIds : [];
  return {
    evidence: envelope ? citationEvidenceIndex(envelope) : new Map<string, CitationEntry>(),
    deliverables: ids.filter((id) => typeof id === 'string'),
  };
}

/**
 * Returns a message's text for other programs, with numbers instead of citation markers and the references below it.
 */
export function copyTextWithReferences(text: string, projection: CitationProjection | undefined): string {
  if (!projection) return text;
  const numbered = numberCitationMarkers(text, projection.numbers, i18n.language);
  const references = referencesMarkdown(projection);
  return references ? `${numbered}\n\n${references}` : numbered;
}

export function referencesMarkdown({ citations }: CitationProjection): string {
  if (citations.length === 0) return '';
  const isEnglish = i18n.language === 'en-US';
  const [colon, semicolon] = isEnglish ? [': ', '; '] : ['：', '；'];
  const lines: string[] = [];
  for (const { number, source, evidence } of citations) {
    const quote = evidence.text ? `${colon}${evidence.text.replace(/\s+/g, ' ')}` : '';
    const place = citationPlaceText(evidence, i18n.language) + quote;
    // Sources are numbered in the order in which they appear, starting from 1.
    const line = lines[number - 1];
    lines[number - 1] = line
      ? `${line}${semicolon}${place}`
      : `${number}. **${citationTitle(source, i18n.language)}** — ${place}`;
  }
  return [isEnglish ? '## References' : '## 参考文献', '', ...lines].join('\n');
}
