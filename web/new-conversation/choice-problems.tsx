/*
 * Turns three independent findings about the current choices into alerts, and renders nothing for
 * a finding that doesn't hold. Unavailable modules share one alert, which lists them like "a@1,
 * b@2" and has a button for each.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';

/** Shows which choices keep the conversation from being created, and how to continue without them. */
export function ChoiceProblems({
  isModelUnknown,
  damaged,
  unavailable,
  onRemove,
}: {
  isModelUnknown: boolean;
  /** One text for each asset that can't be used. */
  damaged: readonly string[];
  /**
   * The ids are also the keys of the buttons, so an id may occur only once.
   */
  unavailable: readonly { readonly id: string; readonly version: string }[];
  /**
   * Gets the id without the version. The alert stays until the parent drops the choice and passes
   * a shorter list.
   */
  onRemove: (moduleId: string) => void;
}) {
  const { t } = useTranslation();
  return (
    <>
      {isModelUnknown && <Alert>{t('workspaceFlow.modelUnavailable')}</Alert>}
      {damaged.length > 0 && <Alert>{damaged.join(t('common.semicolon'))}</Alert>}
      {unavailable.length > 0 && (
        <div className="new-conversation-alert" role="alert">
          <p className="alert">
            {t('workspaceFlow.unavailableModules', {
              modules: unavailable.map(({ id, version }) => `${id}@${version}`).join(', '),
            })}
          </p>
          {unavailable.map(({ id }) => (
            <Button key={id} variant="outline" onClick={() => onRemove(id)}>
              {t('workspaceFlow.removeSelection', { name: id })}
            </Button>
          ))}
        </div>
      )}
    </>
  );
}
