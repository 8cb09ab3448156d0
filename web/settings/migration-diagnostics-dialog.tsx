/*
 * Shows the state of the data migration, the sources it found and a workspace's runtime, and sends
 * the user's decisions about them to the host. Requests started here run through `attempt`, which
 * keeps the busy flag and the error line. `load` fetches the state and then brings the rest of the
 * page up to date; decisions, recoveries and closed conversations are followed by another `load`,
 * so the dialog shows what the host answers and not what it assumes. A report is read separately,
 * when somebody inspects a source.
 */
import { useEffect, useState } from 'react';
import type { JsonRecord } from '../../contracts/common.ts';
import { isBeingTakenOver, type WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import type { MigrationInventory, MigrationItem, MigrationStatus } from '../../contracts/workspace-migration.ts';
import { desktopAdapter } from '../desktop/desktop-adapter.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { hindranceOf } from '../runtime/host-client.ts';
import { randomUuid } from '../runtime/identity.ts';
import { useHostReturn, useRuntimeState, useSessionState } from '../runtime/kernel-hooks.ts';
import { browserKernel, probeHostHealth } from '../runtime/page.ts';
import { FailureLine } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { afterLastRun } from '../shared/last-run.ts';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { JsonText } from './json-text.tsx';
import { SourceReport, type SourceReportAnswer } from './source-report.tsx';
import { type RuntimeDiagnostics, WorkspaceRuntime } from './workspace-runtime.tsx';

interface DiagnosticsProps {
  /**
   * Also called with false by the dialog itself, once the source it was opened for is gone from
   * the inventory.
   */
  readonly onOpenChange: (open: boolean) => void;
  /** Without a workspace, everything that was found is shown. */
  readonly workspace: WorkspaceIndexEntry | undefined;
}

/**
 * The inventory can be null. The dialog then shows no sources, and doesn't conclude that a source
 * has been settled.
 */
type StatusAnswer = MigrationStatus & { readonly inventory: MigrationInventory | null };

/**
 * Shows what the host knows about data from earlier versions and about the agent that runs in a workspace, with ways
 * out if either is stuck. It also works while the host refuses everything else.
 */
export function MigrationDiagnosticsDialog({ open, ...props }: DiagnosticsProps & { open: boolean }) {
  // Closing unmounts the content and so drops its status, report and error. The key does the same
  // when another workspace is passed in, which also makes the first load run again.
  return open ? <Diagnostics key={props.workspace?.id} {...props} /> : null;
}

function Diagnostics({ onOpenChange, workspace: opened }: DiagnosticsProps) {
  const { t } = useTranslation();
  const { workspaces } = useSessionState();
  const { health } = useRuntimeState();
  // Decisions made here change the workspace, so follow the index.
  const workspace = workspaces.find(({ id }) => id === opened?.id) ?? opened;
  const [status, setStatus] = useState<StatusAnswer>();
  const [runtime, setRuntime] = useState<RuntimeDiagnostics>();
  const [report, setReport] = useState<SourceReportAnswer>();
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  const { session, platform } = browserKernel.commands;
  // Undefined without a workspace, which also switches off everything about the runtime below. The
  // id is encoded so that a slash in it can't add a path segment.
  const path = workspace && `/api/workspaces/${encodeURIComponent(workspace.id)}`;

  useEffect(() => {
    void attempt(load);
  }, []);
  // Loads again only if an error is on display. Otherwise what was loaded stays as it is.
  useHostReturn(() => {
    if (error) void attempt(load);
  });

  // Turns a rejection of `work` into the error line instead of passing it on, which is why callers
  // can discard the promise. Starting new work clears the previous error.
  async function attempt(work: () => Promise<unknown>) {
    setBusy(true);
    setError('');
    try {
      await work();
    } catch (cause) {
      setError(failureText(cause));
    } finally {
      setBusy(false);
    }
  }

  async function load() {
    const answer = await session.migration<StatusAnswer>();
    // Set before the requests that follow, so the status is visible even if one of them fails.
    setStatus(answer);
    // The host drops sources that have been settled, such as a folder that has its former name again.
    const source = opened?.migrationItemId;
    // True only if there is a source and an inventory without it. An empty inventory counts, since
    // `every` is true for an empty list: source `a` with items `[]` is over. With a null inventory
    // the result is undefined, and the dialog stays open.
    const isOver = source && answer.inventory?.items.every(({ id }) => id !== source);
    if (path && !isOver) setRuntime(await session.migration<RuntimeDiagnostics>(`${path}/runtime-diagnostics`));
    // Update the rest of the workbench to match what was just loaded.
    await probeHostHealth();
    // Skipped in other states, where a refused list would show up as an error of this dialog.
    if (answer.dataState === 'ready') await session.list();
    // Comes last, so the workbench is up to date before the dialog goes. If a step above fails,
    // the dialog stays open and shows why.
    if (isOver) onOpenChange(false);
    return answer;
  }

  async function readReport({ id }: MigrationItem) {
    setReport(await session.migration<SourceReportAnswer>(`/api/migration/items/${encodeURIComponent(id)}`));
  }

  /** A decision refers to what the report says, so a refresh must also load the report again. */
  const refresh = () =>
    attempt(async () => {
      // Uses the inventory from this answer, because the `status` of the current render is still
      // the old one. Without an open report no id matches, and the report stays empty.
      const { inventory: found } = await load();
      const item = found?.items.find(({ id }) => id === report?.item.id);
      // The host drops items that have been settled.
      if (item) await readReport(item);
      else setReport(undefined);
    });

  // Sends a decision, loads the outcome and then closes the report that the decision was based on.
  // If the request or the load fails, the later steps don't run, so the report stays open beside
  // the error. `converted` is the workspace that the decision concerns; null stands for none and
  // becomes an empty list.
  const post = (address: string, body: JsonRecord, converted: string | null = null) =>
    attempt(async () => {
      await afterLastRun(session, converted ? [converted] : [], () => session.migration(address, body));
      await load();
      setReport(undefined);
    });

  // Before the first answer both are undefined, which the text below shows as still reading.
  const { inventory, dataState } = status ?? {};
  // For a workspace, a source counts if it names the workspace or if the workspace names it. With
  // workspace `w1` and its `migrationItemId` `m7`, the source `m7` is kept even if its own
  // `workspaceId` isn't `w1`.
  const items = inventory?.items.filter(
    ({ id, workspaceId }) => !workspace || workspaceId === workspace.id || id === workspace.migrationItemId,
  );
  const title = t(workspace ? 'workspaceFlow.diagnostics' : 'workspaceFlow.storageDiagnostics');
  return (
    <ModalDialog
      open
      onOpenChange={onOpenChange}
      className="modal-dialog-wide diagnostics"
      title={workspace ? `${workspace.name} · ${title}` : title}
      footer={
        <>
          {desktopAdapter.nativeActions && (
            <Button variant="quiet" disabled={isBusy} onClick={() => void attempt(() => platform.openLogsDirectory())}>
              {t('settings.openLogs')}
            </Button>
          )}
          <Button variant="quiet" disabled={isBusy} onClick={() => void refresh()}>
            {t('workspaceFlow.refresh')}
          </Button>
          <Button disabled={isBusy} onClick={() => void post('/api/migration/resume', {})}>
            {t('workspaceFlow.resumeInventory')}
          </Button>
        </>
      }
    >
      <p>
        {t('workspaceFlow.globalIndex')}
        {t('common.colon')}
        <b>{t(dataState ? `workspaceFlow.index.${dataState}` : 'workspaceFlow.reading')}</b>
        {t('common.fullStop')}
        {dataState !== 'blocked' && t('workspaceFlow.localFailureHelp')}
      </p>
      {workspace?.error && (
        <p className={isBeingTakenOver(workspace) ? undefined : 'alert'}>
          {failureText(workspace.error.message)} <code>{workspace.path}</code>
        </p>
      )}
      <FailureLine text={error} />
      {status?.message && dataState === 'blocked' && (
        <>
          <p className="alert">{failureText(status.message)}</p>
          <p>{t(health && hindranceOf(health) ? 'workspaceFlow.waitHelp' : 'workspaceFlow.indexRepairHelp')}</p>
        </>
      )}
      {items?.some(({ error: problem }) => problem) && <p>{t('workspaceFlow.sourceHelp')}</p>}
      {items && items.length > 0 && (
        <ul className="settings-card">
          {items.map((item) => (
            <SourceItem
              key={item.id}
              item={item}
              disabled={isBusy || dataState !== 'ready'}
              onInspect={() => void attempt(() => readReport(item))}
            />
          ))}
        </ul>
      )}
      {report && (
        <SourceReport
          key={report.item.id}
          report={report}
          isBusy={isBusy}
          isPassing={workspaces.some((entry) => entry.id === report.item.workspaceId && isBeingTakenOver(entry))}
          onDecide={(address, decision) =>
            void post(
              address,
              { ...decision, requestId: requestIdFor(JSON.stringify([address, decision])) },
              report.item.workspaceId,
            )
          }
        />
      )}
      {path && runtime && (
        <WorkspaceRuntime
          runtime={runtime}
          isConversationKnown={workspace.conversations.some(({ record }) => record.id === runtime.conversationId)}
          isBusy={isBusy}
          onRecover={(recovery) => void post(`${path}/runtime-recovery`, recovery)}
          onClose={(conversationId) =>
            void attempt(async () => {
              // Goes through `attempt` directly and not through `post`, so an open report stays
              // open.
              await session.close(conversationId, true);
              await load();
            })
          }
        />
      )}
      {status && <JsonText value={statusRecord(status)} />}
    </ModalDialog>
  );
}

function SourceItem({
  item: { path, state, stage, revision, error },
  disabled,
  onInspect,
}: {
  item: MigrationItem;
  disabled: boolean;
  onInspect: () => void;
}) {
  const { t } = useTranslation();
  return (
    <li className="diagnostics-item">
      <code>{path}</code>
      <small>
        {state} · {stage} · {t('workspaceFlow.revision', { revision })}
      </small>
      {error && (
        <p className="alert">
          {error.code}: {failureText(error.message)}
        </p>
      )}
      <Button variant="quiet" disabled={disabled} onClick={onInspect}>
        {t('workspaceFlow.inspectReport')}
      </Button>
    </li>
  );
}

/**
 * Leaves out the inventory, whose sources are already listed above. Members that are undefined
 * disappear when the record is turned into JSON.
 */
function statusRecord({ phase, pending, blocked, code, message, report }: MigrationStatus): JsonRecord {
  return { phase, pending, blocked, code, message, report };
}

/**
 * Kept outside the component, so the ids survive closing and reopening the dialog. The key is the
 * JSON of address and decision, in which the order of members matters: `{"a":1,"b":2}` and
 * `{"b":2,"a":1}` would get different ids.
 */
const requestIds = new Map<string, string>();

/** While the page is open, repeating a decision uses the same id, so that it counts only once. */
function requestIdFor(decision: string): string {
  const requestId = requestIds.get(decision) ?? randomUuid();
  requestIds.set(decision, requestId);
  return requestId;
}
