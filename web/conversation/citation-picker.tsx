/*
 * Lets the user put a citation into a draft by typing a command. The hook watches the draft, opens
 * the list when the command appears, loads the first page of evidence and replaces the command
 * with a marker for the chosen candidate. The picker draws that list and reports what is chosen or
 * closed. The owner connects the two: it passes each draft to `draftChanged`, and calls `insert`
 * with the choice.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import { citationEvidenceIndex, citationLocatorText, citationTitle } from '../../contracts/citation-compiler.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useConversationRecord, useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { IconButton } from '../shared/button.tsx';
import { ConversationNeeded } from '../shared/conversation-starter.tsx';
import { useCitationOpener } from '../shared/openers.ts';

/** What the user types to insert a citation. In a path, it is just a part of that. */
const TRIGGER = /(?<![\w./:-])\/cite(?![\w/-]|\.\w)/;
/**
 * A list of exactly this length is taken as a first page with more behind it, and the picker then
 * shows a note.
 */
const PAGE_SIZE = 200;

interface Candidate {
  readonly evidenceId: string;
  readonly title: string;
  readonly position: string;
  readonly quote: string | undefined;
}

interface CitationInsert {
  readonly isOpen: boolean;
  readonly isLoading: boolean;
  readonly candidates: readonly Candidate[];
  /** Call this after every change to the draft. */
  draftChanged(draft: string): void;
  close(): void;
  /** Returns the draft with the citation in place of what the user typed, and where the citation ends. */
  insert(draft: string, candidate: Candidate): { readonly text: string; readonly end: number };
}

/** Offers the conversation's evidence as soon as the user asks for it in the draft. */
export function useCitationInsert(
  conversationId: string,
  setError: (error: string) => void,
  onCitationEnvelope: (envelope: CitationEnvelope) => void,
): CitationInsert {
  const { t, language } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Undefined while the list loads or waits for the conversation to run, and null once loading has
  // failed. The two effects below rely on this difference.
  const [envelope, setEnvelope] = useState<CitationEnvelope | null>();
  /** Whoever closes the list while its word is still there doesn't want it. */
  const isRefused = useRef(false);
  // Belongs to the latest listing. The cleanup reads the ref when the component goes, so it aborts
  // that one and not the first.
  const listing = useRef(new AbortController());
  useEffect(() => () => listing.current.abort(), []);
  const isLive = Boolean(useConversationRecord(conversationId)?.liveSessionId);
  // As an effect event this sees the current `isOpen` and `envelope`, although the effect runs
  // only when `isLive` changes. It fetches the list for a user who opened it before the
  // conversation was running.
  const openAgain = useEffectEvent(() => {
    if (isOpen && envelope === undefined) void open();
  });
  useEffect(() => {
    if (isLive) openAgain();
  }, [isLive]);
  // Only a failed list is fetched again. One that is still waiting is left to the effect above.
  useHostReturn(() => {
    if (isOpen && envelope === null) void open();
  });

  async function open() {
    // Aborting first makes an earlier listing give up its result, so that it can't overwrite this
    // one.
    listing.current.abort();
    listing.current = new AbortController();
    const { signal } = listing.current;
    setOpen(true);
    setEnvelope(undefined);
    setError('');
    // The list is open by now and its envelope undefined, which is the state that `openAgain`
    // looks for once the conversation is live.
    if (!isLive) return;
    try {
      const page = await browserKernel.commands.citation.list(conversationId, { offset: 0, signal });
      if (!signal.aborted) setEnvelope(page);
    } catch (cause) {
      // An aborted request fails too, but a newer listing or the end of the component caused that,
      // so it isn't reported.
      if (signal.aborted) return;
      setEnvelope(null);
      setError(failureText(cause, t('conversation.citationUnavailable')));
    }
  }

  const entries = envelope ? [...citationEvidenceIndex(envelope).values()] : [];
  return {
    isOpen,
    isLoading: envelope === undefined,
    candidates: entries.map(({ source, evidence }) => ({
      evidenceId: evidence.evidenceId,
      title: citationTitle(source, language),
      position: citationLocatorText(evidence.locator, language),
      quote: evidence.text,
    })),
    draftChanged(draft) {
      // `see /cite` matches, but `docs/cite`, `/cited` and `/cite.md` don't. A full stop at the
      // end of a sentence is allowed. The pattern has no `g` flag, so testing it keeps no position
      // between calls.
      const isWanted = TRIGGER.test(draft);
      if (isWanted && !isOpen && !isRefused.current) void open();
      else if (!isWanted) {
        // Once the command is gone from the draft, a refusal no longer counts, and typing it again
        // opens the list.
        isRefused.current = false;
        setOpen(false);
      }
    },
    // Remembers the refusal, because the command is still in the draft and the next letter typed
    // would otherwise open the list again.
    close() {
      isRefused.current = true;
      setOpen(false);
    },
    insert(draft, { evidenceId }) {
      // The evidence is handed over before the draft gets its marker, so the owner can already
      // know the id when it receives the new text.
      if (envelope) onCitationEnvelope(envelope);
      setOpen(false);
      const marker = `[[cite:${evidenceId}]]`;
      const text = draft.replace(TRIGGER, marker);
      // The position is searched in the old draft, where the marker will begin. In `As in /cite
      // here` that is 6, and `[[cite:e1]]` has 11 letters, so the citation ends at 17.
      return { text, end: Math.max(0, draft.search(TRIGGER)) + marker.length };
    },
  };
}

/**
 * Each candidate has two buttons side by side, one that chooses it and one that opens its evidence
 * and leaves the draft as it is.
 */
export function CitationPicker({
  sessionId,
  insert: { isLoading, candidates },
  onChoose,
  onClose,
}: {
  sessionId: string;
  insert: CitationInsert;
  onChoose: (candidate: Candidate) => void;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const openCitation = useCitationOpener();
  // Separates the two reasons for an empty list: the conversation must be started first, or it
  // runs and the evidence is loading or there is none.
  const isLive = Boolean(useConversationRecord(sessionId)?.liveSessionId);
  return (
    <div className="citation-picker" role="listbox" aria-label={t('conversation.chooseCitation')}>
      <header>
        <strong>{t('conversation.insertCitation')}</strong>
        <IconButton icon="close" label={t('conversation.closeCitationPicker')} onClick={onClose} />
      </header>
      {candidates.length === PAGE_SIZE && <p className="note">{t('citation.firstPage')}</p>}
      {!isLive && <ConversationNeeded conversationId={sessionId} text={t('citation.waits')} />}
      {isLive && candidates.length === 0 && (
        <p className="note" role="status">
          {t(isLoading ? 'conversation.loadingCitations' : 'conversation.noInsertableCitation')}
        </p>
      )}
      {candidates.map((candidate) => (
        <div key={candidate.evidenceId}>
          <button type="button" role="option" aria-selected="false" onClick={() => onChoose(candidate)}>
            <b>{candidate.title}</b>
            <small>{candidate.position}</small>
            {candidate.quote && <span>{candidate.quote}</span>}
          </button>
          <button type="button" className="text-button" onClick={() => openCitation(sessionId, [candidate.evidenceId])}>
            {t('citation.view')}
          </button>
        </div>
      ))}
    </div>
  );
}
