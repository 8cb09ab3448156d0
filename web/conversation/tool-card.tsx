import { memo, useState } from 'react';
import type { JsonRecord } from '../../contracts/common.ts';
import type { MessageKey } from '../i18n/messages.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { filePreviewUrl } from '../runtime/addresses.ts';
import { versionedUrl } from '../runtime/file-versions.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import { Icon, type IconName } from '../shared/icon.tsx';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';
import { useFileVersion } from '../shared/use-file-version.ts';
import { formatSeconds, useElapsedMs } from './elapsed-time.ts';
import { ReadToolPreview } from './read-tool-preview.tsx';
import type { ToolCallView } from './tool-calls.ts';
import { toolCardOpenState } from './tool-card-state.ts';
import {
  baseName,
  displayJson,
  failureState,
  formatCount,
  imagePathsInOutput,
  isReadTool,
  omitBinaryText,
  readToolPath,
  TOOL_ARGUMENT_PREVIEW_CHARS,
  TOOL_OUTPUT_PREVIEW_CHARS,
  type ToolKind,
  toolKind,
  toolLabel,
  toolOutputText,
  toolSummary,
  truncateArgs,
  truncateMiddle,
  uncertainToolOutcome,
} from './tool-text.ts';
import { useCopying } from './use-copying.ts';

type ToolState = ToolCallView['status'] | 'unknown' | 'cancelled' | 'interrupted';

const STATE_LABELS = {
  unknown: 'conversation.tool.resultUnknown',
  cancelled: 'conversation.cancelled',
  interrupted: 'conversation.interrupted',
  preparing: 'conversation.tool.preparing',
  running: 'conversation.tool.running',
  error: 'conversation.tool.failed',
  completed: 'conversation.tool.completed',
} as const satisfies Record<ToolState, MessageKey>;
const KIND_ICONS: Record<ToolKind, IconName> = {
  command: 'command',
  task: 'task',
  map: 'map',
  file: 'file',
  write: 'write',
  tool: 'tool',
};

/** Returns the state of a call. Without a result, it is running only as long as its run is. */
export function toolState({ result, isError, status }: ToolCallView, isRunning = true): ToolState {
  const state = isError ? failureState(result) : (uncertainToolOutcome(result) ?? status);
  return !isRunning && (state === 'running' || state === 'preparing') ? 'interrupted' : state;
}

interface ToolCardProps {
  readonly tool: ToolCallView;
  readonly sessionId: string;
  /** Whether the run is still going on. */
  readonly running: boolean;
}

/** A tool call on a single line, which unfolds to show its input and output. */
export const ToolCard = memo(function ToolCard({ tool, sessionId, running }: ToolCardProps) {
  const { t } = useTranslation();
  const { id, name, args, startedAt, durationMs, argumentChars } = tool;
  const isOpen = useStoreSelector(toolCardStates, () => toolCardOpenState.get(sessionId, id) ?? false);
  const state = toolState(tool, running);
  const summary = toolSummary(args) || name;
  return (
    <div className="tool-card" data-state={state}>
      <button
        type="button"
        className="tool-header"
        data-tool-call-id={id}
        aria-expanded={isOpen}
        onClick={() => toolCardOpenState.set(sessionId, id, !isOpen)}
      >
        <Icon name="chevron" className="tool-arrow" />
        <b>{t(toolLabel(name))}</b>
        <span className="tool-summary" title={summary}>
          {summary}
        </span>
        <em>{t(state === 'preparing' ? 'conversation.tool.preparingShort' : STATE_LABELS[state])}</em>
        {state === 'preparing' && argumentChars ? (
          <small>{t('conversation.tool.argumentChars', { count: formatCount(argumentChars) })}</small>
        ) : null}
        {(startedAt !== undefined || durationMs !== undefined) && (
          <ToolDuration startedAt={state === 'running' ? startedAt : undefined} durationMs={durationMs} />
        )}
      </button>
      <span className="tool-kind" data-kind={toolKind(name)} title={t(STATE_LABELS[state])}>
        <Icon name={KIND_ICONS[toolKind(name)]} />
      </span>
      {isOpen && <ToolBody tool={tool} sessionId={sessionId} isWaiting={state === 'running'} />}
    </div>
  );
}, isSameCall);

/** The calls are collected again with every piece that arrives, but most of them haven't changed. */
function isSameCall(before: ToolCardProps, after: ToolCardProps): boolean {
  const keys = Object.keys(after.tool) as (keyof ToolCallView)[];
  return (
    before.sessionId === after.sessionId &&
    before.running === after.running &&
    keys.every((key) => before.tool[key] === after.tool[key])
  );
}

const toolCardStates = { get: () => undefined, subscribe: toolCardOpenState.subscribe };

export function ToolDuration({ startedAt, durationMs }: Pick<ToolCallView, 'startedAt' | 'durationMs'>) {
  const { t } = useTranslation();
  const elapsed = useElapsedMs(startedAt ?? null, durationMs ?? null);
  if (elapsed === null) return null;
  return <small>{t('conversation.thinkingDuration', { count: formatSeconds(elapsed) })}</small>;
}

function ToolBody({ tool, sessionId, isWaiting }: Omit<ToolCardProps, 'running'> & { isWaiting: boolean }) {
  const { t, language } = useTranslation();
  const { name, args, result } = tool;
  const output = toolOutputText(result, language);
  const readPath = isReadTool(name) ? readToolPath(args) : '';
  return (
    <div className="tool-body">
      <ToolArguments name={name} args={args} />
      {output && (
        <>
          <div className="tool-output-bar">
            <span>{t('conversation.tool.output')}</span>
            <CopyOutput output={output} />
          </div>
          <pre ref={focusWhileScrolling}>{truncateMiddle(output, TOOL_OUTPUT_PREVIEW_CHARS)}</pre>
          {imagePathsInOutput(output)
            // The file that was read has its own preview below.
            .filter((path) => !readPath || baseName(path) !== baseName(readPath))
            .map((path) => (
              <OutputImage key={path} url={filePreviewUrl(sessionId, path)} name={baseName(path)} />
            ))}
        </>
      )}
      {readPath && <ReadToolPreview sessionId={sessionId} path={readPath} />}
      {!output && !readPath && isWaiting && <p className="note">{t('conversation.tool.waiting')}</p>}
    </div>
  );
}

/** Shows nothing if the output only seems to name an image, or if the image is outside the workspace. */
function OutputImage({ url, name }: { url: string; name: string }) {
  const { t } = useTranslation();
  const version = useFileVersion(url);
  const [failed, setFailed] = useState<string>();
  if (version === undefined || failed === version) return null;
  return (
    <a href={url} target="_blank" rel="noreferrer">
      <img
        loading="lazy"
        src={versionedUrl(url, version)}
        alt={t('conversation.tool.imagePreview', { name })}
        onError={() => setFailed(version)}
      />
    </a>
  );
}

function ToolArguments({ name, args }: { name: string; args: JsonRecord }) {
  const { language } = useTranslation();
  const removed = args.oldText ?? args.old_text;
  if (name.toLowerCase() === 'edit' && typeof removed === 'string') {
    const added = args.newText ?? args.new_text;
    return (
      <div className="tool-diff">
        <pre ref={focusWhileScrolling} data-side="removed">
          {truncateMiddle(removed, TOOL_ARGUMENT_PREVIEW_CHARS)}
        </pre>
        <pre ref={focusWhileScrolling} data-side="added">
          {truncateMiddle(String(added ?? ''), TOOL_ARGUMENT_PREVIEW_CHARS)}
        </pre>
      </div>
    );
  }
  const shown = Object.entries(truncateArgs(args));
  const short = shown.filter(([, value]) => !isText(value));
  return (
    <>
      {short.length > 0 && <pre ref={focusWhileScrolling}>{displayJson(Object.fromEntries(short), language)}</pre>}
      {shown.map(
        ([key, value]) =>
          isText(value) && (
            <div key={key} className="tool-text">
              <small>{key}</small>
              <pre ref={focusWhileScrolling}>{omitBinaryText(value, language)}</pre>
            </div>
          ),
      )}
    </>
  );
}

/** Whether an argument is a script or a file's content, which is shown line by line. */
function isText(value: unknown): value is string {
  return typeof value === 'string' && value.includes('\n');
}

function CopyOutput({ output }: { output: string }) {
  const { t } = useTranslation();
  const { isCopied, copy } = useCopying();
  return (
    <button type="button" className="text-button" onClick={() => copy(output)}>
      {t(isCopied ? 'common.copied' : 'common.copy')}
    </button>
  );
}
