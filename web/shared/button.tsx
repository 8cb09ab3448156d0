import type { ComponentProps } from 'react';
import { Icon, type IconName } from './icon.tsx';

type ButtonVariant = 'primary' | 'quiet' | 'outline' | 'danger';

export function Button({
  variant = 'primary',
  className,
  type = 'button',
  ...rest
}: ComponentProps<'button'> & { variant?: ButtonVariant }) {
  const classes = ['ui-button', `ui-button-${variant}`, className].filter(Boolean).join(' ');
  return <button {...rest} type={type} className={classes} />;
}

/**
 * A button that shows only an icon or a symbol. `label` is its accessible name and, unless there is a title, its
 * tooltip.
 */
export function IconButton({
  icon,
  label,
  title = label,
  className,
  type = 'button',
  children,
  ...rest
}: Omit<ComponentProps<'button'>, 'aria-label'> & { icon?: IconName; label: string }) {
  return (
    <button
      {...rest}
      type={type}
      aria-label={label}
      title={title}
      className={className ? `icon-button ${className}` : 'icon-button'}
    >
      {icon ? <Icon name={icon} /> : children}
    </button>
  );
}
