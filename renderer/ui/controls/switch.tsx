/*
 * Offers two controls for a yes or no setting: a button with the switch role and a native checkbox
 * with a drawn box. Both only report the wanted state through `onChange`; what they show follows
 * `checked` when the caller passes it again.
 */
import { Check } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from './icon.tsx';
import './switch.css';

export type SettingsSwitchProps = {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The accessible name; the row beside it shows the words. */
  label: string;
  disabled?: boolean;
  actionId?: string;
  /**
   * Wins over `actionId` when both are given, as they fill the same attribute.
   */
  dataActionUiId?: string;
};

export function SettingsSwitch({
  checked,
  onChange,
  label,
  disabled = false,
  actionId,
  dataActionUiId,
}: SettingsSwitchProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      className="ui-switch"
      role="switch"
      aria-checked={checked}
      aria-label={t(label)}
      disabled={disabled}
      data-action-ui-id={dataActionUiId ?? actionId}
      onClick={() => onChange(!checked)}
    >
      <span className="ui-switch-knob" />
    </button>
  );
}

export type SettingsCheckboxProps = Omit<SettingsSwitchProps, 'dataActionUiId'>;

/**
 * Here the label is visible and wraps the input, so a press on the words toggles it, too, and the
 * input needs no `aria-label`.
 */
export function SettingsCheckbox({
  checked,
  onChange,
  label,
  disabled = false,
  actionId,
}: SettingsCheckboxProps) {
  const t = useTranslate();
  return (
    <label className="ui-checkbox" data-disabled={disabled || undefined}>
      <input
        type="checkbox"
        checked={checked}
        disabled={disabled}
        data-action-ui-id={actionId}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span className="ui-checkbox-box">{checked && <Icon icon={Check} size="menu" />}</span>
      <span>{t(label)}</span>
    </label>
  );
}
