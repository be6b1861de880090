/*
 * Shows beside a settings field how far the saving of its value has come. The state is read from
 * the settings store under the field's key, and a table turns it into a label and an icon.
 */
import { Check, CircleAlert, type LucideIcon, PencilLine } from 'lucide-react';
import { useStore } from 'zustand';
import { useTranslate } from '../i18n/language.tsx';
import { Icon } from '../ui/controls/icon.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';
import { useSettings } from './settings-context.tsx';
import type { FieldState, SettingsKey } from './settings-controller.ts';

/**
 * A state without an icon is shown with the spinner, which here is only the one that is still
 * under way.
 */
const MARKS: Readonly<Record<FieldState, { label: string; icon?: LucideIcon }>> = {
  saving: { label: '保存中…' },
  saved: { label: '已保存', icon: Check },
  pending: { label: '待保存', icon: PencilLine },
  failed: { label: '未保存', icon: CircleAlert },
};

/** Whether what was chosen in a field is kept. Fields that nobody has touched show nothing. */
export function FieldMark({ of: key }: { of: SettingsKey }) {
  const t = useTranslate();
  const state = useStore(useSettings().state, ({ fields }) => fields[key]);
  // The store has no entry for an untouched field.
  if (!state) return null;
  const { label, icon } = MARKS[state];
  return (
    <span className="settings-field-mark" role="status" data-state={state}>
      {icon ? <Icon icon={icon} size="menu" /> : <Spinner />}
      {t(label)}
    </span>
  );
}
