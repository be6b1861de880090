/*
 * Lays out the body of a settings section: groups with an optional heading, and rows inside them
 * that pair a text with a control. Labels, descriptions and titles are translated here, so callers
 * pass the untranslated text, while children are rendered as given.
 */
import { type ReactNode, useId } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import { FieldMark } from './field-mark.tsx';
import type { SettingsKey } from './settings-controller.ts';
import './widgets.css';

export type SettingsRowProps = {
  label: string;
  description?: string;
  children: ReactNode;
  dataActionUiId?: string;
  /** Whose state is shown beside the control. */
  of?: SettingsKey;
};

/** One setting: what it is on the left, its control on the right. */
export function SettingsRow({ label, description, children, dataActionUiId, of }: SettingsRowProps) {
  // With `of` set, the row also shows that key's mark before the control; without it, the control
  // stands alone.
  const t = useTranslate();
  return (
    <div className="settings-row" data-action-ui-id={dataActionUiId}>
      <div className="settings-row-text">
        <strong>{t(label)}</strong>
        {description && <p>{t(description)}</p>}
      </div>
      <div className="settings-row-control">
        {of && <FieldMark of={of} />}
        {children}
      </div>
    </div>
  );
}

export type SettingsGroupProps = { title?: string; children: ReactNode; dataActionUiId?: string };

export function SettingsGroup({ title, children, dataActionUiId }: SettingsGroupProps) {
  const t = useTranslate();
  // Ties the section to its heading for screen readers. Without a title there is no heading, so
  // `aria-labelledby` is left out too.
  const id = useId();
  return (
    <section
      className="settings-group"
      aria-labelledby={title ? id : undefined}
      data-action-ui-id={dataActionUiId}
    >
      {title && <h3 id={id}>{t(title)}</h3>}
      <div className="settings-group-rows">{children}</div>
    </section>
  );
}
