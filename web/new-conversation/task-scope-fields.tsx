import { useTranslation } from '../i18n/use-translation.ts';
import type { TaskScope } from './session-choices.ts';

/** The place and the period that the task is about. Every field is optional. */
export function TaskScopeFields({
  scope,
  timeZone,
  onChange,
}: {
  scope: TaskScope;
  /** The time zone of the times. */
  timeZone: string;
  onChange: (change: Partial<TaskScope>) => void;
}) {
  const { t } = useTranslation();

  /** Without both times there is no period, and what was entered would be dropped. */
  const isHalf = (scope.start === '') !== (scope.end === '');
  const missing = (name: 'start' | 'end') => (isHalf && !scope[name] ? t('workspaceFlow.periodHalf') : '');

  function field(
    name: keyof TaskScope,
    label: string,
    { fault = '', ...attributes }: { type?: string; min?: string; fault?: string } = {},
  ) {
    return (
      <label>
        <span className="field-label">{label}</span>
        <input
          {...attributes}
          ref={(input) => input?.setCustomValidity(fault)}
          className="text-field"
          value={scope[name]}
          onChange={({ target }) => onChange({ [name]: target.value })}
        />
      </label>
    );
  }

  return (
    <div className="task-scope">
      {field('city', t('sessions.city'))}
      {field('project', t('sessions.project'))}
      {field('spatialScope', t('sessions.spatialScope'))}
      {field('start', t('workspaceFlow.timeStart', { timezone: timeZone }), {
        type: 'datetime-local',
        fault: missing('start'),
      })}
      {field('end', t('workspaceFlow.timeEnd', { timezone: timeZone }), {
        type: 'datetime-local',
        min: scope.start,
        fault: missing('end'),
      })}
    </div>
  );
}
