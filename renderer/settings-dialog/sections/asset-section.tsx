/*
 * Shows where the asset library is kept, lets it be moved, and shows the download folder for
 * sounds. The move is driven by a storage plan; its status read also supplies the file count and
 * size, which go into a small store beside the plan. The sound folder has no plan: it is read from
 * the backend on mounting and replaced when another is chosen.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { failureOf } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { useSettings, useSettingsService } from '../settings-context.tsx';
import type { SettingsController } from '../settings-controller.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { StorageMove } from './storage-move.tsx';
import { createStoragePlan } from './storage-plan.ts';

/**
 * Handed as a whole to the storage plan. The names in braces are places for values, so a reworded
 * text has to keep them.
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

const createAssetsPlan = (settings: SettingsController) => {
  // Null until a status has been read, and the line with count and size is left out until then.
  const held = createStore<{ files: number; bytes: number } | null>(() => null);
  const plan = createStoragePlan(settings, {
    line: 'assetCenter',
    field: 'assetCenterDirectory',
    texts: TEXTS,
    schedule: 'scheduleAssetCenterMigration',
    async read({ offers, assetCenterStatus }) {
      // Without this call in the backend there is no status, and held stays null.
      if (!offers('assetCenterStatus')) return undefined;
      const status = objectOf(await assetCenterStatus());
      // The second argument replaces the state instead of merging into it, as the state starts out
      // as null and not as an object.
      held.setState({ files: Number(status.files), bytes: Number(status.bytes) }, true);
      return { journal: objectOf(status.migration), activeRoot: textOf(status.root) };
    },
  });
  return { plan, held };
};

/** Where subjects, sounds and voices are kept. */
export function AssetSection({ children }: { children?: ReactNode }) {
  const t = useTranslate();
  const { plan, held } = useSettingsService(createAssetsPlan);
  // Bytes are rounded up to whole MB: 1,572,864 bytes are 1.5 MB and show as 2, and a single byte
  // shows as 1.
  const content = useStore(held);
  return (
    <>
      <SettingsGroup title="主体库">
        <StorageMove plan={plan} />
        {content && (
          <p className="settings-hint">
            {t('{files} 个文件，{size} MB', {
              files: content.files,
              size: Math.ceil(content.bytes / 1024 ** 2),
            })}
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
  const { offers, soundLibraryDirectory, soundLibrarySelectDirectory } = useSettings().backend();
  // Also picks the placeholder: while directory is empty, it says either that the folder is being
  // read or that browser storage is used.
  const canChoose = offers('soundLibrarySelectDirectory');
  const [directory, setDirectory] = useState('');
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  // Runs again whenever one of the listed functions is a new one, so a backend that made them
  // afresh on each render would be asked each time.
  useEffect(() => {
    if (!offers('soundLibraryDirectory')) return;
    soundLibraryDirectory().then(
      (folder) => setDirectory(textOf(folder)),
      (error) => setProblem(failureOf(error)),
    );
  }, [offers, soundLibraryDirectory, setProblem]);
  const choose = async () => {
    const folder = await soundLibrarySelectDirectory();
    // Any answer other than a string leaves the shown folder unchanged.
    if (typeof folder === 'string') setDirectory(folder);
  };
  return (
    <SettingsRow label="音效库下载目录">
      <TextField
        label="音效库下载目录"
        hideLabel
        readOnly
        value={directory}
        placeholder={canChoose ? '正在读取…' : '使用浏览器本地存储'}
        error={problem ? t(problem) : undefined}
        onValueChange={() => {}}
      />
      <Button
        busy={isBusy}
        disabled={!canChoose}
        actionId="settings.sound-library.choose"
        onClick={() => void attempt(choose)}
      >
        {t('选择文件夹')}
      </Button>
    </SettingsRow>
  );
}
