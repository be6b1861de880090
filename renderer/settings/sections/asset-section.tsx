/*
 * Shows where the subject library and the sound library are kept. The subject library goes through
 * StorageMove, which calls the read function given here; that one call supplies the journal and
 * folder for the move and the file count and size for the hint below it. The sound library's field
 * loads its folder by itself and changes it at once through a folder picker, without a planned
 * move.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { useSettings } from '../dialog/settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { StorageMove } from './storage-move.tsx';

/**
 * StorageMove fills {files} and {reason}. There is no text for a completed move, so StorageMove
 * stays silent about one.
 */
const TEXTS = {
  label: '主体库目录',
  description: '下次启动时复制并校验，原目录不会删除。',
  unsupported: '当前 Web 运行环境不支持主体库迁移。',
  empty: '请先填写新的主体库绝对目录。',
  checking: '正在校验主体库目标目录与可用空间…',
  planned: '已安排主体库迁移：{files} 个文件将在下次启动复制并校验；原目录不会删除。',
  refused: '安排主体库迁移失败：{reason}',
  pending: '主体库迁移已安排，将在下次启动时复制并校验。',
  failed: '主体库迁移失败，仍使用原目录：{reason}',
  unreadable: '读取主体库状态失败：{reason}',
};

/** Where subjects, sounds and voices are kept. */
export function AssetSection({ children }: { children?: ReactNode }) {
  const t = useTranslate();
  // Without a backend both are undefined: nothing is read, and planning a move answers with the
  // unsupported text.
  const { assetCenterStatus, scheduleAssetCenterMigration } = useSettings().backend() ?? {};
  // Null hides the hint until a status has been read. The size is rounded up to whole MB:
  // 1,572,864 bytes are 1.5 MB and show as 2.
  const [held, setHeld] = useState<{ files: number; bytes: number } | null>(null);
  return (
    <>
      <SettingsGroup title="主体库">
        <StorageMove
          line="assetCenter"
          field="assetCenterDirectory"
          texts={TEXTS}
          schedule={scheduleAssetCenterMigration}
          read={async () => {
            // Undefined tells StorageMove to leave the draft as it is.
            if (!assetCenterStatus) return undefined;
            const status = objectOf(await assetCenterStatus());
            setHeld({ files: Number(status.files), bytes: Number(status.bytes) });
            return { journal: objectOf(status.migration), activeRoot: textOf(status.root) };
          }}
        />
        {held && (
          <p className="settings-hint">
            {t('{files} 个文件，{size} MB', { files: held.files, size: Math.ceil(held.bytes / 1024 ** 2) })}
          </p>
        )}
      </SettingsGroup>
      <SettingsGroup title="音效库">
        <SoundLibraryDirectoryField />
      </SettingsGroup>
      {children}
    </>
  );
}

function SoundLibraryDirectoryField() {
  const t = useTranslate();
  const { soundLibraryDirectory, soundLibrarySelectDirectory } = useSettings().backend() ?? {};
  const [directory, setDirectory] = useState('');
  const [error, setError] = useState<Failure | null>(null);
  const [busy, setBusy] = useState(false);
  // Where the function is missing, the optional call skips the whole chain, so neither handler
  // runs.
  useEffect(() => {
    soundLibraryDirectory?.().then(
      (folder) => setDirectory(textOf(folder)),
      (failed) => setError(failureOf(failed)),
    );
  }, [soundLibraryDirectory]);
  const choose = async () => {
    setError(null);
    setBusy(true);
    try {
      const folder = await soundLibrarySelectDirectory?.();
      // Any answer but a string keeps the folder that is shown.
      if (typeof folder === 'string') setDirectory(folder);
    } catch (failed) {
      setError(failureOf(failed));
    } finally {
      // Runs after a failure too; otherwise the button would stay busy.
      setBusy(false);
    }
  };
  // The text can't be typed: the field is read-only and ignores changes, so a new folder comes
  // from the button alone.
  return (
    <SettingsRow label="音效库下载目录">
      <TextField
        label="音效库下载目录"
        hideLabel
        readOnly
        value={directory}
        placeholder={soundLibrarySelectDirectory ? '正在读取…' : '使用浏览器本地存储'}
        error={error ? t(error) : undefined}
        onValueChange={() => {}}
      />
      <Button
        busy={busy}
        disabled={!soundLibrarySelectDirectory}
        actionId="settings.sound-library.choose"
        onClick={() => void choose()}
      >
        {t('选择文件夹')}
      </Button>
    </SettingsRow>
  );
}
