/*
 * Lays out the settings with navigation on one side and the chosen section on the other. The
 * parent owns the choice: a click calls `onSectionChange`, and the page shows whatever `section`
 * then says. `useSettingsData` is called here, above the sections, so that they share one set of
 * data and operations, whose error appears below any of them.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { Icon } from '../shared/icon.tsx';
import { AgentSection } from './agent-section.tsx';
import { type DisplayChoices, GeneralSection } from './general-section.tsx';
import { ModulesSection } from './modules-section.tsx';
import { useSettingsData } from './use-settings-data.ts';

/**
 * The order here is the order in the navigation. A new entry also needs its own branch in the
 * content below, or its page would show just a heading.
 */
export const SETTINGS_SECTIONS = [
  { id: 'general', labelKey: 'settings.section.general', icon: 'settings' },
  { id: 'agent', labelKey: 'settings.section.agent', icon: 'tool' },
  { id: 'modules', labelKey: 'settings.section.modules', icon: 'panel' },
] as const;

/**
 * Follows from the list, so it can't fall out of step with it: `'general' | 'agent' | 'modules'`.
 */
export type SettingsSectionId = (typeof SETTINGS_SECTIONS)[number]['id'];

/** Replaces the workbench's main area while it is open. */
export function SettingsPage({
  session,
  section,
  onSectionChange,
  onAddModel,
  onBack,
  ...display
}: DisplayChoices & {
  /** The conversation in view. */
  session: ConversationView | undefined;
  section: SettingsSectionId;
  onSectionChange: (section: SettingsSectionId) => void;
  onAddModel: () => void;
  onBack: () => void;
}) {
  // The props not named above are the display choices, which go on unchanged to the general
  // section.
  const { t } = useTranslation();
  const data = useSettingsData(session);
  const { error } = data.operations;
  // By its type, `find` may return undefined, hence the guard at the heading, although
  // `SettingsSectionId` admits only ids from the list.
  const shown = SETTINGS_SECTIONS.find(({ id }) => id === section);
  return (
    <main className="settings-page" aria-label={t('settings.title')}>
      <nav className="settings-nav" aria-label={t('settings.categories')}>
        <button type="button" onClick={onBack}>
          <Icon name="back" />
          {t('settings.back')}
        </button>
        <ul aria-label={t('settings.categoryList')}>
          {SETTINGS_SECTIONS.map(({ id, labelKey, icon }) => (
            <li key={id}>
              <button
                type="button"
                aria-current={id === section ? 'page' : undefined}
                onClick={() => onSectionChange(id)}
              >
                <Icon name={icon} />
                {t(labelKey)}
              </button>
            </li>
          ))}
        </ul>
      </nav>
      {/* The key creates a new element for each section, so that it starts at its top. */}
      <div key={section} className="settings-scroll">
        <div className="settings-content">
          <h1>{shown && t(shown.labelKey)}</h1>
          {section === 'general' && <GeneralSection data={data} {...display} />}
          {section === 'agent' && <AgentSection data={data} session={session} onAddModel={onAddModel} />}
          {section === 'modules' && <ModulesSection data={data} />}
        </div>
        {error && (
          <p className="settings-error alert" role="alert">
            {error}
          </p>
        )}
      </div>
    </main>
  );
}
