/*
 * Shows the general choices of language, theme, accent and motion in a dialog, with room for
 * further groups below. The values are read from the appearance store and written straight back to
 * it, so there is no draft and nothing to confirm; a change in the store renders the dialog again.
 */
import { type ReactNode, useSyncExternalStore } from 'react';
import { SettingsSelect } from '../ui/controls/select.tsx';
import { Dialog } from '../ui/surfaces/dialog.tsx';
import type { AppearancePreferences } from './appearance.ts';
import type { AppearanceStore } from './appearance-store.ts';
import { ACCENT_THEMES, THEME_OPTIONS } from './choices.ts';
import { SettingsGroup, SettingsRow } from './widgets.tsx';

const LANGUAGES = [
  { value: 'zh', label: '简体中文' },
  { value: 'en', label: 'English' },
];
const ACCENTS = ACCENT_THEMES.map(({ id, label }) => ({ value: id, label }));
const MOTIONS = [
  { value: 'full', label: '完整' },
  { value: 'reduced', label: '减弱' },
];

/** Each choice takes effect at once. */
export function SettingsDialog({
  open,
  onClose,
  appearance,
  children,
}: {
  open: boolean;
  onClose: () => void;
  appearance: AppearanceStore;
  /** Further groups. */
  children?: ReactNode;
}) {
  // Both functions are handed over without their object, so they must work without this.
  const preferences = useSyncExternalStore(appearance.subscribe, appearance.current);
  // The unset value is what shows when the store has none. A missing motion preference appears as
  // 'full', and nothing is written until the user chooses.
  const choice = (
    field: keyof AppearancePreferences,
    label: string,
    options: typeof LANGUAGES,
    unset = '',
  ) => (
    <SettingsRow label={label}>
      <SettingsSelect
        label={label}
        value={preferences[field] ?? unset}
        options={options}
        actionUiId={`settings-general-${field}`}
        onChange={(value) => appearance.change({ [field]: value })}
      />
    </SettingsRow>
  );
  return (
    <Dialog open={open} title="设置" onClose={onClose} actionId="settings-dialog">
      <SettingsGroup title="通用">
        {choice('language', '语言', LANGUAGES)}
        {choice('theme', '主题', [...THEME_OPTIONS])}
        {choice('accentTheme', '主题色', ACCENTS)}
        {choice('motionPreference', '动态效果', MOTIONS, 'full')}
      </SettingsGroup>
      {children}
    </Dialog>
  );
}
