/*
 * Shows the report on one source of earlier data and turns the user's choices into decisions. Some
 * concern the source as a whole, others a single piece of private state listed in
 * `prepared.issues`. Either way the user confirms first, and `onDecide` then receives an address
 * and a record. The record carries the item's revision and a digest, which tie the decision to the
 * state that the user saw. Nothing is sent from here directly.
 */
import type { JsonRecord } from '../../contracts/common.ts';
import type { MigrationDecision, MigrationItem } from '../../contracts/workspace-migration.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { JsonText } from './json-text.tsx';

/** What the host found in one source of earlier data, as far as the user needs it for a decision. */
export interface SourceReportAnswer {
  readonly item: MigrationItem;
  /**
   * Accompanies decisions about the whole source. Decisions about private state carry
   * `prepared.sourceDigest` under the same field name instead, so the two must not be mixed up.
   */
  readonly reportDigest: string;
  readonly sources: readonly JsonRecord[];
  readonly observations: readonly JsonRecord[];
  /**
   * While this is null, no issues are listed and `decidePrivate` does nothing.
   */
  readonly prepared: {
    readonly sourceDigest: string;
    readonly issues: readonly PrivateStateIssue[];
    readonly notes?: readonly JsonRecord[];
  } | null;
  /**
   * Appears above the actions and doesn't hide the rest of the report.
   */
  readonly reportError: string | null;
}

/** Private state that can't be assigned to a conversation with certainty. */
interface PrivateStateIssue {
  /**
   * Names the issue in the decision and is its key in the list, so it must be unique within a
   * report.
   */
  readonly sourceId: string;
  readonly file: string;
  readonly key: string;
  readonly reason: string;
  /**
   * A single candidate can be bound. With none or several, isolating is the one choice offered.
   */
  readonly candidates: readonly string[];
}

/**
 * `labelKey` is the text of the button, and `intentKey` describes the action within the
 * confirmation question.
 */
const SOURCE_ACTIONS = [
  { action: 'retry', labelKey: 'workspaceFlow.retrySource', intentKey: 'workspaceFlow.retrySource' },
  { action: 'reprepare', labelKey: 'workspaceFlow.reprepare', intentKey: 'workspaceFlow.reprepareSourceIntent' },
  { action: 'isolate', labelKey: 'workspaceFlow.isolateSource', intentKey: 'workspaceFlow.isolateSourceIntent' },
] as const;
/**
 * Looked up by action, so a new entry in `SOURCE_ACTIONS` needs one here too.
 */
const VARIANTS = { retry: 'primary', reprepare: 'outline', isolate: 'quiet' } as const;

export function SourceReport({
  report: { item, reportDigest, sources, observations, prepared, reportError },
  isBusy,
  isPassing,
  onDecide,
}: {
  report: SourceReportAnswer;
  isBusy: boolean;
  /** Whether the source is just being taken over, so that a decision would only interrupt that. */
  isPassing: boolean;
  /** Receives the address to send the decision to, and the decision. */
  onDecide: (address: string, decision: JsonRecord) => void;
}) {
  const { t } = useTranslation();
  // The revision goes out as `expectedRevision`, the one on which the user based the decision.
  const { id: itemId, path, revision: expectedRevision, workspaceId } = item;

  function decide({ action, intentKey }: (typeof SOURCE_ACTIONS)[number]) {
    if (!window.confirm(t('workspaceFlow.confirmSource', { action: t(intentKey), path }))) return;
    onDecide('/api/migration/resolve', { itemId, expectedRevision, reportDigest, action });
  }

  function decidePrivate(
    { sourceId }: PrivateStateIssue,
    action: MigrationDecision['action'],
    conversationId: string | null,
  ) {
    // Any action other than `isolate` asks the question about binding. The callers below pass only
    // `bind` and `isolate`, the latter with null as the conversation.
    const question = action === 'isolate' ? 'workspaceFlow.confirmPrivateIsolate' : 'workspaceFlow.confirmPrivateBind';
    // The address needs the workspace's id and the record needs the digest from `prepared`. Both
    // are checked before the question, so that the user isn't asked to confirm something that
    // can't be sent.
    if (!prepared || !workspaceId || !window.confirm(t(question))) return;
    // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
    onDecide(`/api/workspaces/${encodeURIComponent(workspaceId)}/migration/resolve`, {
      sourceId,
      action,
      conversationId,
      expectedRevision,
      reportDigest: prepared.sourceDigest,
    });
  }

  // The stage and `isPassing` control the three source actions only. The private issues depend on
  // `prepared` alone and stay visible in either case.
  return (
    <section ref={showSection} className="diagnostics-section">
      <h3>{t('workspaceFlow.sourceReport')}</h3>
      <code>{path}</code>
      {reportError && <p className="alert">{failureText(reportError)}</p>}
      {/* A source that has become a workspace needs no more decisions. */}
      {isPassing && <p>{t('workspaceFlow.beingTakenOver')}</p>}
      {item.stage !== 'published' && !isPassing && (
        <div className="diagnostics-actions">
          {SOURCE_ACTIONS.map((choice) => (
            <Button
              key={choice.action}
              variant={VARIANTS[choice.action]}
              disabled={isBusy}
              onClick={() => decide(choice)}
            >
              {t(choice.labelKey)}
            </Button>
          ))}
        </div>
      )}
      {prepared && prepared.issues.length > 0 && (
        <ul className="settings-card">
          {prepared.issues.map((issue) => (
            <PrivateIssue
              key={issue.sourceId}
              issue={issue}
              isBusy={isBusy}
              onBind={(candidate) => decidePrivate(issue, 'bind', candidate)}
              onIsolate={() => decidePrivate(issue, 'isolate', null)}
            />
          ))}
        </ul>
      )}
      <JsonText value={{ digest: reportDigest, sources, observations, notes: prepared?.notes }} />
    </section>
  );
}

/** The report opens below all the sources, and there may be hundreds of them. */
function showSection(section: HTMLElement | null): void {
  // React calls this on mounting, and with null on unmounting. Since the function is the same in
  // every render, later renders don't call it again. An inline function as `ref` would run after
  // each render and pull the page back here.
  section?.scrollIntoView({ block: 'start' });
}

function PrivateIssue({
  issue: { file, key, reason, candidates },
  isBusy,
  onBind,
  onIsolate,
}: {
  issue: PrivateStateIssue;
  isBusy: boolean;
  onBind: (candidate: string) => void;
  onIsolate: () => void;
}) {
  const { t } = useTranslation();
  // Separates a unique candidate from the other cases. `['c1']` leaves `others` empty, so binding
  // is offered. `['c1', 'c2']` leaves one other, and an empty list gives no candidate, so neither
  // shows that button.
  const [candidate, ...others] = candidates;
  return (
    <li className="diagnostics-item">
      <b>
        {file} · {key}
      </b>
      <p>{failureText(reason)}</p>
      <small>
        {t('workspaceFlow.privateCandidates')}
        {t('common.colon')}
        {candidates.join(', ') || t('workspaceFlow.noEvidence')}
      </small>
      <div className="diagnostics-actions">
        {candidate && others.length === 0 && (
          <Button variant="outline" disabled={isBusy} onClick={() => onBind(candidate)}>
            {t('workspaceFlow.bindUnique')}
          </Button>
        )}
        <Button variant="quiet" disabled={isBusy} onClick={onIsolate}>
          {t('workspaceFlow.isolatePrivate')}
        </Button>
      </div>
    </li>
  );
}
