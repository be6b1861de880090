import type { LucideIcon } from 'lucide-react';
import {
  type ButtonHTMLAttributes,
  type Ref,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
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
  ref,
  ...rest
}: ButtonProps) {
  const own = useRef<HTMLButtonElement>(null);
  useImperativeHandle(ref, () => own.current!);
  useKeptFocus(busy, own);
  return (
    <button
      {...rest}
      ref={own}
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

/**
 * A button that is busy loses the focus. Who works by keyboard finds it there again, unless he went on; after a click nobody
 * expects that the next space bar presses it once more.
 */
function useKeptFocus(isBusy: boolean, button: RefObject<HTMLButtonElement | null>): void {
  const wasFocused = useRef(false);
  useLayoutEffect(() => {
    if (isBusy) wasFocused.current = button.current?.matches(':focus-visible') ?? false;
    else if (wasFocused.current) {
      wasFocused.current = false;
      if (document.activeElement === document.body) button.current?.focus({ preventScroll: true });
    }
  }, [isBusy, button]);
}
