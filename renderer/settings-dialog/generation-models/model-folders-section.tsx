/*
 * Renders the settings group in which this machine's model folders are typed, scanned, added,
 * replaced and removed, with a button that lists the indexed files. The text field is bound to
 * localModelDirectory of the settings draft, and the rows below it are parsed from that same text,
 * so both change together. Work on folders goes to the object made by createModelFolders, which
 * writes the outcome back into the draft and reports it on the modelFolders line. The listed files
 * come from the model catalog and not from the draft, so typing a folder doesn't change them until
 * a scan has run.
 */
import { FolderPlus, RefreshCw, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { DownloadAgainst } from '../../downloads/download-control.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import type { ModelCatalogState } from '../../model-routes/catalog/catalog-sources.ts';
import type { LocalModelRecord } from '../../model-routes/catalog/local-model-scanner.ts';
import { useGenerationModelCatalog } from '../../model-routes/catalog/use-model-catalog.ts';
import { MODEL_CATALOG_CHANGED_EVENT, OPEN_MODEL_FILES_EVENT } from '../../settings/model-catalog-event.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { SettingsFeedback, useSettings, useSettingsDraft, useSettingsService } from '../settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { foldersIn } from './folder-text.ts';
import { indexedFiles } from './indexed-files.ts';
import { createModelFolders } from './model-folders.ts';

/** Where this machine's models lie. Files are only listed, never loaded. */
export function ModelFoldersSection() {
  const t = useTranslate();
  // createModelFolders also registers itself for the saving of the settings by lookAfter. Calling
  // it directly in render would register another one each time, and would make the effect below
  // subscribe anew.
  const folders = useSettingsService(createModelFolders);
  const { backend, patchDraft } = useSettings();
  const { localModelDirectory = '' } = useSettingsDraft();
  const { models, productRegistry } = useGenerationModelCatalog();
  // The first folder is the default and gets no row with a bin, since only extras can be removed.
  // For '/models; /voices' first is '/models' and extra is ['/voices'].
  const [first, ...extra] = foldersIn(localModelDirectory);
  // Reads the stored folders when the page appears and again after each change of the catalog.
  // Text that was typed but not saved survives this, because readRoots merges instead of
  // overwriting.
  useEffect(() => {
    // Taken out once, so that adding and removing the listener name the same function. It needs no
    // this, as its state lies in the closure of createModelFolders.
    const { readRoots } = folders;
    void readRoots();
    // The dialog of model files opens above this page, and changes them, too.
    window.addEventListener(MODEL_CATALOG_CHANGED_EVENT, readRoots);
    return () => window.removeEventListener(MODEL_CATALOG_CHANGED_EVENT, readRoots);
  }, [folders]);
  // Without a folder chooser both buttons that need one disappear; typing a path and scanning it
  // remain possible.
  const canChoose = backend().offers('selectModelDirectory');
  return (
    <SettingsGroup title="本机模型目录">
      <SettingsRow label="默认目录" description="多个目录用分号隔开">
        <TextField
          label="默认目录"
          hideLabel
          value={localModelDirectory}
          actionId="settings.model.folders"
          onValueChange={(text) => patchDraft({ localModelDirectory: text })}
          onEnter={() => void folders.scanLocalModelDirectories()}
        />
        <Button actionId="settings.model.scan" onClick={() => void folders.scanLocalModelDirectories()}>
          {t('扫描')}
        </Button>
      </SettingsRow>
      {extra.map((folder) => (
        <SettingsRow key={folder} label={folder}>
          <IconButton
            icon={Trash2}
            label={`${t('移除目录')} ${folder}`}
            onClick={() => void folders.removeModelDirectory(folder)}
          />
        </SettingsRow>
      ))}
      <div className="settings-block settings-actions">
        {canChoose && (
          <>
            <Button
              size="s"
              icon={FolderPlus}
              actionId="settings.model.add-folder"
              onClick={() => void folders.addModelDirectory('append')}
            >
              {t(first ? '添加其他目录' : '选择文件夹')}
            </Button>
            {first && (
              <Button size="s" onClick={() => void folders.addModelDirectory('replace-default')}>
                {t('更改默认目录')}
              </Button>
            )}
          </>
        )}
        <Button
          size="s"
          actionId="settings.model.files"
          onClick={() => window.dispatchEvent(new Event(OPEN_MODEL_FILES_EVENT))}
        >
          {t('管理模型文件')}
        </Button>
        <IndexedModelListButton models={models} productRegistry={productRegistry} />
        <IconButton icon={RefreshCw} label="刷新" onClick={() => void folders.refreshModelCatalog()} />
      </div>
      <SettingsFeedback line="modelFolders" />
    </SettingsGroup>
  );
}

interface IndexedModelListButtonProps {
  /**
   * Records of any kind and state may be given; indexedFiles decides which of them become rows.
   */
  models: readonly LocalModelRecord[];
  productRegistry: ModelCatalogState['productRegistry'];
}

/** The model files that were found, of whatever kind. */
export function IndexedModelListButton({ models, productRegistry }: IndexedModelListButtonProps) {
  const t = useTranslate();
  // The popover is placed against this element, so the ref must stay on the button that opens it.
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Worked out once for both the number on the button and the rows in the popover, so that the two
  // agree. An empty result still opens the popover, with a hint in place of rows.
  const listed = indexedFiles(models, productRegistry);
  // The button toggles, while the popover can only close itself through onClose. A row with a
  // problem shows its text and passes the same problem to DownloadAgainst; a row without one is
  // the name alone.
  return (
    <>
      <Button
        ref={button}
        size="s"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        actionId="settings.model.indexed-files"
        onClick={() => setOpen(!isOpen)}
      >
        {t('已索引模型列表')} ({listed.length})
      </Button>
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={button}
        label="已索引模型列表"
        side="top"
        align="end"
        width={390}
      >
        {listed.length === 0 && <p className="settings-hint">{t('暂无已索引模型文件')}</p>}
        <ul className="indexed-models">
          {listed.map(({ id, name, problem }) => (
            <li key={id}>
              {name}
              {problem && <small className="settings-hint">{t(problem)}</small>}
              {problem && <DownloadAgainst problem={problem} />}
            </li>
          ))}
        </ul>
      </Popover>
    </>
  );
}
