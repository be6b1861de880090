import type { LucideIcon } from 'lucide-react';
import type { ButtonHTMLAttributes, Ref } from 'react';
import './button.css';
import { Icon } from './icon.tsx';
import { Spinner } from './spinner.tsx';

export type ButtonLook = 'primary' | 'secondary' | 'quiet' | 'danger';

export type ButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type'> & {
  look?: ButtonLook;
  /** 28, 32 and 40 px: toolbars, forms, the main action of a screen. */
  size?: 's' | 'm' | 'l';
  icon?: LucideIcon;
  /** Shows that the action runs; the button can't be pressed meanwhile. */
  busy?: boolean;
  actionId?: string;
  type?: 'button' | 'submit';
  ref?: Ref<HTMLButtonElement>;
};

export function Button({
  look = 'secondary',
  size = 'm',
  icon,
  busy = false,
  actionId,
  type = 'button',
  className,
  disabled,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      {...rest}
      type={type}
      className={className ? `ui-button ${className}` : 'ui-button'}
      data-look={look}
      data-size={size}
      data-action-ui-id={actionId}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
    >
      {busy ? <Spinner /> : icon && <Icon icon={icon} size={size === 'l' ? 'large' : 'toolbar'} />}
      {children}
    </button>
  );
}
