/*
 * Lists the folders that are models as a whole, and lets somebody prepare or check them or remove
 * their records. The entries are joined from the models passed in and the records read from the
 * local backend. The rows share one page action, so while it is busy the buttons of all rows are
 * disabled. Preparing and removing read the records again, which brings the new state to the row,
 * while checking only gives a message.
 */
import { useCallback, useEffect, useState } from 'react';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ListedModel } from '../../../config/contracts/models/catalog-view.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import { PageMessages } from '../catalog/catalog-page.tsx';
import { type PageAction, usePageAction } from '../catalog/page-action.ts';
import {
  type ModelPackageEntry,
  type ModelPackageRecord,
  modelPackageEntries,
  packageNeed,
} from './model-files.ts';

const PREPARED = 'workflow-prepared';
const STATES: Readonly<Record<string, string>> = {
  [PREPARED]: '可以使用：工作流已在工作流库中。',
  stale: '模型文件有变化，请重新准备。',
  'missing-workflow': '它的工作流已被删除，请重新准备。',
  'not-prepared': '尚未准备。',
};

/** Folders that are models as a whole. Preparing one makes a workflow of it. */
export function ModelPackageList({ models, isOpen }: { models: readonly ListedModel[]; isOpen: boolean }) {
  const t = useTranslate();
  const action = usePageAction();
  const [records, setRecords] = useState<readonly ModelPackageRecord[]>([]);
  // Kept the same between renders, because the effect below depends on it and would otherwise read
  // again after each render.
  const read = useCallback(async () => {
    const answer = objectOf(await getLocalBackend().modelPackages());
    setRecords(listOf(answer.packages) as ModelPackageRecord[]);
  }, []);
  useEffect(() => {
    // Read anew at each opening. When that fails the records are emptied, and folders found among
    // the models are still listed, as not prepared.
    if (isOpen) read().catch(() => setRecords([]));
  }, [isOpen, read]);
  const entries = modelPackageEntries(models, records);
  // Has to stay below the hooks, which must run in the same order at each render.
  if (entries.length === 0) return null;
  return (
    <section aria-label={t('模型包')}>
      <header className="model-files-actions">
        <h3>{t('模型包')}</h3>
        <PageMessages action={action} />
      </header>
      <ul className="model-files-list">
        {entries.map((entry) => (
          <PackageRow key={entry.root} entry={entry} action={action} onChanged={read} />
        ))}
      </ul>
    </section>
  );
}

interface PackageRowProps {
  entry: ModelPackageEntry;
  action: PageAction;
  onChanged(): Promise<void>;
}

function PackageRow({ entry: { root, name, record }, action, onChanged }: PackageRowProps) {
  const t = useTranslate();
  const backend = getLocalBackend();
  // A status without a sentence of its own is told as still needing preparation.
  const stateOf = (status: string) => t(STATES[status] ?? '还需要准备。');

  const prepare = () =>
    action.run(root, async () => {
      // No answer counts as not running, and the capture is skipped. A capture that fails is
      // passed over and the preparation goes on, but a failing comfyState ends the action before
      // it.
      const { state, origin } = (await backend.comfyState()) ?? {};
      // What ComfyUI can load, only a running one tells.
      if (state === 'ready' && origin) await backend.comfySchemaCapture({ origin }).catch(() => {});
      await backend.modelPackagePrepare({ packageRoot: root });
      // Its line says what came of it.
      await onChanged();
      return undefined;
    });
  // Checking and removing need the record's packageName. Their buttons are drawn only when there
  // is a record, which is what both assertions rest on.
  const check = () =>
    action.run(root, async () => {
      const found = objectOf(await backend.modelPackagePreflight({ packageName: record!.packageName }));
      // The message gives the status just found; the records aren't read again, so the row's own
      // line stays as it was.
      return `${name}：${stateOf(String(found.status))}`;
    });
  const remove = () =>
    action.run(root, async () => {
      await backend.modelPackageRemove({ packageName: record!.packageName });
      // Without its record, a folder that is also found among the models stays in the list as not
      // prepared, and one known only from the record leaves it.
      await onChanged();
      return t('准备记录已移除；模型文件和工作流仍保留。');
    });

  const isBusy = action.busy !== '';
  // A record with another status gets the sentence made from its reason. With a prepared record,
  // or none, the sentence comes from STATES.
  const isPrepared = record?.status === PREPARED;
  return (
    <li className="model-file">
      <div>
        <strong>{name}</strong>
        <small className="model-file-path" title={root}>
          {root}
        </small>
        <small role="status">
          {record && !isPrepared ? (
            <SaidText said={packageNeed(record)} />
          ) : (
            stateOf(record?.status ?? 'not-prepared')
          )}
        </small>
      </div>
      <Button
        size="s"
        busy={action.busy === root}
        disabled={isBusy}
        actionId="model-packages.prepare"
        onClick={() => void prepare()}
      >
        {t(record ? '重新准备' : '准备')}
      </Button>
      {record && (
        <>
          <Button size="s" disabled={isBusy} actionId="model-packages.check" onClick={() => void check()}>
            {t('检查')}
          </Button>
          <Button size="s" disabled={isBusy} actionId="model-packages.remove" onClick={() => void remove()}>
            {t('移除记录')}
          </Button>
        </>
      )}
    </li>
  );
}
