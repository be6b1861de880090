/*
 * Lists the voice folders and lets the user add one or scan a known one again. The list comes from
 * the cached voice library and follows its changes, so a scan doesn't set it here: it writes its
 * result to the library. Local state holds just the running scan and its message.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useVoiceLibrary } from '../../model-routes/catalog/use-voice-library.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { onVoiceChange, readCachedVoiceLibrary } from '../../voices/library/cached-library.ts';
import { refreshVoiceLibrary, updateVoiceLibrary } from '../../voices/library/voice-library.ts';
import { useSettings } from '../dialog/settings-context.tsx';
import type { Feedback } from '../dialog/settings-controller.ts';
import { SettingsGroup } from '../widgets.tsx';

/**
 * React compares snapshots by identity, so the library must hand back the same array until the
 * folders change.
 */
const readFolders = () => readCachedVoiceLibrary().directories;

/** The folders whose recordings are voices. A voice that is gone from its folder is gone after the next look. */
export function VoiceDirectoryList() {
  const t = useTranslate();
  const { selectVoiceDirectory, scanVoiceDirectory } = useSettings().backend() ?? {};
  const { status } = useVoiceLibrary();
  const directories = useSyncExternalStore(onVoiceChange, readFolders);
  // A failed refresh is passed over, and the cached folders stay listed.
  useEffect(() => void refreshVoiceLibrary().catch(() => {}), []);
  // Shared by the buttons of all folders, so one scan runs at a time.
  const [busy, setBusy] = useState(false);
  // A failure is told from a feedback by its code, which also decides between alert and status.
  const [told, setTold] = useState<Feedback | Failure | null>(null);

  async function scan(known?: string): Promise<void> {
    setTold(null);
    setBusy(true);
    try {
      // The assertions hold through the disabled buttons: adding needs both functions, while
      // refreshing passes a known folder and needs the scan alone.
      const directory = known ?? (await selectVoiceDirectory!());
      // No folder picked ends quietly; the finally block still frees the buttons.
      if (!directory) return;
      const entries = await scanVoiceDirectory!({ directory });
      // Comes after the scan, so a failed scan leaves the library as it was.
      await updateVoiceLibrary({ action: 'replace-directory', directory, entries });
      setTold({ text: '已登记 {count} 个音色。', values: { count: entries.length } });
    } catch (error) {
      setTold(failureOf(error));
    } finally {
      setBusy(false);
    }
  }

  return (
    <SettingsGroup title="音色库">
      {directories.map((directory) => (
        <div key={directory} className="settings-block settings-actions">
          <TextField label="已添加的音色目录" hideLabel readOnly value={directory} onValueChange={() => {}} />
          <Button disabled={busy || !scanVoiceDirectory} onClick={() => void scan(directory)}>
            {t('刷新')}
          </Button>
        </div>
      ))}
      <div className="settings-block settings-actions">
        <Button
          disabled={busy || status === 'loading' || !selectVoiceDirectory || !scanVoiceDirectory}
          actionId="settings.voice-library.add"
          onClick={() => void scan()}
        >
          {t('添加音色目录')}
        </Button>
        {told && (
          <span className="settings-feedback" role={'code' in told ? 'alert' : 'status'}>
            {'code' in told ? t(told) : t(told.text, told.values)}
          </span>
        )}
      </div>
    </SettingsGroup>
  );
}
