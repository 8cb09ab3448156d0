import {
  type KeyboardEvent,
  memo,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import { failureText } from '../i18n/failure-text.ts';
import { composedKey } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { composerDraftStore } from '../runtime/composer-drafts.ts';
import type { QueuedPrompt } from '../runtime/conversation-store.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { canvasContextStore, mapContextStore } from '../runtime/message-contexts.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStore } from '../runtime/use-store.ts';
import { Alert } from '../shared/alert.tsx';
import { Button, IconButton } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { isInputMethodKey } from '../shared/key-guard.ts';
import { BackgroundPrograms } from './background-programs.tsx';
import { CitationPicker, useCitationInsert } from './citation-picker.tsx';
import { ContextUsageRing } from './context-usage-ring.tsx';
import type { AttachmentRecords } from './message-attachment-cards.tsx';
import { AgentQueue, QueuedPrompts } from './prompt-queues.tsx';
import { SelectedContent } from './selected-content.tsx';
import { resumeSubmission, sendableId, setSubmissionError, submitMessage, useSubmission } from './submissions.ts';
import { UploadedFilesLibrary } from './uploaded-files-library.tsx';
import { useAttachmentUpload } from './use-attachment-upload.ts';
import { useFileIntake } from './use-file-intake.ts';

const MAXIMUM_HEIGHT = 200;
/** To find its direction, browsers go through the whole text at each change. */
const LONGEST_EXAMINED = 20_000;

interface ComposerProps {
  /**
   * The conversation's id, as in all of the page's properties with this name. The live session's id is called
   * `liveSessionId`.
   */
  readonly sessionId: string;
  readonly session: ConversationView | undefined;
  readonly streaming: boolean;
  readonly compacting: boolean;
  /** Whether something is in front of the whole conversation. */
  readonly isCovered: boolean;
  readonly queued: readonly QueuedPrompt[];
  readonly attachments: AttachmentRecords;
  readonly attachmentError: string;
  /** Starts the conversation's agent. */
  onActivate(conversationId: string): Promise<void>;
  /** Called when the user sends something. */
  onSend(): void;
  onReloadAttachments(): void;
  onCitationEnvelope(envelope: CitationEnvelope): void;
  onOpenCitationManager(): void;
}

/**
 * The field where users write, with attachments and queued messages. It is memoized, so that a growing answer doesn't
 * render it again.
 */
export const Composer = memo(function Composer(props: ComposerProps) {
  const { sessionId, session, streaming, compacting, isCovered, attachments } = props;
  const { t } = useTranslation();
  const { step, error } = useSubmission(sessionId);
  const setError = useCallback((text: string) => setSubmissionError(sessionId, text), [sessionId]);
  const field = useRef<HTMLTextAreaElement>(null);
  const draft = useSyncExternalStore(composerDraftStore.subscribe, () => composerDraftStore.getMessage(sessionId));
  const maps = useSyncExternalStore(mapContextStore.subscribe, () => mapContextStore.get(sessionId));
  const canvases = useSyncExternalStore(canvasContextStore.subscribe, () => canvasContextStore.get(sessionId));
  const upload = useAttachmentUpload(sessionId, setError);
  const citation = useCitationInsert(sessionId, setError, props.onCitationEnvelope);

  const { pasteFiles, isDropTarget, dropHandlers } = useFileIntake(upload);
  const { pending } = upload;
  const hasContent =
    draft.trim() !== '' || pending.some((entry) => sendableId(entry)) || maps.length > 0 || canvases.length > 0;
  const isUploading = pending.some(({ status }) => status === 'uploading');
  // Agents also compact by themselves, in the middle of a sentence. Only sending has to wait for that.
  const isFree = session !== undefined && step === null;
  const isHeldUp = compacting || isUploading;
  const canSend = isFree && !isHeldUp && hasContent;
  const [isWished, wish] = useWish(canSend, send, () =>
    JSON.stringify([draft, pending.map(({ localId, status }) => [localId, status === 'error']), maps, canvases]),
  );

  // React would also write a controlled field's text into the page with every letter, and then each counts as a step of
  // its own when the user takes them back.
  useLayoutEffect(() => {
    if (!field.current || field.current.value === draft) return;
    field.current.value = draft;
    forgetSteps(field.current);
  }, [draft]);
  useCursor(field, sessionId, draft);
  useLayoutEffect(() => fitHeight(field.current), [draft]);
  useEffect(() => {
    if (!field.current) return;
    // Beside an open canvas, the same text needs more lines.
    const observer = new ResizeObserver(() => fitHeight(field.current));
    observer.observe(field.current);
    return () => observer.disconnect();
  }, []);

  useEffect(() => resumeSubmission(sessionId), []);
  // Users open a conversation to write in it, or to go on where they were.
  useEffect(() => {
    focusField(field.current);
    if (document.activeElement === field.current) field.current?.setSelectionRange(draft.length, draft.length);
  }, []);
  // The field loses the focus while something is in front of it, so give it back.
  useEffect(() => {
    if (!isCovered && document.activeElement === document.body) focusField(field.current);
  }, [isCovered]);

  function send() {
    if (isFree && isHeldUp && (hasContent || isUploading)) wish();
    if (!canSend) return;
    props.onSend();
    void submitMessage(sessionId, streaming ? 'steer' : 'prompt', props.onActivate);
  }

  function write(next: string) {
    composerDraftStore.setMessage(sessionId, next);
    citation.draftChanged(next);
  }

  function sendOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || isInputMethodKey(event.nativeEvent)) return;
    event.preventDefault();
    send();
  }

  function leavePickerOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !citation.isOpen || isInputMethodKey(event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
    leavePicker();
  }

  function leavePicker() {
    citation.close();
    field.current?.focus();
  }

  return (
    <div className="composer-area">
      <BackgroundPrograms session={session} />
      <AgentQueue queue={session?.piQueue} />
      <QueuedPrompts sessionId={sessionId} queued={props.queued} attachments={attachments} />
      <UploadedFilesLibrary
        sessionId={sessionId}
        attachments={attachments}
        selectedIds={new Set(pending.flatMap(({ attachment }) => attachment?.id ?? []))}
        error={props.attachmentError}
        onReload={props.onReloadAttachments}
        onReuse={upload.reuseAttachment}
      />
      <form
        className="composer"
        data-drop-target={isDropTarget}
        {...dropHandlers}
        onSubmit={(event) => {
          event.preventDefault();
          send();
          focusField(field.current);
        }}
        onKeyDown={leavePickerOnEscape}
      >
        <SelectedContent sessionId={sessionId} upload={upload} maps={maps} canvases={canvases} />
        <textarea
          ref={field}
          dir={draft.length < LONGEST_EXAMINED ? 'auto' : undefined}
          rows={1}
          aria-label={t('conversation.messageInput')}
          placeholder={t(streaming ? 'conversation.steerPlaceholder' : 'conversation.promptPlaceholder')}
          onChange={({ target }) => write(target.value)}
          onKeyDown={sendOnEnter}
          onPaste={pasteFiles}
        />
        {citation.isOpen && (
          <CitationPicker
            sessionId={sessionId}
            insert={citation}
            onClose={leavePicker}
            onChoose={(candidate) => {
              const { text, end } = citation.insert(draft, candidate);
              composerDraftStore.setMessage(sessionId, text);
              composerDraftStore.goOn(sessionId, end);
            }}
          />
        )}
        <div className="composer-rail">
          <AttachButton onFiles={(files) => void upload.addAttachments(files, 'picker')} />
          <IconButton
            icon="citation"
            label={t('conversation.openCitationManager')}
            title={t('conversation.citationManager')}
            onClick={props.onOpenCitationManager}
          />
          {session && <ContextUsageRing session={session} />}
          {session?.record && session.record.plan?.source !== 'created' && (
            <PlanBadge source={session.record.plan?.source ?? 'missing'} />
          )}
          <StartStep step={isWished ? 'sending' : step} />
          <SendControls
            {...{ sessionId, streaming, compacting, canSend, setError }}
            onAborted={() => field.current?.focus()}
          />
        </div>
      </form>
      <Alert>{error}</Alert>
    </div>
  );
});

/**
 * Remembers that the user wants to send the message, and sends it as soon as that is possible. Whoever changes it
 * meanwhile has more to say, and whoever leaves the conversation has sent nothing.
 */
function useWish(canSend: boolean, send: () => void, identify: () => string): [isWished: boolean, wish: () => void] {
  const [wished, setWished] = useState<string>();
  const isWished = wished !== undefined && wished === identify();
  useEffect(() => {
    if (wished === undefined || (isWished && !canSend)) return;
    setWished(undefined);
    if (isWished) send();
  });
  return [isWished, () => setWished(identify())];
}

/**
 * Keeps the cursor in its place when the page adds to the text while the user is writing, and moves it only where the
 * user is to go on.
 */
function useCursor(field: RefObject<HTMLTextAreaElement | null>, conversationId: string, draft: string): void {
  const former = useRef(0);
  useLayoutEffect(
    () =>
      composerDraftStore.subscribe(() => {
        former.current = field.current?.selectionEnd ?? 0;
      }),
    [],
  );
  useLayoutEffect(() => {
    const { current } = field;
    const isMoved = current === document.activeElement && current?.selectionEnd !== former.current;
    if (isMoved) current?.setSelectionRange(former.current, former.current);
  }, [draft]);

  const cursor = useStore(composerDraftStore.cursor);
  const [first] = useState(cursor);
  useLayoutEffect(() => {
    if (!cursor || cursor === first || cursor.conversationId !== conversationId) return;
    // Behind a dialog, nobody would see what they write and send.
    if (document.querySelector('.modal-overlay')) return;
    field.current?.focus();
    field.current?.setSelectionRange(cursor.position, cursor.position);
  }, [cursor]);
}

/**
 * Steps from before the page changed the text don't fit it any more. Whoever took them back and wanted them again would
 * get pieces of messages that they have sent, in place of what they are writing. Browsers forget the steps of a field
 * that is taken out of the page. On touch screens that would close the keyboard, which can't take back steps anyway.
 */
function forgetSteps(field: HTMLElement): void {
  if (!matchMedia('(hover: hover)').matches) return;
  const isFocused = document.activeElement === field;
  field.replaceWith(field);
  if (isFocused) field.focus({ preventScroll: true });
}

function fitHeight(field: HTMLElement | null): void {
  if (!field) return;
  field.style.height = 'auto';
  field.style.height = `${Math.min(MAXIMUM_HEIGHT, field.scrollHeight)}px`;
}

/**
 * Focuses the field, except where that would disturb. On touch screens it would bring up the keyboard, and users who
 * are typing elsewhere, such as in the search, should stay there. Fields in dialogs don't count: an open dialog keeps
 * the focus anyway, and the one that created this conversation is closing.
 */
function focusField(field: HTMLElement | null): void {
  const isWriting = document.activeElement?.matches(':is(input, textarea):not([role="dialog"] *)');
  if (!isWriting && matchMedia('(hover: hover)').matches) field?.focus({ preventScroll: true });
}

/** Leads the user to the end of their message, unless that would bring up a keyboard on the screen. */
export function goOnWriting(conversationId: string): void {
  if (!matchMedia('(hover: hover)').matches) return;
  composerDraftStore.goOn(conversationId, composerDraftStore.getMessage(conversationId).length);
}

function AttachButton({ onFiles }: { onFiles: (files: readonly File[]) => void }) {
  const { t } = useTranslation();
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton icon="plus" label={t('conversation.addAttachment')} onClick={() => input.current?.click()} />
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])]);
          // Allow choosing the same file again.
          target.value = '';
        }}
      />
    </>
  );
}

/**
 * Shows where the tools and instructions of an older conversation come from. Newer ones keep those that they were
 * created with.
 */
function PlanBadge({ source }: { source: string }) {
  const { t } = useTranslation();
  return (
    <span className="plan-badge" title={t(composedKey(`workspaceFlow.planSource.${source}`))}>
      {t('conversation.configuration')}
    </span>
  );
}

function StartStep({ step }: Pick<ReturnType<typeof useSubmission>, 'step'>) {
  const { t } = useTranslation();
  if (!step) return null;
  return (
    <span className="note" role="status">
      {t(step === 'activating' ? 'workspaceFlow.activating' : 'conversation.sending')}
    </span>
  );
}

function SendControls({
  sessionId,
  streaming,
  compacting,
  canSend,
  setError,
  onAborted,
}: Pick<ComposerProps, 'sessionId' | 'streaming' | 'compacting'> & {
  canSend: boolean;
  setError: (error: string) => void;
  /** Lets the caller move the focus, because the button disappears with the run. */
  onAborted: () => void;
}) {
  const { t } = useTranslation();
  if (compacting) {
    return (
      <span className="send-controls note" role="status">
        {t('conversation.compacting')}
      </span>
    );
  }
  // Different keys make these separate buttons, so that a double click on "send" doesn't also press "stop".
  if (!streaming) {
    return (
      <span className="send-controls">
        <Button
          key="send"
          type="submit"
          className="send-button"
          aria-label={t('conversation.send')}
          disabled={!canSend}
        >
          <Icon name="send" />
        </Button>
      </span>
    );
  }
  function abort() {
    onAborted();
    browserKernel.commands.agent.abort(sessionId).catch((cause: unknown) => {
      setError(failureText(cause, t('conversation.sendFailed')));
    });
  }
  return (
    <span className="send-controls">
      <Button key="stop" variant="quiet" title={t('conversation.abort')} onClick={abort}>
        {t('conversation.abortShort')}
      </Button>
      <Button key="steer" type="submit" aria-label={t('conversation.sendSteer')} disabled={!canSend}>
        <Icon name="send" />
        {t('conversation.sendSteer')}
      </Button>
    </span>
  );
}
