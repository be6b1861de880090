import { Check, type LucideIcon } from 'lucide-react';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../controls/icon.tsx';
import { focusQuietly } from './focus.ts';
import './menu.css';

export interface MenuRowProps {
  label: string;
  /** Says more, where labels alone may be alike. */
  detail?: Said;
  icon?: LucideIcon;
  /** A colour that the row stands for, in place of an icon. */
  swatch?: string;
  /** The keys that do the same. */
  shortcut?: string;
  disabled?: boolean;
  /** It came while its list was open. */
  isLate?: boolean;
  danger?: boolean;
  /** Given: the row is one of several choices, and marked when true. */
  checked?: boolean;
  testId?: string;
  actionId?: string;
  /** What else can be done with what the row stands for. */
  also?: readonly {
    readonly icon: LucideIcon;
    readonly label: string;
    readonly disabled?: boolean;
    readonly onSelect: () => void;
  }[];
  onClick: () => void;
}

export function MenuRow({
  label,
  detail,
  icon,
  swatch,
  shortcut,
  disabled,
  isLate,
  danger,
  checked,
  testId,
  actionId,
  also = [],
  onClick,
}: MenuRowProps) {
  const t = useTranslate();
  const isChoice = checked !== undefined;
  const row = (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: absent unless the row is a choice
    <button
      type="button"
      className={danger ? 'ui-menu-item source-menu-row danger' : 'ui-menu-item source-menu-row'}
      role={isChoice ? 'menuitemradio' : 'menuitem'}
      aria-checked={checked}
      disabled={disabled}
      data-initial-focus={checked ? '' : undefined}
      data-late={isLate || undefined}
      data-testid={testId}
      data-action-ui-id={actionId}
      onPointerMove={(event) => focusQuietly(event.currentTarget)}
      onClick={onClick}
    >
      {icon && <Icon icon={icon} size="menu" />}
      {swatch && <span className="ui-menu-swatch" style={{ background: swatch }} />}
      <span className="ui-menu-label">{t(label)}</span>
      {detail && <span className="ui-menu-detail">{t(detail)}</span>}
      {shortcut && <kbd className="ui-menu-shortcut">{shortcut}</kbd>}
      {isChoice && <span className="ui-menu-check">{checked && <Icon icon={Check} size="menu" />}</span>}
    </button>
  );
  if (also.length === 0) return row;
  return (
    <div className="ui-menu-pair" role="none">
      {row}
      {also.map((action) => (
        <button
          key={action.label}
          type="button"
          className="ui-menu-item"
          role="menuitem"
          aria-label={`${t(action.label)}: ${t(label)}`}
          title={t(action.label)}
          disabled={action.disabled}
          onPointerMove={(event) => focusQuietly(event.currentTarget)}
          onClick={action.onSelect}
        >
          <Icon icon={action.icon} size="menu" />
        </button>
      ))}
    </div>
  );
}
