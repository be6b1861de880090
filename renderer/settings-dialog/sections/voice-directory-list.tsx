/*
 * Lists the folders registered in the voice library and lets the user rescan one or add another.
 * The list comes from the cached library and follows its changes; a scan goes through the backend
 * and its entries are then written to the library. Both kinds of scan share one attempt, so one
 * busy state blocks the buttons and one problem is shown.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { onVoiceChange, readCachedVoiceLibrary } from '../../voices/library/cached-library.ts';
import { useVoiceLibrary } from '../../voices/library/use-voice-library.ts';
import { refreshVoiceLibrary, updateVoiceLibrary } from '../../voices/library/voice-library.ts';
import { useSettings } from '../settings-context.tsx';
import { SettingsGroup } from '../widgets.tsx';

/**
 * Must return the same array until the library changes, as useSyncExternalStore compares snapshots
 * by identity.
 */
const readFolders = () => readCachedVoiceLibrary().directories;

/** The folders whose recordings are voices. A voice that is gone from its folder is gone after the next look. */
export function VoiceDirectoryList() {
  const t = useTranslate();
  const { offers, selectVoiceDirectory, scanVoiceDirectory } = useSettings().backend();
  const { status } = useVoiceLibrary();
  const directories = useSyncExternalStore(onVoiceChange, readFolders);
  // A failed refresh is ignored, and the cached folders stay on show.
  useEffect(() => void refreshVoiceLibrary().catch(() => {}), []);
  const { isBusy, problem, attempt } = useAttempt();
  const [found, setFound] = useState<number | null>(null);

  const scan = (known?: string) =>
    attempt(async () => {
      // Removes the previous count, so that it can't stand beside a new problem.
      setFound(null);
      const directory = known ?? (await selectVoiceDirectory());
      // No folder picked: nothing is scanned or changed.
      if (!directory) return;
      const entries = await scanVoiceDirectory({ directory });
      // Comes after the scan, so a failed scan leaves the folder's known voices in place. An empty
      // result is still written and reported as 0, since only null hides the count.
      await updateVoiceLibrary({ action: 'replace-directory', directory, entries });
      setFound(entries.length);
    });

  return (
    <SettingsGroup title="音色库">
      {directories.map((directory) => (
        <div key={directory} className="settings-block settings-actions">
          <TextField label="已添加的音色目录" hideLabel readOnly value={directory} onValueChange={() => {}} />
          <Button disabled={isBusy || !offers('scanVoiceDirectory')} onClick={() => void scan(directory)}>
            {t('刷新')}
          </Button>
        </div>
      ))}
      <div className="settings-block settings-actions">
        <Button
          disabled={isBusy || status === 'loading' || !offers('selectVoiceDirectory', 'scanVoiceDirectory')}
          actionId="settings.voice-library.add"
          onClick={() => void scan()}
        >
          {t('添加音色目录')}
        </Button>
        {problem && (
          <span className="settings-feedback" role="alert">
            {t(problem)}
          </span>
        )}
        {found !== null && (
          <span className="settings-feedback" role="status">
            {t('已登记 {count} 个音色。', { count: found })}
          </span>
        )}
      </div>
    </SettingsGroup>
  );
}
