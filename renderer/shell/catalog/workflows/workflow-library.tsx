/*
 * Lists the bundled workflows and those of the user in two tabs, and imports, creates and opens
 * them. The catalogue and the known folders are read together into state; tab and search then only
 * filter that list while rendering. Each change goes to the backend first and ends in
 * `readChanged`, which tells the model catalogue and reads everything again, so the list is not
 * patched by hand. The workflow dialog brings its own page action, while the folder dialog shares
 * the one of the page.
 */
import { FolderPlus, Plus, Upload, Workflow } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type {
  WorkflowCatalogEntry,
  WorkflowDetail,
  WorkflowDirectoryStatus,
} from '../../../../config/contracts/agents/workflow-catalog.ts';
import { toBase64 } from '../../../backend/binary-read.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useFilePicker } from '../../../canvas-view/assets/use-file-picker.tsx';
import { useTranslate } from '../../../i18n/language.tsx';
import { shownWorkflow, unusableBecause } from '../../../model-routes/catalog/shown-workflow.ts';
import { tellModelCatalogChanged } from '../../../settings/model-catalog-event.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { CatalogPager, CatalogSearchField } from '../../../ui/controls/catalog.tsx';
import { useCatalogPage } from '../../../ui/controls/catalog-pages.ts';
import { EmptyState } from '../../../ui/controls/empty-state.tsx';
import { TextField } from '../../../ui/controls/field.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { Tabs } from '../../../ui/controls/tabs.tsx';
import { useOpenCanvas } from '../../use-workspace.ts';
import type { Workspace } from '../../workspace.ts';
import { CatalogPage } from '../catalog-page.tsx';
import { useNewest, usePageAction } from '../page-action.ts';
import { PageDialog } from '../page-dialog.tsx';
import { WorkflowDialog } from './workflow-dialog.tsx';

/**
 * Lists of nodes and links, as the ComfyUI editor saves them, instead of nodes under their ids;
 * `modelSlots` finds no place for a model in it.
 */
const BLANK = JSON.stringify({ nodes: [], links: [] }, null, 2);

/** The workflows of ComfyUI that come along, and those of the user. */
export function WorkflowLibrary({ workspace }: { workspace: Workspace }) {
  const t = useTranslate();
  const { projectId } = useOpenCanvas(workspace);
  const action = usePageAction();
  const newestList = useNewest();
  // Null means not read yet and shows the loading state; an empty list means that there is nothing
  // to show.
  const [workflows, setWorkflows] = useState<readonly WorkflowCatalogEntry[] | null>(null);
  const [view, setView] = useState('bundled');
  const [search, setSearch] = useState('');
  // Empty while no workflow is open, which is also how the dialog knows that it is closed.
  const [openId, setOpenId] = useState('');
  const [folders, setFolders] = useState<readonly WorkflowDirectoryStatus[]>([]);
  // Empty stands for the built-in folder, whose option has the same empty value whatever its path
  // is.
  const [directory, setDirectory] = useState('');
  const [isManaging, setManaging] = useState(false);
  const [newFolder, setNewFolder] = useState('');
  const { run, fail } = action;

  // Reads the list and then the folders. An answer counts only while no later read has begun, so a
  // slow older one cannot replace a newer list.
  const read = useCallback(async () => {
    const isNewest = newestList();
    const backend = getLocalBackend();
    try {
      const answer = await backend.workflowCatalog({});
      if (!answer) throw new Error('workflow_catalog_unavailable');
      // Set before the folders are asked for, so the cards need not wait for them.
      if (isNewest()) setWorkflows(answer.workflows);
      const known = (await backend.workflowDirectories()) as
        | { directories: WorkflowDirectoryStatus[] }
        | undefined;
      // Without an answer there are no folders, and the choice of where to import is not drawn.
      if (isNewest()) setFolders(known?.directories ?? []);
    } catch {
      if (!isNewest()) return;
      // A list from an earlier read stays in view. Only a failed first read becomes an empty list,
      // which ends the loading state.
      setWorkflows((now) => now ?? []);
      fail({ code: 'workflow_catalog_unavailable', values: {} });
    }
  }, [newestList, fail]);
  useEffect(() => void read(), [read]);

  /** The cards offer them, too. */
  async function readChanged(): Promise<void> {
    tellModelCatalogChanged();
    // `read` reports its own failure and does not reject because of it, so an import that worked
    // still counts as done when only the list could not be read again.
    await read();
  }

  // Stores a file as a workflow of the user and gives back its id, which naming it needs. With an
  // empty `into` the request has no `directory` at all.
  async function importFile(filename: string, content: Blob | string, into = ''): Promise<string> {
    // At once: by the time that it is there, its user may look at something else.
    setView('mine');
    const dataBase64 = await toBase64(content);
    const answer = await getLocalBackend().workflowImport({
      filename,
      dataBase64,
      ...(into && { directory: into }),
    });
    await readChanged();
    return (answer as { workflow: WorkflowDetail }).workflow.id;
  }
  /** What the page makes by itself has a name for people beside that of its file. */
  async function importNamed(filename: string, content: string, title: string): Promise<void> {
    // The import has to come first, because the title is set under the id that it returns. It has
    // already read the list by then, still without this title, hence the second reading below.
    const id = await importFile(filename, content);
    await getLocalBackend().workflowUpdateMetadata({ id, title });
    await readChanged();
  }
  const picker = useFilePicker(([file]) => {
    // The picker may hand over an empty list, and then nothing is started.
    if (!file) return;
    void run('import', async () => {
      // Goes into the folder chosen in the tab of the user's own workflows; blank ones and copies
      // pass no folder.
      await importFile(file.name, file, directory);
      return t('已导入 {name}', { name: file.name });
    });
  });
  const wanted = search.trim().toLowerCase();
  // Searches the title and description as they are shown, not as they are stored. The line break
  // between them keeps a match from spanning both: with the title `Portrait` and the description
  // `Final`, a search for `final` matches and `portraitfinal` does not.
  const shown = (workflows ?? [])
    .filter(({ source }) => source === (view === 'mine' ? 'user' : 'bundled'))
    .map((workflow) => ({ ...shownWorkflow(workflow, t), reason: unusableBecause(workflow) }))
    .filter(({ title, description }) => `${title}\n${description}`.toLowerCase().includes(wanted));
  const pages = useCatalogPage(shown, `${view} ${wanted}`);
  const opened = useRef('');
  if (openId) opened.current = openId;
  const isBusy = action.busy !== '';
  // Adding and removing a folder can both change which workflows exist, so both end with a fresh
  // read. The request comes as a function so that it starts inside `run`, which handles its
  // failure. The result tells whether it worked: the typed path is cleared only then, and after a
  // failure it is still there to be corrected.
  const changeFolders = (name: string, work: () => Promise<unknown> | undefined) =>
    run(name, async () => {
      await work();
      await readChanged();
      return undefined;
    });

  // While a dialog is open the page itself gets an empty action, so a message is not shown a
  // second time behind it.
  return (
    <CatalogPage
      view="workflows"
      title="ComfyUI 工作流"
      action={isManaging || openId ? { status: '', error: null } : action}
      actions={
        <>
          <Button
            icon={Plus}
            disabled={isBusy}
            actionId="catalog.workflow.blank"
            onClick={() =>
              void run('blank', async () => {
                // The name for people is translated, while the file name stays plain and carries
                // the time in milliseconds, which sets blank workflows made one after another
                // apart.
                const name = t('未命名工作流');
                await importNamed(`untitled-workflow-${Date.now()}.json`, BLANK, name);
                return t('已新建空白工作流：{name}', { name });
              })
            }
          >
            {t('新建空白工作流')}
          </Button>
          <Button
            look="primary"
            icon={Upload}
            busy={action.busy === 'import'}
            disabled={isBusy}
            actionId="catalog.workflow.import"
            onClick={() => picker.pickOne('.json')}
          >
            {t('导入工作流')}
          </Button>
        </>
      }
    >
      <div hidden data-testid="workflow-file">
        {picker.input}
      </div>
      <Tabs
        label="ComfyUI 工作流"
        items={[
          { value: 'bundled', label: '内置工作流', actionId: 'catalog.workflow.bundled' },
          { value: 'mine', label: '我的工作流', actionId: 'catalog.workflow.mine' },
        ]}
        value={view}
        onChange={setView}
      />
      <div className="catalog-tools">
        <CatalogSearchField value={search} placeholder="搜索工作流" onChange={setSearch} />
        {view === 'mine' && (
          <>
            {folders.length > 1 && (
              <SettingsSelect
                label="导入到"
                value={directory}
                options={folders.map((folder) => ({
                  value: folder.builtIn ? '' : folder.directory,
                  label: folder.builtIn ? '默认文件夹' : folder.directory,
                  disabled: !folder.exists && !folder.builtIn,
                }))}
                onChange={setDirectory}
              />
            )}
            <Button icon={FolderPlus} look="quiet" onClick={() => setManaging(true)}>
              {t('管理文件夹')}
            </Button>
          </>
        )}
      </div>
      {pages.items.length === 0 ? (
        <EmptyState
          icon={workflows ? Workflow : undefined}
          tone={workflows ? 'default' : 'loading'}
          title={workflows ? '没有匹配的工作流' : '正在读取工作流…'}
        />
      ) : (
        <ul className="catalog-grid-plain">
          {pages.items.map((workflow) => (
            <li key={workflow.id}>
              <article className="catalog-card" data-workflow-id={workflow.id}>
                <h2 dir="auto" title={workflow.title}>
                  {workflow.title}
                </h2>
                <p className="catalog-card-text">
                  {workflow.reason ? t(workflow.reason) : workflow.description}
                </p>
                <p>
                  {t('{count} 个节点', { count: workflow.nodeCount })}
                  {workflow.models.length > 0 &&
                    ` · ${t('{count} 个模型', { count: workflow.models.length })}`}
                </p>
                <footer>
                  <Button size="s" actionId="catalog.workflow.open" onClick={() => setOpenId(workflow.id)}>
                    {t('打开')}
                  </Button>
                </footer>
              </article>
            </li>
          ))}
        </ul>
      )}
      <CatalogPager page={pages.page} pageCount={pages.pageCount} setPage={pages.setPage} label="工作流" />
      <WorkflowDialog
        workflowId={openId}
        projectId={projectId}
        importCopy={importNamed}
        onChanged={() => void readChanged()}
        onClose={() => setOpenId('')}
      />
      <PageDialog
        open={isManaging}
        title="工作流文件夹"
        size="m"
        action={action}
        confirmLabel="添加文件夹"
        isReady={newFolder.trim() !== ''}
        actionId="catalog.workflow.folders"
        onConfirm={() =>
          void changeFolders('add', () =>
            getLocalBackend().workflowDirectoryAdd({ directory: newFolder.trim() }),
          ).then((isDone) => isDone && setNewFolder(''))
        }
        onClose={() => setManaging(false)}
      >
        <ul className="catalog-rows">
          {folders.map((folder) => (
            <li key={folder.directory}>
              <span dir="auto">{folder.directory}</span>
              <span>
                {folder.exists || folder.builtIn
                  ? t('{count} 个工作流', { count: folder.fileCount })
                  : t('找不到此文件夹')}
              </span>
              {!folder.builtIn && (
                <Button
                  size="s"
                  disabled={isBusy}
                  onClick={() =>
                    void changeFolders('remove', () =>
                      getLocalBackend().workflowDirectoryRemove({ directory: folder.directory }),
                    )
                  }
                >
                  {t('移除')}
                </Button>
              )}
            </li>
          ))}
        </ul>
        <TextField
          label="文件夹的完整路径"
          value={newFolder}
          actionId="catalog.workflow.folder"
          onValueChange={setNewFolder}
        />
      </PageDialog>
    </CatalogPage>
  );
}
