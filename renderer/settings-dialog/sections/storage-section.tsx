/*
 * Fills the general storage move with what is particular to the project storage: its texts, draft
 * field, host action and way of reading the status. The section creates the plan through the
 * settings service and hands it to StorageMove.
 */
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useSettingsService } from '../settings-context.tsx';
import type { SettingsController } from '../settings-controller.ts';
import { SettingsGroup } from '../widgets.tsx';
import { StorageMove } from './storage-move.tsx';
import { createStoragePlan } from './storage-plan.ts';

const TEXTS = {
  label: '项目存储目录',
  description: '下次启动时复制并校验全部项目，原目录不会删除。',
  unsupported: '当前 Web 运行环境不支持桌面存储迁移。',
  empty: '请先填写新的绝对存储目录。',
  checking: '正在校验目标目录与可用空间…',
  planned: '已安排迁移：下次启动将复制并校验 {files} 个文件；原目录不会删除。',
  refused: '安排迁移失败：{reason}',
  pending: '存储迁移已安排，将在下次启动时复制并校验。',
  failed: '上次存储迁移失败，仍使用原目录：{reason}',
  unreadable: '读取存储状态失败：{reason}',
  complete: '存储迁移已完成；原目录仍保留，可用于人工回滚。',
};

/**
 * Kept at module level because the service finds the plan by this function; a new function per
 * render would build and register another plan each time.
 */
const createProjectsPlan = (settings: SettingsController) =>
  createStoragePlan(settings, {
    line: 'storage',
    field: 'projectStorageDirectory',
    texts: TEXTS,
    schedule: 'scheduleStorageMigration',
    async read({ offers, storageMigrationStatus }) {
      // Undefined ends the loading quietly, leaving draft and feedback untouched.
      if (!offers('storageMigrationStatus')) return undefined;
      const journal = objectOf(await storageMigrationStatus());
      return { journal, activeRoot: textOf(journal.activeRoot) };
    },
  });

export function StorageSection() {
  return (
    <SettingsGroup title="项目存储">
      <StorageMove plan={useSettingsService(createProjectsPlan)} />
    </SettingsGroup>
  );
}
