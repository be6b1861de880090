/*
 * Lets the user edit the model folders of this machine, rescan them and see the indexed files.
 * Folder text and the model list are component state, and opening the dialog fills both from the
 * backend. Saving and rescanning get a fresh catalog and pass it to one function, which updates
 * the list and announces the catalog on the window. These jobs share one page action, so its busy
 * name locks the controls and its messages appear beside the buttons. Adaptation news arrives
 * through a separate subscription and is joined to the rows by model id.
 */
import { FolderPlus, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { failure } from '../../../config/contracts/failure.ts';
import type { ListedModel, ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  type ModelAutoAdaptationStatus,
  onModelAdaptationStatus,
} from '../../model-routes/model-adaptation.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../settings/model-catalog-event.ts';
import {
  type FolderText,
  foldersIn,
  saveFolders,
  withRead,
} from '../../settings-dialog/generation-models/folder-text.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { PageMessages } from '../catalog/catalog-page.tsx';
import { usePageAction } from '../catalog/page-action.ts';
import { ModelFileRow } from './model-file-row.tsx';
import { countModels, joinedFolders } from './model-files.ts';
import './model-files.css';
import { ModelPackageList } from './model-package-list.tsx';
import { ModelSearch } from './model-search.tsx';

export interface ModelSettingsModalProps {
  isOpen: boolean;
  onClose(): void;
  /** The folders are saved. */
  onSaved?(): void;
}

/** Where the model files of this machine lie, which there are, and how far each can be used. */
export function ModelSettingsModal({ isOpen, onClose, onSaved }: ModelSettingsModalProps) {
  const t = useTranslate();
  const action = usePageAction();
  // The read half holds the folders as last reported and the typed half holds what the box shows;
  // a save sets both to the same text.
  const [folders, setFolders] = useState<FolderText>({ read: '', typed: '' });
  // Takes a function instead of a finished text, so a folder picked later is added to the newest
  // text and not to that of the render in which the button was clicked.
  const type = (change: (typed: string) => string) =>
    setFolders(({ read, typed }) => ({ read, typed: change(typed) }));
  const [models, setModels] = useState<readonly ListedModel[]>([]);
  const adaptations = useAdaptations();
  const backend = getLocalBackend();

  /** Menus and voices read it anew. */
  function take(catalog: ModelCatalogView): void {
    setModels(catalog.models);
    const detail = { models: catalog.models };
    // Listeners run synchronously inside this call, so they have the new models before the caller
    // of take goes on.
    window.dispatchEvent(new CustomEvent(MODEL_CATALOG_CHANGED_EVENT, { detail }));
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: read anew each time that it opens
  useEffect(() => {
    // The effect also runs when the dialog closes, and then there is nothing to load.
    if (!isOpen) return;
    void action.run('open', async () => {
      const catalog = await backend.modelCatalog(undefined, { indexOnly: true });
      // Without a catalog the list already shown stays, while the folder text is still merged,
      // with an empty list of roots. No catalog event goes out on opening, unlike after a save or
      // a scan.
      if (catalog) setModels(catalog.models);
      setFolders((text) => withRead(text, catalog?.config?.roots ?? []));
      return undefined;
    });
  }, [isOpen]);

  const saveModelDirectories = () =>
    action.run('save', async () => {
      const catalog = await saveFolders(backend, folders);
      // Roots come back as one line: two folders a and b become "a;b", even if they were typed on
      // separate lines. If the catalog names no roots, the typed text is kept.
      const roots = catalog.config?.roots?.join(';') ?? folders.typed;
      setFolders({ read: roots, typed: roots });
      // The list and the window's listeners are updated before the parent hears of the save. If
      // saving rejects, none of these steps run and the typed text stays as it was.
      take(catalog);
      onSaved?.();
      const { files } = countModels(catalog);
      return t('目录设置已保存，发现 {files} 个模型文件；运行时尚未验证。', { files });
    });
  const rescanModelDirectories = () =>
    action.run('scan', async () => {
      // No folders are passed along, so text typed but not yet saved has no part in the scan; it
      // stays in the box untouched.
      const catalog = await backend.modelCatalog();
      take(catalog);
      const told =
        '扫描完成：{files} 个文件已索引，{ready} 个已登记运行时，{open} 个需要适配。未加载任何模型。';
      return t(told, countModels(catalog));
    });
  const addModelDirectory = () =>
    action.run(
      'add',
      async () => {
        const folder = await backend.selectModelDirectory();
        // A result that is not a string ends the action without a message and leaves the text
        // alone.
        if (typeof folder !== 'string') return undefined;
        // Changes only the text in the box; the backend gets the folder when the user saves.
        type((typed) => joinedFolders([...foldersIn(typed), folder]));
        return t('已选择模型文件夹；点击“保存目录”后写入本地索引。');
      },
      (error) =>
        failure('model_directory_not_chosen', { reason: error instanceof Error ? error.message : '' }),
    );

  // The busy name is empty when idle. While an action runs, its name decides which button shows
  // progress, and the other controls here are disabled too.
  const isBusy = action.busy !== '';
  return (
    <Dialog open={isOpen} title="模型文件" size="l" onClose={onClose} actionId="model-files">
      <div className="model-files">
        <TextArea
          label="模型目录"
          value={folders.typed}
          rows={2}
          disabled={isBusy}
          actionId="model-files.folders"
          onValueChange={(text) => type(() => text)}
        />
        <p className="model-files-hint">{t('多个文件夹用分号或换行分隔。')}</p>
        <div className="model-files-actions">
          {backend.offers('selectModelDirectory') && (
            <Button icon={FolderPlus} disabled={isBusy} onClick={() => void addModelDirectory()}>
              {t('添加文件夹')}
            </Button>
          )}
          <Button
            icon={RefreshCw}
            busy={action.busy === 'scan'}
            disabled={isBusy}
            actionId="model-files.scan"
            onClick={() => void rescanModelDirectories()}
          >
            {t('重新扫描')}
          </Button>
          <Button
            look="primary"
            busy={action.busy === 'save'}
            disabled={isBusy}
            actionId="model-files.save"
            onClick={() => void saveModelDirectories()}
          >
            {t('保存目录')}
          </Button>
          <PageMessages action={action} />
        </div>
        <ModelSearch onDownloaded={take} />
        <ModelPackageList models={models} isOpen={isOpen} />
        <section aria-label={t('模型文件')}>
          <h3>
            {t('已索引的文件')} ({models.length})
          </h3>
          {models.length === 0 && <p className="model-files-hint">{t('还没有找到模型文件。')}</p>}
          <ul className="model-files-list">
            {models.map((model) => (
              <ModelFileRow key={model.id} model={model} adaptation={adaptations.get(model.id)} />
            ))}
          </ul>
        </section>
      </div>
    </Dialog>
  );
}

/** The last news of each model. */
function useAdaptations(): ReadonlyMap<string, ModelAutoAdaptationStatus> {
  // Starts empty at mount, so a row gets undefined until the first news of its model arrives.
  const [known, setKnown] = useState<ReadonlyMap<string, ModelAutoAdaptationStatus>>(new Map());
  // What the subscription returns serves as the effect's cleanup. Each status goes into a copy of
  // the map, because React skips the update when it is handed the same object. News for a, then b,
  // then a again leaves two entries, with the later status for a.
  useEffect(
    () =>
      onModelAdaptationStatus((status) => setKnown((before) => new Map(before).set(status.modelId, status))),
    [],
  );
  return known;
}
