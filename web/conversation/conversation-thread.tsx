/*
 * Turns one conversation's settled entries and live overlay into rows, and puts status notes, a
 * spoken end notice and the composer around them. History is grouped once and memoized, and the
 * live rows are then grouped onto that result on each render. Flags derived from the live overlay
 * (active, waiting, over) decide which note appears, so that two notes don't tell the same story.
 * Retrying and continuing put a draft into the composer's store and send nothing themselves.
 * Attachments are requested here but arrive through the session store.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { messageOutcome, type RetryState } from '../../contracts/run-feedback.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { composerDraftStore } from '../runtime/composer-drafts.ts';
import type { ConversationState, LiveOverlay } from '../runtime/conversation-store.ts';
import {
  useAttachments,
  useConversationRecord,
  useConversationState,
  useHostReturn,
  useIsCompacting,
  useToolExecutions,
} from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import {
  conversationEntryKey,
  type TranscriptEntry,
  type TranscriptMessage,
  visibleMessageText,
  wasInterrupted,
} from '../runtime/transcript.ts';
import { BrandMark } from '../shared/brand-mark.tsx';
import { Button } from '../shared/button.tsx';
import { CitationManager } from './citation-manager.tsx';
import { citationProjectionForText, citationProjectionsByEntry } from './citation-projection.ts';
import { Composer } from './composer.tsx';
import { ExecutionGroup } from './execution-group.tsx';
import { LatestRows } from './latest-rows.tsx';
import type { AttachmentRecords } from './message-attachment-cards.tsx';
import { AssistantMessage, UserMessage } from './messages.tsx';
import { Syncing } from './syncing.tsx';
import { collectToolCalls } from './tool-calls.ts';
import {
  type GroupedRows,
  groupTranscriptRows,
  isReasoningDue,
  liveRows,
  transcriptRows,
  unansweredMessage,
  wasStoppedBefore,
  withPendingGroup,
} from './transcript-rows.ts';
import { useCitationEvidence } from './use-citation-evidence.ts';
import { useFollowEnd } from './use-follow-end.ts';

const WORKING_DELAY_MS = 180;

/**
 * These fallbacks live outside the component to keep one identity. A fresh [] or {} on each render
 * would invalidate the memos and callbacks that depend on entries and attachments.
 */
const NO_ATTACHMENTS: AttachmentRecords = {};
const NO_ENTRIES: ConversationState['snapshotEntries'] = [];
const NO_QUEUE: LiveOverlay['queued'] = [];

/** A conversation with its messages and activities, the current run, and the field for the next message. */
export function ConversationThread({
  sessionId,
  isLoading,
  showThinking,
  expandThinking,
  onActivate,
  onReload,
  isCovered,
}: {
  sessionId: string;
  /** Whether its history is still to come. Its user can already write. */
  isLoading: boolean;
  /**
   * Chooses between two layouts: activities drawn openly, or folded behind one working line per
   * group. It also decides which of the two waiting signs below applies.
   */
  showThinking: boolean;
  expandThinking: boolean;
  onActivate: (conversationId: string) => Promise<void>;
  /** Loads the conversation again. */
  onReload: (conversationId: string) => void;
  isCovered: boolean;
}) {
  const { t } = useTranslation();
  const session = useConversationRecord(sessionId);
  const state = useConversationState(sessionId);
  const executions = useToolExecutions(sessionId);
  const isCompacting = useIsCompacting(sessionId);
  const attachments = useAttachments(sessionId) ?? NO_ATTACHMENTS;
  const [isManagerOpen, setManagerOpen] = useState(false);
  const openManager = useCallback(() => setManagerOpen(true), []);
  const { error: attachmentError, reload: reloadAttachments } = useAttachmentList(sessionId);

  // Without a state there are no entries, but the composer is still drawn, so the user can write
  // before or without the history.
  const entries = state?.snapshotEntries ?? NO_ENTRIES;
  const live = state?.live;
  const isActive = live?.active === true;
  // Citing needs both a live session and a state marked whole. If either is missing, the evidence
  // hook gets false.
  const canCite = Boolean(session?.liveSessionId && state?.isWhole);
  // The envelope can also be replaced from outside the hook: the composer reports a new one
  // through onCitationEnvelope. Either way the citations are projected again, and with them the
  // settled rows.
  const [envelope, setEnvelope] = useCitationEvidence(sessionId, entries, canCite, isActive);

  const toolCalls = useMemo(() => collectToolCalls(entries, executions), [entries, executions]);
  const citations = useMemo(() => citationProjectionsByEntry(entries, envelope), [entries, envelope]);
  // The live overlay is deliberately no dependency here. Streamed text then leaves the settled
  // groups untouched, however long the history is.
  const settled = useMemo(
    () => groupTranscriptRows(transcriptRows(entries, toolCalls, citations.byEntry)),
    [entries, toolCalls, citations],
  );
  // The settled groups go in as the base, so live activities can continue from them. Without an
  // overlay the memoized object itself is used.
  const grouped = live ? groupTranscriptRows(liveRows(live, entries.length, toolCalls.liveOnly), settled) : settled;

  // The run is active but has no answer text, retry, outcome or compaction to show. Streamed
  // reasoning doesn't end the wait, because streamingText alone is checked.
  const isWaiting =
    live !== undefined && isActive && !live.streamingText && !live.retry && !live.outcome && !isCompacting;
  // A wait of 100 ms shows nothing, while one of 500 ms shows the sign for about its last 320 ms.
  // This avoids a flicker between quick steps.
  const isWorkingShown = useDelayed(isWaiting, WORKING_DELAY_MS);
  // Applies to the folded layout. With open activities, isBareWorking takes this role.
  const isPending = !showThinking && isWaiting;
  // isWaiting includes the check that live exists, so its start time can be read here. Until the
  // delay has passed, the plain groups are drawn.
  const rows = isPending && isWorkingShown ? withPendingGroup(grouped, live.runStartedAt) : grouped.rows;
  // Stricter than "not active": a retry, a compaction or an optimistic prompt also means that more
  // is coming, and an interruption note would be premature.
  const isOver = !isActive && !isCompacting && !live?.retry && !live?.optimisticPrompt;
  // If the last run was cancelled, that is about its own question, and not about messages that were waiting behind it.
  const unanswered = isOver && live?.outcome?.status !== 'failed' ? unansweredMessage(entries) : undefined;
  // In the open layout a sign is needed only if nothing else shows progress, so due reasoning or a
  // live tool call suppresses it.
  const isBareWorking =
    showThinking && isWaiting && isWorkingShown && !isReasoningDue(live) && toolCalls.liveOnly.length === 0;

  const viewport = useRef<HTMLDivElement>(null);
  const { streamingText, streamingThinking } = live ?? {};
  // These values change what the viewport shows. The returned function goes to the composer as
  // onSend, so that sending takes the user to the end even if they had scrolled away.
  const goToEnd = useFollowEnd(viewport, [
    isActive,
    isCompacting,
    entries,
    streamingText,
    streamingThinking,
    toolCalls,
    attachments,
    citations,
    isWaiting,
    isWorkingShown,
    unanswered,
    live?.optimisticPrompt,
  ]);

  // Depends on nothing that changes during a run, so drawRow and the messages that receive it keep
  // a stable callback. promptBefore reads the entries when the user clicks.
  const retry = useCallback(
    (message: TranscriptMessage) => {
      // An answer that was cut off by length or interrupted has a beginning worth keeping, so the
      // draft asks to continue. For other failures the original question is offered again.
      const draft =
        message.stopReason === 'length' || wasInterrupted(message)
          ? t('conversation.continueDraft')
          : promptBefore(sessionId, message);
      // Undefined means that no user message precedes the answer. Then the composer's draft is
      // left alone.
      if (draft !== undefined) composerDraftStore.hand(sessionId, draft, 'first');
    },
    [sessionId, t],
  );
  // Works like retry, but for a conversation that stops without an error. An unanswered question
  // is offered again as it was; after an assistant's message the draft asks to continue.
  const goOn = () => {
    const isQuestion = unanswered?.role === 'user';
    const draft = isQuestion ? visibleMessageText(unanswered) : t('conversation.continueDraft');
    composerDraftStore.hand(sessionId, draft, 'first');
  };

  const resourceLinks = session?.resourceLinks;
  // Streamed text isn't among the dependencies, so this function stays the same while an answer
  // grows.
  const drawRow = useCallback(
    (row: Row, isLast: boolean) => {
      // Just the last row can belong to the current run. Earlier groups get false for both flags
      // and keep their final durations even while the agent works.
      if (row.kind === 'execution') {
        return (
          <ExecutionGroup
            key={row.id}
            activities={row.activities}
            sessionId={sessionId}
            running={isActive && isLast}
            pending={isPending && isLast}
            startedAt={row.startedAt}
            showThinking={showThinking}
            expandThinking={expandThinking}
          />
        );
      }
      const { message, entry, index, streaming, unconfirmedTool, wasRetried } = row;
      // Settled messages have an entry and use the projection computed for it. A message without
      // one is projected from its present text, with the citations available so far.
      const projection = entry
        ? citations.byEntry.get(entry)
        : citationProjectionForText(visibleMessageText(message), citations.available);
      const shared = { message, sessionId, projection, resourceLinks };
      if (message.role === 'user') return <UserMessage key={index} {...shared} attachments={attachments} />;
      return (
        <AssistantMessage
          key={index}
          {...shared}
          streaming={streaming}
          unconfirmedTool={unconfirmedTool}
          wasRetried={wasRetried}
          // Pass this only where it is needed, so that other messages don't render again when a run begins or ends.
          onRetry={!isActive && !unconfirmedTool && messageOutcome(message) ? retry : undefined}
        />
      );
    },
    [sessionId, isActive, isPending, showThinking, expandThinking, citations, resourceLinks, attachments, retry],
  );

  return (
    <div className="conversation-thread">
      <div ref={viewport} className="thread-viewport">
        <div className="thread-rows">
          {isLoading ? (
            <Syncing />
          ) : (
            <>
              {rows.length === 0 &&
                // The start of an agent is an entry too.
                !entries.some(({ message }) => message) &&
                (state ? <EmptyThread /> : <MissingThread onReload={() => onReload(sessionId)} />)}
              <LatestRows rows={rows} draw={drawRow} />
              {live && (live.retry || !(unanswered || isOutcomeShown(rows))) && <RunStatus live={live} />}
              {unanswered && (
                <InterruptedNote after={unanswered} wasWaiting={wasStoppedBefore(entries)} onGoOn={goOn} />
              )}
              {isBareWorking && !live.retry && !live.outcome && (
                <ExecutionGroup
                  activities={[]}
                  sessionId={sessionId}
                  running
                  pending
                  startedAt={live.runStartedAt}
                  showThinking={false}
                  expandThinking={false}
                />
              )}
              <MissingParts names={session?.resolvedSessionPlan?.missing} />
              {isCompacting && (
                <p className="run-status" role="status">
                  <span className="beacon" />
                  {t('conversation.compacting')}
                </p>
              )}
            </>
          )}
        </div>
      </div>
      <AnswerEnd
        entries={entries}
        isActive={isActive}
        isAnswered={isOver && !live?.outcome && !unanswered && !isOutcomeShown(rows)}
      />
      <Composer
        onActivate={onActivate}
        onSend={goToEnd}
        sessionId={sessionId}
        session={session}
        streaming={isActive}
        compacting={isCompacting}
        isCovered={isCovered}
        queued={live?.queued ?? NO_QUEUE}
        attachments={attachments}
        attachmentError={attachmentError}
        onReloadAttachments={reloadAttachments}
        onCitationEnvelope={setEnvelope}
        onOpenCitationManager={openManager}
      />
      {isManagerOpen && <CitationManager sessionId={sessionId} onClose={() => setManagerOpen(false)} />}
    </div>
  );
}

/**
 * Derived from the grouping's result, so that a new kind of row there shows up as a type error
 * where rows are drawn here.
 */
type Row = GroupedRows['rows'][number];

/** Whether the failed answer already shows its own error. */
function isOutcomeShown(rows: readonly Row[]): boolean {
  // Looks at the last row alone: an old failure further up must not hide the status of a newer
  // run. With no rows, last is undefined and the result is false.
  const last = rows.at(-1);
  return last?.kind === 'message' && messageOutcome(last.message) !== undefined;
}

/**
 * Needs a loaded state without any message. If there is no state at all, MissingThread is drawn
 * instead, because an empty history can't be told from a failed load.
 */
function EmptyThread() {
  const { t } = useTranslation();
  return (
    <div className="thread-empty">
      <BrandMark />
      <h2>{t('conversation.startTitle')}</h2>
      <p>{t('conversation.startDescription')}</p>
    </div>
  );
}

/** Shown when earlier messages couldn't be loaded, so that the conversation doesn't look empty. */
function MissingThread({ onReload }: { onReload: () => void }) {
  const { t } = useTranslation();
  return (
    <div className="thread-empty thread-missing" role="alert">
      <h2>{t('app.error.loadSnapshot')}</h2>
      <Button variant="outline" onClick={onReload}>
        {t('common.retry')}
      </Button>
    </div>
  );
}

/** Says without which modules and data the agent has started. */
function MissingParts({ names = [] }: { names: readonly string[] | undefined }) {
  const { t } = useTranslation();
  // The default turns a session without a plan into an empty list, and then no paragraph is drawn.
  if (names.length === 0) return null;
  return (
    <p className="run-status" role="status">
      {t('conversation.missingParts', { names: names.join(t('common.semicolon')) })}
    </p>
  );
}

/**
 * A retry takes precedence over an outcome, since the run is still going on.
 */
function RunStatus({ live: { retry, outcome } }: { live: LiveOverlay }) {
  const { t } = useTranslation();
  // The key restarts the component for each attempt. Otherwise two attempts with equal delays
  // would share one timer, and the second would at once claim that the request had been sent.
  if (retry) return <RetryStatus key={retry.attempt} retry={retry} />;
  if (!outcome) return null;
  return (
    <p className="run-status" role="status" data-outcome={outcome.status}>
      {t(`conversation.${outcome.status}`)}
    </p>
  );
}

/** Lasts until the model begins to answer, which can take much longer than the pause before the request. */
function RetryStatus({ retry }: { retry: RetryState }) {
  const { t } = useTranslation();
  const { attempt, maxAttempts: max, delayMs, reason, errorMessage } = retry;
  // False during the pause and true after it. With a delay of 2,500 ms the text first announces 3
  // seconds, rounded up, and after 2.5 seconds says that the model has been asked. The hook must
  // stay above the early return below.
  const isAsked = useDelayed(true, delayMs);
  // These two reasons have a text of their own, without the attempt count or the waiting time.
  if (reason === 'loading' || reason === 'content') {
    return (
      <p className="run-status" role="status">
        <span className="beacon" />
        {t(reason === 'loading' ? 'conversation.failure.loading' : 'conversation.searchingRefused')}
      </p>
    );
  }
  return (
    <p className="run-status" role="status">
      <span className="beacon" />
      {isAsked
        ? t('conversation.retryAsked', { attempt, max })
        : t('conversation.retrying', { attempt, max, seconds: Math.ceil(delayMs / 1_000) })}
      <span>
        {reason === 'provider' && errorMessage ? failureText(errorMessage) : t(`conversation.failure.${reason}`)}
      </span>
    </p>
  );
}

/** Says that a run was interrupted for an unknown reason. Otherwise it would look finished. */
function InterruptedNote({
  after,
  wasWaiting,
  onGoOn,
}: {
  after: TranscriptMessage;
  wasWaiting: boolean;
  onGoOn: () => void;
}) {
  const { t } = useTranslation();
  const isQuestion = after.role === 'user';
  // There are three cases. A question that was waiting behind a stopped run is called unanswered,
  // another question interrupted, and an assistant's message interrupted work. For the last,
  // wasWaiting has no effect.
  const text = isQuestion ? 'conversation.interruptedText' : 'conversation.interruptedWork';
  return (
    <div className="outcome" data-status="interrupted" role="status">
      <strong>{t('conversation.interrupted')}</strong>
      <p>{t(isQuestion && wasWaiting ? 'conversation.unanswered' : text)}</p>
      <Button variant="outline" onClick={onGoOn}>
        {t(isQuestion ? 'conversation.prepareRetry' : 'conversation.prepareContinue')}
      </Button>
    </div>
  );
}

/** Tells screen readers that an answer is complete. Errors are announced where they are shown. */
function AnswerEnd({
  entries,
  isActive,
  isAnswered,
}: {
  entries: readonly TranscriptEntry[];
  isActive: boolean;
  isAnswered: boolean;
}) {
  const { t } = useTranslation();
  // Answers from before the conversation was opened aren't news, even if they load only now.
  const [openedAt] = useState(Date.now);
  // Once true, it stays true while the component is mounted, so the answer still counts as news
  // after the run has ended.
  const [hasRun, setRun] = useState(isActive);
  // Setting state while rendering makes React render again at once. The check on hasRun is what
  // stops this from looping.
  if (isActive && !hasRun) setRun(true);
  const last = entries.findLast(({ message }) => message);
  // For a conversation opened at 10,000, a last message from 9,000 stays silent and one from
  // 11,000 is announced, even if no run was seen here. A missing timestamp counts as 0 and so as
  // old.
  const isNews = hasRun || Number(last?.message?.timestamp ?? 0) > openedAt;
  // The status element stays in place and just its content changes, because screen readers
  // announce changes inside an existing live region. The key gives each answer a new span, so that
  // the same words count as a change.
  return (
    <p className="visually-hidden" role="status">
      {isAnswered && isNews && <span key={last && conversationEntryKey(last)}>{t('conversation.answered')}</span>}
    </p>
  );
}

/** Loads the list of files uploaded to the conversation's workspace. It arrives through the session store. */
function useAttachmentList(conversationId: string) {
  const { t } = useTranslation();
  const [error, setError] = useState('');
  const reload = useCallback(() => {
    // Clears the old error first, so that it doesn't stand beside a new attempt.
    setError('');
    // The result is ignored here; useAttachments picks up the list from the store. Failures are
    // the one thing this hook keeps.
    browserKernel.commands.session.listAttachments(conversationId).catch((cause: unknown) => {
      setError(failureText(cause, t('conversation.attachmentsUnavailable')));
    });
  }, [conversationId]);
  // Runs on mount and again for another conversation, since reload changes with the id.
  useEffect(reload, [reload]);
  // Tries again only after a failure; a list that loaded without error isn't requested again.
  useHostReturn(() => {
    if (error) reload();
  });
  return { error, reload };
}

/** Becomes true some time after the flag does, and false together with it. */
function useDelayed(flag: boolean, delay: number): boolean {
  const [isOn, setOn] = useState(false);
  useEffect(() => {
    if (!flag) return;
    const timer = setTimeout(() => setOn(true), delay);
    return () => {
      clearTimeout(timer);
      // Resets the state when the flag drops or the delay changes, so that the next wait begins
      // from zero.
      setOn(false);
    };
  }, [flag, delay]);
  // The flag is checked here too, because the cleanup above runs after rendering. Without it, one
  // render would still return true for a flag that is already false.
  return flag && isOn;
}

/** Returns the prompt to which the failed answer belongs. */
function promptBefore(conversationId: string, message: TranscriptMessage): string | undefined {
  const entries = browserKernel.stores.conversation.find(conversationId)?.snapshotEntries ?? [];
  // Compares by identity, so the message must be the very object held in the store's snapshot.
  const answer = entries.findIndex((entry) => entry.message === message);
  // With a failed answer at index 3, entries 0 to 2 are searched from the back for the nearest
  // user message. If the answer isn't found, -1 becomes 0 and the empty slice yields undefined; a
  // plain slice(0, -1) would pick an unrelated prompt.
  const prompt = entries.slice(0, Math.max(0, answer)).findLast((entry) => entry.message?.role === 'user');
  return prompt && visibleMessageText(prompt.message);
}
