/*
 * Previews what an inspected module archive holds in a modal dialog and collects the modules to
 * install. The selection lives here as state and starts with the modules whose status is `ready`.
 * The checkboxes change it, and the install button passes the id and version of the selected ones
 * to the parent. Installing and discarding are the parent's work, which reports back through
 * `isInstalling`. While that is true, the controls are disabled and a request to close the dialog
 * is ignored.
 */
import { useState } from 'react';
import type { ModuleArchiveCandidate, ModuleArchiveInspection } from '../../contracts/platform-overview.ts';
import type { SelectedModule } from '../../contracts/session-profile.ts';
import { StatusChip } from '../capabilities/status-chip.tsx';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { ModuleTexts } from './module-row.tsx';

const MEGABYTE = 1024 ** 2;
/**
 * Maps a candidate's status to the look of its chip. `conflict` and `invalid` look the same, so
 * the translated label has to tell them apart.
 */
const STATES = { ready: 'ready', installed: 'disabled', conflict: 'attention', invalid: 'attention' } as const;

/** Shows what an archive contains before anything is installed. */
export function ModuleArchiveDialog({
  inspection: { sourceName, uncompressedBytes, modules },
  isInstalling,
  onInstall,
  onDiscard,
}: {
  inspection: ModuleArchiveInspection;
  isInstalling: boolean;
  onInstall: (selection: SelectedModule[]) => void;
  onDiscard: () => void;
}) {
  const { t } = useTranslation();
  // Evaluated on mounting only, so another inspection needs a newly mounted dialog. The state
  // holds the candidate objects themselves, and `toggle` and `checked` compare by reference, so
  // `modules` must keep the same objects between renders.
  const [selected, setSelected] = useState(() => modules.filter(({ status }) => status === 'ready'));
  const count = selected.length;
  // Rounds up, so that a small archive doesn't show as 0 MB: 300,000 bytes give 1 MB and 1,048,577
  // bytes give 2 MB.
  const size = `${Math.ceil(uncompressedBytes / MEGABYTE)} MB`;

  function toggle(candidate: ModuleArchiveCandidate) {
    // Leaving the candidate out shows which case applies. With 3 selected, 2 others mean that it
    // was selected, and the shorter list stays. 3 others mean that it was not, and it is appended.
    const others = selected.filter((other) => other !== candidate);
    setSelected(others.length < count ? others : [...selected, candidate]);
  }

  return (
    <ModalDialog
      open
      onOpenChange={() => !isInstalling && onDiscard()}
      className="modal-dialog-wide"
      title={t('settings.moduleArchive.previewTitle')}
      footer={
        <>
          <Button variant="quiet" disabled={isInstalling} onClick={onDiscard}>
            {t('common.cancel')}
          </Button>
          <Button
            disabled={count === 0 || isInstalling}
            onClick={() => onInstall(selected.map(({ id, version }) => ({ id, version })))}
          >
            {isInstalling ? t('settings.installing') : t('settings.moduleArchive.installSelected', { count })}
          </Button>
        </>
      }
    >
      <p>{t('settings.moduleArchive.previewSummary', { name: sourceName, count: modules.length, size })}</p>
      <ul className="settings-card">
        {modules.map((candidate) => (
          <li key={`${candidate.id}@${candidate.version}`}>
            <label className="archive-candidate">
              <input
                type="checkbox"
                checked={selected.includes(candidate)}
                disabled={candidate.status !== 'ready' || isInstalling}
                onChange={() => toggle(candidate)}
              />
              <ModuleTexts module={candidate} />
              <StatusChip state={STATES[candidate.status]}>
                {t(`settings.moduleArchive.status.${candidate.status}`)}
              </StatusChip>
              <small>
                {candidate.version} · {candidate.id}
              </small>
              <CandidateNote candidate={candidate} />
            </label>
          </li>
        ))}
      </ul>
      <p className="note archive-trust">{t('settings.moduleArchive.trust')}</p>
    </ModalDialog>
  );
}

function CandidateNote({ candidate }: { candidate: ModuleArchiveCandidate }) {
  const { t } = useTranslation();
  // Here `assets` is a number, unlike in an `OverviewModule`, where it is a list.
  const { message, skills, extensions, nativeRuntimes, assets } = candidate;
  // A message replaces the counts.
  if (message) return <small className="alert">{failureText(message)}</small>;
  const counts = [
    [skills, t('settings.module.metrics.skills', { count: skills })],
    [extensions, t('settings.module.metrics.extensions', { count: extensions })],
    [nativeRuntimes, t('settings.module.metrics.runtime', { count: nativeRuntimes })],
    [assets, t('settings.module.metrics.assets', { count: assets })],
  ] as const;
  // Zeros drop out: 2 skills, 0 extensions, 1 runtime and 0 assets leave two parts.
  const brought = counts.filter(([count]) => count > 0).map(([count, word]) => `${count} ${word}`);
  return <small>{brought.join(' · ')}</small>;
}
