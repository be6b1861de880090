import { useTranslate } from '../../../i18n/language.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import type { SelectOption } from '../../../ui/controls/select-option.ts';

export interface ToolSelectProps {
  label: string;
  /** Spoken in place of the label. */
  name?: string;
  value: string;
  options: readonly SelectOption[];
  disabled?: boolean;
  actionId?: string;
  onChange: (value: string) => void;
}

/** A choice in a tool's panel, with its name above it. */
export function ToolSelect({ label, name = label, actionId, ...select }: ToolSelectProps) {
  const t = useTranslate();
  return (
    <div className="ui-field">
      <span className="ui-field-label">{t(label)}</span>
      <SettingsSelect {...select} label={name} actionUiId={actionId} />
    </div>
  );
}
