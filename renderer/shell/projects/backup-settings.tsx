/*
 * Shows the settings for automatic backups. The switch and the interval go to the settings store
 * at once, whereas the folder is a local draft until the field loses focus or Enter is pressed,
 * and is stored only in the form that the backend answers with.
 */
import { useState, useSyncExternalStore } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { SavingSettingsStore } from '../../settings/saving-settings.ts';
import { SettingsGroup, SettingsRow } from '../../settings/widgets.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { projectFailure } from './project-failure.ts';

const MINUTES = [1, 5, 15, 30, 60];

/** When backups are written, and into which folder. */
export function BackupSettings({ settings }: { settings: SavingSettingsStore }) {
  const t = useTranslate();
  const { autoSave, autoSaveIntervalMinutes, autoSaveDirectory } = useSyncExternalStore(
    settings.subscribe,
    settings.current,
  );
  // Reads the store only on mount; from then on the field shows this draft.
  const [directory, setDirectory] = useState(autoSaveDirectory);
  const [error, setError] = useState('');
  const keep = async () => {
    // Enter and then leaving the field calls this twice. The second call ends here once the first
    // has stored the folder.
    if (directory.trim() === autoSaveDirectory) return;
    try {
      const found = await getLocalBackend()?.projectValidateBackupDirectory?.({ directory });
      // Without a backend, this method or an answer, nothing is stored and the draft stays as
      // typed.
      if (!found) return;
      setDirectory(found.directory);
      setError('');
      settings.change({ autoSaveDirectory: found.directory });
    } catch (refused) {
      setError(t(projectFailure(refused)));
    }
  };
  // The stored interval may not be a preset, and the select needs an option for it: 10 gives 1, 5,
  // 10, 15, 30, 60. The set drops the duplicate when it is one. The comparison is needed because
  // the default sort goes by text and would put 15 before 5.
  const minutes = [...new Set([...MINUTES, autoSaveIntervalMinutes])].sort((a, b) => a - b);
  return (
    <SettingsGroup title="工程备份">
      <SettingsRow label="自动备份">
        <SettingsSwitch
          label="自动备份"
          checked={autoSave}
          actionId="settings-save-auto"
          onChange={(checked) => settings.change({ autoSave: checked })}
        />
      </SettingsRow>
      <SettingsRow label="备份间隔">
        <SettingsSelect
          label="备份间隔"
          value={String(autoSaveIntervalMinutes)}
          options={minutes.map((value) => ({
            value: String(value),
            label: t('{minutes} 分钟', { minutes: value }),
          }))}
          disabled={!autoSave}
          onChange={(value) => settings.change({ autoSaveIntervalMinutes: Number(value) })}
        />
      </SettingsRow>
      <SettingsRow label="备份文件夹">
        <TextField
          label="备份文件夹"
          hideLabel
          value={directory}
          placeholder="项目内的 backups 文件夹"
          error={error}
          actionId="settings-save-directory"
          onValueChange={setDirectory}
          onBlur={() => void keep()}
          onKeyDown={(event) => event.key === 'Enter' && void keep()}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}
