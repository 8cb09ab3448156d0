/*
 * Renders a row for each module group from a map of chosen module ids to versions, which the
 * parent owns. A module whose id isn't in the map is unticked. A row reports a version, or
 * undefined for none, and the picker puts it into a copy of the map. The row changes only when the
 * parent renders again with that copy.
 */
import type { SessionOptionModule } from '../../contracts/platform-overview.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { localizedModulePresentation } from '../shared/module-presentation.ts';
import type { ModuleChoice, ModuleGroup } from './session-choices.ts';

/** Lets the user choose the conversation's modules and their versions. */
export function ModulePicker({
  groups,
  choice,
  onChange,
}: {
  groups: readonly ModuleGroup[];
  choice: ModuleChoice;
  onChange: (choice: ModuleChoice) => void;
}) {
  const { t } = useTranslation();

  // The parent's map stays untouched, so React sees a new object. From {a: 1}, choosing b at 2
  // gives {a: 1, b: 2}, and undefined for a then leaves {b: 2}.
  function choose(id: string, version: string | undefined) {
    const next = new Map(choice);
    if (version === undefined) next.delete(id);
    else next.set(id, version);
    onChange(next);
  }

  return (
    <fieldset className="module-picker">
      <legend className="field-label">{t('sessions.modules')}</legend>
      {groups.map((group) => (
        <ModuleRow
          key={group.id}
          group={group}
          version={choice.get(group.id)}
          onChoose={(version) => choose(group.id, version)}
        />
      ))}
    </fieldset>
  );
}

function ModuleRow({
  group: { id, versions, defaultVersion },
  version,
  onChoose,
}: {
  group: ModuleGroup;
  version: string | undefined;
  onChoose: (version: string | undefined) => void;
}) {
  const { t, language } = useTranslation();
  // An unticked row shows its default version in the disabled list, which is also the version that
  // ticking chooses.
  const shownVersion = version ?? defaultVersion;
  // A chosen version that is no longer offered falls back to the first one's texts, so the row
  // stays and can still be unticked. A group without versions has no row.
  const module = versions.find((candidate) => candidate.version === shownVersion) ?? versions[0];
  if (!module) return null;
  const { name, description, features } = localizedModulePresentation(module, language);
  return (
    <div className="module-row">
      <label>
        <input
          type="checkbox"
          checked={version !== undefined}
          onChange={({ target }) => onChoose(target.checked ? defaultVersion : undefined)}
        />
        <span>
          <b title={id}>{name}</b>
          {description && <span>{description}</span>}
          {features.length > 0 && <small>{features.join(' · ')}</small>}
          <AssetStates versions={versions} chosen={version === undefined ? undefined : module} />
        </span>
      </label>
      <select
        className="text-field"
        aria-label={t('sessions.moduleVersion', { name })}
        value={shownVersion}
        disabled={version === undefined}
        onChange={({ target }) => onChoose(target.value)}
      >
        {versions.map((candidate) => (
          <option key={candidate.version}>{candidate.version}</option>
        ))}
      </select>
    </div>
  );
}

function AssetStates({
  versions,
  chosen,
}: {
  versions: readonly SessionOptionModule[];
  chosen: SessionOptionModule | undefined;
}) {
  const { t } = useTranslation();
  // This text appears only if no version has assets. If just the shown version has none, or the
  // module is unticked, nothing is shown.
  if (versions.every(({ assets }) => assets.length === 0)) return <small>{t('sessions.noAssets')}</small>;
  const states = chosen?.assets.map(({ kind, configured, integrity }) => {
    // The integrity counts only for a configured asset. The const assertion keeps the literal type
    // of the key for t.
    const state = configured ? (`sessions.integrity.${integrity}` as const) : 'sessions.assetMissing';
    return `${t(`capability.category.${kind}`)}: ${t(state)}`;
  });
  return states?.length ? <small>{states.join(' · ')}</small> : null;
}
