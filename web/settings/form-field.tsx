import { type ComponentProps, type ReactNode, useId } from 'react';

/** A labelled input with help and errors below it. */
export function FormField({
  label,
  aside,
  help,
  onChange,
  ...input
}: Omit<ComponentProps<'input'>, 'id' | 'className' | 'onChange'> & {
  label: string;
  /** Shown at the end of the label's line. */
  aside?: ReactNode;
  help?: string;
  onChange: (value: string) => void;
}) {
  const id = useId();
  return (
    <div className="form-field">
      <label htmlFor={id} className="field-label">
        {label}
      </label>
      {aside}
      <input
        {...input}
        id={id}
        className="text-field"
        aria-describedby={help && `${id}-help`}
        onChange={({ target }) => onChange(target.value)}
      />
      {help && (
        <p id={`${id}-help`} className="note">
          {help}
        </p>
      )}
    </div>
  );
}

/** The browser neither stores this key nor fills in some other password. */
export function KeyField({
  label = 'API Key',
  ...field
}: Partial<Pick<FieldProps, 'label'>> & Omit<FieldProps, 'label'>) {
  return <FormField {...field} label={label} type="password" autoComplete="new-password" />;
}

type FieldProps = ComponentProps<typeof FormField>;

export function CheckField({
  label,
  checked,
  onChange,
}: {
  label: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}) {
  return (
    <label className="check-field">
      <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
      {label}
    </label>
  );
}
