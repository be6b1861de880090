/*
 * Draws a button that shows only an icon, so its name has to come from `label`. The label is
 * translated for screen readers, and the hover text and its side are written as data attributes;
 * no tooltip is drawn here.
 */
import type { LucideIcon } from 'lucide-react';
import type { ButtonHTMLAttributes, Ref } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import './button.css';
import { Icon } from './icon.tsx';

export type IconButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type' | 'aria-label'> & {
  icon: LucideIcon;
  /** Spoken, and shown as the hover label. */
  label: string;
  /** Shown on hover in place of the label. */
  hoverLabel?: string;
  size?: 's' | 'm';
  /** For buttons that stay on. */
  pressed?: boolean;
  tooltipSide?: 'top' | 'bottom' | 'left' | 'right';
  actionId?: string;
  ref?: Ref<HTMLButtonElement>;
};

export function IconButton({
  icon,
  label,
  hoverLabel = label,
  size = 's',
  pressed,
  tooltipSide,
  actionId,
  className,
  ...rest
}: IconButtonProps) {
  const t = useTranslate();
  // The caller's other props are spread first, so the fixed attributes win. The type `button`
  // keeps a press from submitting a form around it.
  return (
    <button
      {...rest}
      type="button"
      className={className ? `ui-icon-button ${className}` : 'ui-icon-button'}
      data-size={size}
      data-action-ui-id={actionId}
      data-hover-label={t(hoverLabel)}
      data-tooltip-side={tooltipSide}
      aria-label={t(label)}
      aria-pressed={pressed}
    >
      <Icon icon={icon} />
    </button>
  );
}
