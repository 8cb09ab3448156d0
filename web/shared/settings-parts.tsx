/*
 * Draws building blocks for settings: a titled section, a switch, a radio choice, tiles of numbers
 * and a loading placeholder. None of them keeps a setting itself. A click only reports the user's
 * choice through a callback, and the control changes once the parent passes a new `checked`.
 */
import { type ReactNode, useId } from 'react';

/** The components that the settings page is made of. */

export function SettingsGroup({
  title,
  help,
  actions,
  children,
}: {
  title: string;
  help?: string;
  /** Shown beside the title. */
  actions?: ReactNode;
  children: ReactNode;
}) {
  // Links the section to its heading. A generated id keeps several groups on one page apart.
  const id = useId();
  return (
    <section className="settings-group" aria-labelledby={id}>
      <header>
        <h2 id={id}>{title}</h2>
        {actions}
        {help && <p className="note">{help}</p>}
      </header>
      {children}
    </section>
  );
}

export function SwitchRow({
  label,
  help,
  checked,
  disabled,
  onChange,
}: {
  label: string;
  help: string;
  checked: boolean;
  disabled?: boolean;
  /**
   * Receives the value that the switch should take, so a click while `checked` is true passes
   * false.
   */
  onChange: (checked: boolean) => void;
}) {
  const id = useId();
  return (
    <div className="switch-row">
      <label htmlFor={id}>{label}</label>
      <p id={`${id}-help`} className="note">
        {help}
      </p>
      <button
        id={id}
        type="button"
        role="switch"
        className="switch"
        aria-checked={checked}
        aria-describedby={`${id}-help`}
        disabled={disabled}
        onClick={() => onChange(!checked)}
      />
    </div>
  );
}

/** One of several choices. A native radio input lies invisibly below its content. */
export function RadioChoice({
  group,
  className,
  checked,
  onChoose,
  children,
}: {
  /**
   * Inputs with the same name exclude one another, so separate sets of choices on a page need
   * different names.
   */
  group: string;
  className: string;
  checked: boolean;
  onChoose: () => void;
  children: ReactNode;
}) {
  return (
    <label className={className}>
      <input type="radio" name={group} checked={checked} onChange={onChoose} />
      {children}
    </label>
  );
}

export function Tiles({
  label,
  tiles,
}: {
  label?: string;
  /** A number that isn't known yet is undefined. */
  tiles: readonly (readonly [string, number | undefined])[];
}) {
  // The name is also the key, so names must not repeat. Only a missing number becomes a dash, and
  // 0 is shown as 0.
  return (
    <dl className="settings-tiles" aria-label={label}>
      {tiles.map(([name, number]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{number ?? '–'}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Grey placeholders for rows that are still loading. */
export function LoadingRows({ label }: { label: string }) {
  return (
    <div className="settings-loading" role="status" aria-label={label}>
      <i />
      <i />
      <i />
    </div>
  );
}
