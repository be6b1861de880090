import {
  Download,
  EllipsisVertical,
  FolderInput,
  FolderPlus,
  Images,
  LayoutGrid,
  Pencil,
  Plus,
  RotateCcw,
  Scissors,
  Send,
  Trash2,
  Upload,
  X,
} from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { CanvasAssetGrid } from '../../../canvas-view/assets/canvas-asset-grid.tsx';
import { CatalogProblem } from '../../../canvas-view/assets/catalog-problem.tsx';
import { useFilePicker } from '../../../canvas-view/assets/use-file-picker.tsx';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { CatalogSearchField } from '../../../ui/controls/catalog.tsx';
import { EmptyState } from '../../../ui/controls/empty-state.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { Tabs } from '../../../ui/controls/tabs.tsx';
import { Dialog } from '../../../ui/surfaces/dialog.tsx';
import { Menu, type MenuEntry, pointAnchor } from '../../../ui/surfaces/menu.tsx';
import type { Anchor } from '../../../ui/surfaces/use-popover-placement.ts';
import { useOpenCanvas, useProjectCatalog } from '../../use-workspace.ts';
import type { Workspace } from '../../workspace.ts';
import { CatalogPage } from '../catalog-page.tsx';
import { useNewest, usePageAction } from '../page-action.ts';
import './asset-center.css';
import { createAssetCenterOperations } from './asset-center-operations.ts';
import { type AssetForm, AssetFormDialog, formFor } from './asset-form.tsx';
import { AssetPreview } from './asset-preview.tsx';
import { AssetThumbnail } from './asset-thumbnail.tsx';
import {
  type AssetFolder,
  type AssetView,
  assetsOfView,
  foldersIn,
  isSubject,
  labelOf,
  matching,
  promotionCounts,
  SAVED,
  SUBJECT_CLASSES,
} from './asset-views.ts';
import { AttachedFiles } from './attached-files.tsx';
import { coverOfSubject, useAssetActions } from './use-asset-actions.ts';

const VIEWS: readonly { value: AssetView; label: string }[] = [
  { value: 'files', label: '全部素材' },
  { value: 'subjects', label: '主体' },
  { value: 'suggested', label: 'Agent 推荐' },
  { value: 'trash', label: '废纸篓' },
];
const EMPTY: Readonly<Record<AssetView, string>> = {
  files: '还没有素材',
  subjects: '还没有主体',
  suggested: '没有等待采纳的推荐',
  trash: '废纸篓是空的',
};
const LEDGER_LIMIT = 500;
const NO_ANCHOR = pointAnchor(0, 0);

interface Filing {
  folders: readonly AssetFolder[];
  assignments: Readonly<Record<string, unknown>>;
  promotions: ReadonlyMap<string, number>;
}

/** Everything that the open project holds, whichever canvas shows it. */
export function AssetCenter({ workspace }: { workspace: Workspace }) {
  const { canvas, projectId } = useOpenCanvas(workspace);
  return <ProjectAssets key={projectId} workspace={workspace} canvas={canvas} />;
}

type CanvasOfWorkspace = ReturnType<typeof useOpenCanvas>['canvas'];

function ProjectAssets({ workspace, canvas }: { workspace: Workspace; canvas: CanvasOfWorkspace }) {
  const t = useTranslate();
  const { projectId } = canvas;
  const { projects } = useProjectCatalog(workspace);
  const catalog = useProjectAssetCatalog(projectId);
  const { entries: assets, assetCatalogState, error, handleReloadAssetCatalog } = catalog;
  const action = usePageAction();
  const [view, setView] = useState<AssetView>('files');
  const [search, setSearch] = useState('');
  const [folderId, setFolderId] = useState('');
  const [selected, setSelected] = useState<readonly string[]>([]);
  const [form, setForm] = useState<AssetForm | null>(null);
  const [shownId, setShownId] = useState('');
  const [menu, setMenu] = useState<{ label: string; entries: MenuEntry[]; anchor: Anchor } | null>(null);
  const { filing, readFiling } = useFiling(projectId);
  const { folders, assignments, promotions } = filing;

  const newest = useRef(assets);
  newest.current = assets;
  const operations = useMemo(() => createAssetCenterOperations(canvas, () => newest.current), [canvas]);
  const targetProjects = projects.flatMap(({ projectId: id, title, unavailable }) =>
    id === projectId || unavailable ? [] : { projectId: id, label: title || id },
  );
  const clearSelection = () => setSelected([]);
  const actions = useAssetActions({
    projectId,
    action,
    operations,
    assets,
    folders,
    targetProjects,
    setForm,
    clearSelection,
    reload() {
      handleReloadAssetCatalog();
      readFiling();
    },
  });
  const picker = useFilePicker((files) => void actions.importFiles(files));
  const subjectPicker = useFilePicker((files) => {
    const [first, ...others] = files;
    if (others.length > 0) actions.importSubjects(files);
    else if (first) setForm(formFor('subject', { file: first, name: first.name }));
  });

  const counts = useMemo(
    () => Object.fromEntries(VIEWS.map(({ value }) => [value, assetsOfView(assets, value).length])),
    [assets],
  );
  const ofView = useMemo(() => assetsOfView(assets, view), [assets, view]);
  const inFolder =
    folderId && view === 'files' ? ofView.filter((asset) => assignments[asset.assetId] === folderId) : ofView;
  const shown = matching(inFolder, search);
  const byId = new Map(shown.map((asset) => [asset.assetId, asset]));
  const chosen = selected.flatMap((id) => byId.get(id) ?? []);
  const isBusy = action.busy !== '';
  const open = (next: AssetForm) => {
    action.fail(null);
    setForm(next);
  };
  const toggle = (assetId: string) =>
    setSelected((now) => (now.includes(assetId) ? now.filter((id) => id !== assetId) : [...now, assetId]));
  const changeView = (next: string) => {
    setView(next as AssetView);
    clearSelection();
  };

  const folderEntries = (moved: readonly ProjectAsset[]): MenuEntry[] => [
    ...folders.map((folder) => ({
      id: folder.folderId,
      label: folder.name,
      onSelect: () => void actions.moveToFolder(moved, folder.folderId),
    })),
    { id: 'none', label: '不放在文件夹中', onSelect: () => void actions.moveToFolder(moved, null) },
  ];
  const entriesOf = (asset: ProjectAsset): MenuEntry[] => {
    if (view === 'trash') {
      return [
        { id: 'restore', label: '恢复', icon: RotateCcw, onSelect: () => void actions.restore([asset]) },
      ];
    }
    const ofSubject: MenuEntry[] = [
      { id: 'prompt', label: '编辑提示词', onSelect: () => open(formFor('prompt', { asset })) },
      {
        id: 'append',
        label: '添加附件',
        icon: Plus,
        onSelect: () => open(formFor('append', { target: asset.assetId })),
      },
      { id: 'crop', label: '裁切封面', icon: Scissors, onSelect: () => void actions.openCrop(asset) },
    ];
    return [
      { id: 'place', label: '放到当前画布', icon: LayoutGrid, onSelect: () => void actions.place(asset) },
      { id: 'info', label: '编辑信息', icon: Pencil, onSelect: () => open(formFor('info', { asset })) },
      ...(isSubject(asset) ? ofSubject : []),
      { id: 'export', label: '导出', icon: Download, onSelect: () => void actions.exportFiles([asset]) },
      '-',
      { id: 'copy', label: '复制到其他项目', icon: Send, onSelect: () => open(toProject('copy', asset)) },
      { id: 'move', label: '移动到其他项目', onSelect: () => open(toProject('move', asset)) },
      '-',
      {
        id: 'delete',
        label: '删除',
        icon: Trash2,
        danger: true,
        onSelect: () => {
          setSelected([asset.assetId]);
          open(formFor('delete'));
        },
      },
    ];
  };
  const toProject = (kind: 'copy' | 'move', asset: ProjectAsset) =>
    formFor(kind, { asset, target: targetProjects[0]?.projectId ?? '' });
  const folder = folders.find((each) => each.folderId === folderId);
  const shownAsset = assets.find(({ assetId }) => assetId === shownId);

  return (
    <CatalogPage
      view="assets"
      title="资产中心"
      action={form ? { status: '', error: null } : action}
      actions={
        <>
          <Button
            icon={Plus}
            disabled={isBusy}
            actionId="asset-center.new-subject"
            onClick={subjectPicker.pick}
          >
            {t('新建主体')}
          </Button>
          <Button
            look="primary"
            icon={Upload}
            busy={action.busy === 'import'}
            disabled={isBusy}
            actionId="asset-center.import"
            onClick={picker.pick}
          >
            {t('导入文件')}
          </Button>
        </>
      }
    >
      <div hidden data-testid="asset-files">
        {picker.input}
      </div>
      <div hidden data-testid="subject-files">
        {subjectPicker.input}
      </div>
      <Tabs
        label="资产中心"
        items={VIEWS.map((item) => ({
          ...item,
          count: counts[item.value],
          actionId: `asset-center.view-${item.value}`,
        }))}
        value={view}
        onChange={changeView}
      />
      <div className="catalog-tools">
        <CatalogSearchField value={search} placeholder="搜索素材" onChange={setSearch} />
        {view === 'files' && (
          <>
            {folders.map((each) => (
              <Button
                key={each.folderId}
                size="s"
                look={each.folderId === folderId ? 'secondary' : 'quiet'}
                aria-pressed={each.folderId === folderId}
                onClick={() => setFolderId(each.folderId === folderId ? '' : each.folderId)}
              >
                {each.name}
              </Button>
            ))}
            {folder && (
              <>
                <IconButton
                  icon={Pencil}
                  label="重命名文件夹"
                  disabled={isBusy}
                  onClick={() => open(formFor('folder', { folder, name: folder.name }))}
                />
                <IconButton
                  icon={X}
                  label="删除文件夹，素材会保留"
                  disabled={isBusy}
                  onClick={() => void actions.deleteFolder(folder)}
                />
              </>
            )}
            <IconButton
              icon={FolderPlus}
              label="新建文件夹"
              disabled={isBusy}
              actionId="asset-center.new-folder"
              onClick={() => open(formFor('folder'))}
            />
          </>
        )}
      </div>
      {chosen.length > 0 && (
        <div className="catalog-tools asset-center-selection">
          <span>{t('已选择 {count} 项', { count: chosen.length })}</span>
          {view === 'trash' ? (
            <Button
              size="s"
              icon={RotateCcw}
              disabled={isBusy}
              actionId="asset-center.restore"
              onClick={() => void actions.restore(chosen)}
            >
              {t('恢复')}
            </Button>
          ) : (
            <>
              {view === 'suggested' && (
                <Button size="s" disabled={isBusy} onClick={() => void actions.adopt(chosen)}>
                  {t('采纳')}
                </Button>
              )}
              {chosen.some(({ classification }) => classification === SAVED) && (
                <Button size="s" disabled={isBusy} onClick={() => void actions.joinProject(chosen)}>
                  {t('加入项目')}
                </Button>
              )}
              <Button
                size="s"
                icon={Images}
                disabled={isBusy}
                actionId="asset-center.collage"
                onClick={() => void actions.setCollage(chosen)}
              >
                {t('设为拼贴封面')}
              </Button>
              {view === 'files' && folders.length > 0 && (
                <Button
                  size="s"
                  icon={FolderInput}
                  disabled={isBusy}
                  onClick={({ currentTarget }) =>
                    setMenu({
                      label: '移动到文件夹',
                      entries: folderEntries(chosen),
                      anchor: { current: currentTarget },
                    })
                  }
                >
                  {t('移动到文件夹')}
                </Button>
              )}
              <Button
                size="s"
                icon={Download}
                disabled={isBusy}
                onClick={() => void actions.exportFiles(chosen)}
              >
                {t('导出')}
              </Button>
              <Button
                size="s"
                look="danger"
                icon={Trash2}
                disabled={isBusy}
                actionId="asset-center.delete"
                onClick={() => open(formFor('delete'))}
              >
                {t('删除')}
              </Button>
            </>
          )}
          <Button size="s" look="quiet" onClick={clearSelection}>
            {t('取消选择')}
          </Button>
        </div>
      )}
      {view === 'suggested' && chosen.length === 0 && shown.length > 1 && (
        <div className="catalog-tools">
          <Button size="s" disabled={isBusy} onClick={() => void actions.adopt(shown)}>
            {t('全部采纳')}
          </Button>
        </div>
      )}
      <CatalogProblem error={error} onRetry={handleReloadAssetCatalog} />
      {shown.length === 0 ? (
        !error && (
          <EmptyState
            tone={assetCatalogState === 'loading' ? 'loading' : 'default'}
            title={
              assetCatalogState === 'loading'
                ? '正在读取资产…'
                : inFolder.length > 0
                  ? '没有符合条件的资产'
                  : EMPTY[view]
            }
          />
        )
      ) : (
        <CanvasAssetGrid
          items={shown}
          itemKey={({ assetId }) => assetId}
          className="catalog-grid"
          resetKey={JSON.stringify([view, search, folderId])}
          minItemWidth={180}
          estimateHeight={(width) => width * 0.75 + 72}
          actionUiId="asset-center.list"
        >
          {(asset) => (
            <article
              className="catalog-card"
              data-asset-id={asset.assetId}
              data-selected={selected.includes(asset.assetId) || undefined}
            >
              <button
                type="button"
                className="catalog-card-open"
                aria-label={t('打开“{name}”', { name: labelOf(asset) })}
                onClick={() => setShownId(asset.assetId)}
              >
                <AssetThumbnail asset={coverOfSubject(asset, assets)} projectId={projectId} />
              </button>
              <input
                type="checkbox"
                className="asset-center-choice"
                aria-label={t('选择“{name}”', { name: labelOf(asset) })}
                checked={selected.includes(asset.assetId)}
                onChange={() => toggle(asset.assetId)}
              />
              <div className="catalog-card-head">
                <div>
                  <h2 dir="auto" title={labelOf(asset)}>
                    {labelOf(asset)}
                  </h2>
                  <p>
                    {factsOf(asset, promotions.get(asset.assetId) ?? 0)
                      .map((fact) => t(fact))
                      .join(' · ')}
                  </p>
                </div>
                <IconButton
                  icon={EllipsisVertical}
                  label="更多操作"
                  aria-haspopup="menu"
                  disabled={isBusy}
                  actionId="asset-center.menu"
                  onClick={({ currentTarget }) =>
                    setMenu({
                      label: labelOf(asset),
                      entries: entriesOf(asset),
                      anchor: { current: currentTarget },
                    })
                  }
                />
              </div>
            </article>
          )}
        </CanvasAssetGrid>
      )}
      <Menu
        open={menu !== null}
        anchor={menu?.anchor ?? NO_ANCHOR}
        label={menu?.label ?? ''}
        entries={menu?.entries ?? []}
        onClose={() => setMenu(null)}
      />
      <AssetFormDialog
        form={form}
        action={action}
        targetProjects={targetProjects}
        subjects={assets.filter((asset) => isSubject(asset) && !asset.hidden && !asset.tombstoned)}
        chosenCount={chosen.length}
        onChange={setForm}
        onCommit={(given) => (given.kind === 'delete' ? void actions.remove(chosen) : actions.commit(given))}
        onReplace={actions.replace}
        onClose={() => setForm(null)}
      />
      <Dialog
        open={shownAsset !== undefined}
        size="l"
        title={shownAsset ? labelOf(shownAsset) : ''}
        onClose={() => setShownId('')}
      >
        {shownAsset && <AssetDetails asset={shownAsset} assets={assets} projectId={projectId} />}
      </Dialog>
    </CatalogPage>
  );
}

function AssetDetails({
  asset,
  assets,
  projectId,
}: {
  asset: ProjectAsset;
  assets: readonly ProjectAsset[];
  projectId: string;
}) {
  const t = useTranslate();
  const attached = listOf(asset.attachments).flatMap(
    (id) => assets.find(({ assetId, tombstoned }) => assetId === id && !tombstoned) ?? [],
  );
  return (
    <>
      <AssetPreview asset={asset} projectId={projectId} />
      {[asset.description, asset.prompt]
        .map(textOf)
        .filter(Boolean)
        .map((text) => (
          <p key={text} className="asset-center-text">
            {text}
          </p>
        ))}
      {attached.length > 0 && (
        <>
          <h3>{t('附件')}</h3>
          <AttachedFiles files={attached} projectId={projectId} />
        </>
      )}
    </>
  );
}

const KINDS: Readonly<Record<string, string>> = { image: '图片', video: '视频', audio: '音频', text: '文本' };

function factsOf(asset: ProjectAsset, promotions: number): string[] {
  const subjectClass = SUBJECT_CLASSES.find(({ value }) => value === asset.classification);
  const facts = [subjectClass?.label ?? KINDS[asset.kind ?? ''] ?? '文件'];
  return promotions > 0 ? [...facts, '已用于画布'] : facts;
}

/** Folders, and how often each asset was used. What can't be read changes nothing. */
function useFiling(projectId: string) {
  const [filing, setFiling] = useState<Filing>({ folders: [], assignments: {}, promotions: new Map() });
  const newest = useNewest();
  const readFiling = useCallback(() => {
    const isNewest = newest();
    const backend = getLocalBackend();
    const keep = (part: Partial<Filing>) => isNewest() && setFiling((now) => ({ ...now, ...part }));
    void backend
      ?.projectReadModels?.({ projectId })
      .then(({ assetFolders, assetFolderAssignments }) =>
        keep({ folders: foldersIn(listOf(assetFolders)), assignments: objectOf(assetFolderAssignments) }),
      )
      .catch(() => {});
    void backend
      ?.projectLedger?.({ projectId, limit: LEDGER_LIMIT })
      .then((ledger) => keep({ promotions: promotionCounts(ledger) }))
      .catch(() => {});
  }, [projectId, newest]);
  useEffect(readFiling, [readFiling]);
  return { filing, readFiling };
}
