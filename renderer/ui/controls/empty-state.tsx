import type { LucideIcon } from 'lucide-react';
import type { AriaRole, ReactNode } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import './empty-state.css';
import { Icon } from './icon.tsx';
import { Spinner } from './spinner.tsx';

export type EmptyStateProps = {
  /** An icon, or any drawing of the caller's. A loading state without one shows a spinner. */
  icon?: LucideIcon | ReactNode;
  title?: string;
  description?: string;
  action?: ReactNode;
  variant?: 'card' | 'page' | 'inline';
  compact?: boolean;
  tone?: 'default' | 'error' | 'loading';
  role?: AriaRole;
  ariaLabel?: string;
  className?: string;
  dataActionIds?: { root?: string; icon?: string; title?: string };
};

/** Stands where there is nothing to show, or nothing yet. */
export function EmptyState({
  icon,
  title,
  description,
  action,
  variant = 'card',
  compact = false,
  tone = 'default',
  role = tone === 'error' ? 'alert' : tone === 'loading' ? 'status' : undefined,
  ariaLabel,
  className,
  dataActionIds,
}: EmptyStateProps) {
  const t = useTranslate();
  const size = compact || variant === 'inline' ? 'large' : 'hero';
  const drawing = isIcon(icon) ? <Icon icon={icon} size={size} /> : icon;
  const shown = drawing ?? (tone === 'loading' ? <Spinner size={size} /> : null);
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: callers that name it give it a role as well
    <div
      className={className ? `ui-empty ${className}` : 'ui-empty'}
      role={role}
      aria-label={ariaLabel && t(ariaLabel)}
      data-empty-state={variant}
      data-empty-state-tone={tone}
      data-compact={compact || undefined}
      data-action-ui-id={dataActionIds?.root}
    >
      {shown && (
        <span className="ui-empty-icon" aria-hidden="true" data-action-ui-id={dataActionIds?.icon}>
          {shown}
        </span>
      )}
      {title && <h2 data-action-ui-id={dataActionIds?.title}>{t(title)}</h2>}
      {description && <p>{t(description)}</p>}
      {action && <div className="ui-empty-action">{action}</div>}
    </div>
  );
}

/** Icons are components with a name; drawings are elements, lists or text. */
function isIcon(icon: unknown): icon is LucideIcon {
  return typeof icon === 'function' || (typeof icon === 'object' && icon !== null && 'render' in icon);
}
