/*
 * Shows the open project's assets and lets the user search, select, import, edit and remove them.
 * The catalogue's entries narrow by view, folder and search to the list that the grid draws, and
 * the selection is read against that list. Cards, menus and the selection bar either call
 * useAssetActions directly or open a form, whose commit leads back to the same actions. Those get
 * the operations made for the canvas and a reload for catalogue and filing. While a form is open,
 * the page hides the action's status and error, and the form dialog gets the action instead.
 */
import { Download, LayoutGrid, Pencil, Plus, RotateCcw, Scissors, Send, Trash2, Upload } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { CanvasAssetGrid } from '../../../canvas-view/assets/canvas-asset-grid.tsx';
import { CatalogProblem } from '../../../canvas-view/assets/catalog-problem.tsx';
import { useFilePicker } from '../../../canvas-view/assets/use-file-picker.tsx';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { CatalogSearchField } from '../../../ui/controls/catalog.tsx';
import { EmptyState } from '../../../ui/controls/empty-state.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { Tabs } from '../../../ui/controls/tabs.tsx';
import { Dialog } from '../../../ui/surfaces/dialog.tsx';
import { Menu, type MenuEntry, pointAnchor } from '../../../ui/surfaces/menu.tsx';
import type { Anchor } from '../../../ui/surfaces/use-popover-placement.ts';
import { useOpenCanvas, useProjectCatalog } from '../../use-workspace.ts';
import type { Workspace } from '../../workspace.ts';
import { CatalogPage } from '../catalog-page.tsx';
import { usePageAction } from '../page-action.ts';
import './asset-center.css';
import { AssetCard } from './asset-card.tsx';
import { createAssetCenterOperations } from './asset-center-operations.ts';
import { AssetDetails } from './asset-details.tsx';
import { AssetFolders } from './asset-folders.tsx';
import { type AssetForm, AssetFormDialog, formFor } from './asset-form.tsx';
import { AssetSelection } from './asset-selection.tsx';
import { type AssetView, assetsOfView, isSubject, matching, shownLabel } from './asset-views.ts';
import { coverOfSubject, useAssetActions } from './use-asset-actions.ts';
import { useFiling } from './use-filing.ts';

/**
 * The order of the tabs; the values also key the counts and the empty texts.
 */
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
/**
 * The menu takes an anchor even while closed; this one serves until a button gives the real one.
 */
const NO_ANCHOR = pointAnchor(0, 0);
const LAYOUTS = [
  { value: 'grid', label: '网格视图' },
  { value: 'list', label: '列表视图' },
] as const;

/** Everything that the open project holds, whichever canvas shows it. */
export function AssetCenter({ workspace }: { workspace: Workspace }) {
  const { canvas, projectId } = useOpenCanvas(workspace);
  // The key starts ProjectAssets afresh for another project, so no search, selection, folder or
  // open form carries over.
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
  const [layout, setLayout] = useState<'grid' | 'list'>('grid');
  const [folderId, setFolderId] = useState('');
  // Ids in the order they were ticked. They may include assets that the current filter hides;
  // chosen leaves those out.
  const [selected, setSelected] = useState<readonly string[]>([]);
  const [form, setForm] = useState<AssetForm | null>(null);
  // An id rather than the asset, so the details follow a reloaded catalogue and close when the
  // asset is gone from it.
  const [shownId, setShownId] = useState('');
  const [menu, setMenu] = useState<{ label: string; entries: MenuEntry[]; anchor: Anchor } | null>(null);
  const { filing, readFiling } = useFiling(projectId);
  const { folders, assignments, promotions } = filing;

  const newest = useRef(assets);
  // Set on each render, so operations that were made once for the canvas look assets up in the
  // latest list. Passing assets itself would leave them with the list from the render that made
  // them.
  newest.current = assets;
  const operations = useMemo(() => createAssetCenterOperations(canvas, () => newest.current), [canvas]);
  // Other projects only, without those marked unavailable; a project without a title is listed by
  // its id.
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
    // Cards come from the catalogue; folders, assignments and promotion counts come from the
    // filing. Both are read again, since an action may change either.
    reload() {
      handleReloadAssetCatalog();
      readFiling();
    },
  });
  const picker = useFilePicker((files) => void actions.importFiles(files));
  const subjectPicker = useFilePicker((files) => {
    // Several files go straight to importSubjects; a single one first opens the form, with the
    // file's name filled in. An empty choice does nothing.
    const [first, ...others] = files;
    if (others.length > 0) actions.importSubjects(files);
    else if (first) setForm(formFor('subject', { file: first, name: first.name }));
  });

  // Counted before folder and search apply, so the numbers on the tabs stay the same while one
  // filters.
  const counts = useMemo(
    () => Object.fromEntries(VIEWS.map(({ value }) => [value, assetsOfView(assets, value).length])),
    [assets],
  );
  const ofView = useMemo(() => assetsOfView(assets, view), [assets, view]);
  // The folder counts only in the files view. folderId itself survives a switch of tabs, so coming
  // back finds the same folder chosen.
  const inFolder =
    folderId && view === 'files' ? ofView.filter((asset) => assignments[asset.assetId] === folderId) : ofView;
  const shown = matching(inFolder, search, t);
  const byId = new Map(shown.map((asset) => [asset.assetId, asset]));
  // With a, b and c selected and only c and a shown, this gives a and c: the order of ticking
  // stays, and a bulk action doesn't reach what the filter hides. b is still selected and returns
  // once the filter shows it.
  const chosen = selected.flatMap((id) => byId.get(id) ?? []);
  // Any running action counts, and it disables imports, folder editing, the selection bar and the
  // card menus alike.
  const isBusy = action.busy !== '';
  // The dialog shares the page's action, so an error left from an earlier one would otherwise turn
  // up in the new form.
  const open = (next: AssetForm) => {
    action.fail(null);
    setForm(next);
  };
  // Works from the state React hands in, so quick toggles in a row don't overwrite one another.
  const toggle = (assetId: string) =>
    setSelected((now) => (now.includes(assetId) ? now.filter((id) => id !== assetId) : [...now, assetId]));
  // Without the clearing, ids ticked in one view could come up as chosen in the next. Search and
  // folder are kept.
  const changeView = (next: string) => {
    setView(next as AssetView);
    clearSelection();
  };

  // The assets to move are fixed when the menu is built. The last entry passes null, which stands
  // for no folder.
  const folderEntries = (moved: readonly ProjectAsset[]): MenuEntry[] => [
    ...folders.map((folder) => ({
      id: folder.folderId,
      label: folder.name,
      onSelect: () => void actions.moveToFolder(moved, folder.folderId),
    })),
    { id: 'none', label: '不放在文件夹中', onSelect: () => void actions.moveToFolder(moved, null) },
  ];
  // The view decides first: the trash offers only restoring. Elsewhere a subject gets three more
  // entries than a plain file.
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
        // Unlike the prompt form, this one carries the subject's id as its target and no asset.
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
        // The delete form names no asset; its commit removes whatever is chosen. So this one asset
        // replaces the selection first, and closing the form doesn't bring earlier ticks back.
        onSelect: () => {
          setSelected([asset.assetId]);
          open(formFor('delete'));
        },
      },
    ];
  };
  // May stand after entriesOf, since the entries call it only when selected, by which time the
  // render has finished. The first other project is preselected; with none, the target is blank.
  const toProject = (kind: 'copy' | 'move', asset: ProjectAsset) =>
    formFor(kind, { asset, target: targetProjects[0]?.projectId ?? '' });
  // Looked up in the whole catalogue, so filters don't affect it; undefined keeps the dialog
  // closed.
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
            {actions.progress ? t('正在导入 {current} / {total}', { ...actions.progress }) : t('导入文件')}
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
          <AssetFolders
            folders={folders}
            folderId={folderId}
            disabled={isBusy}
            onChoose={setFolderId}
            onEdit={(edited) => open(formFor('folder', edited && { folder: edited, name: edited.name }))}
            onDelete={(removed) => void actions.deleteFolder(removed)}
          />
        )}
        <SegmentedChoice
          label="显示方式"
          value={layout}
          items={LAYOUTS}
          actionId="asset-center.layout"
          onChange={setLayout}
        />
      </div>
      {chosen.length > 0 && (
        <AssetSelection
          view={view}
          chosen={chosen}
          actions={actions}
          disabled={isBusy}
          onDelete={() => open(formFor('delete'))}
          onClear={clearSelection}
          {...(view === 'files' &&
            folders.length > 0 && {
              // Offered only in the files view and when there is at least one folder to move to.
              onMove: (anchor: Anchor) =>
                setMenu({ label: '移动到文件夹', entries: folderEntries(chosen), anchor }),
            })}
        />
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
          className={layout === 'list' ? 'catalog-grid asset-center-rows' : 'catalog-grid'}
          resetKey={JSON.stringify([view, search, folderId, layout])}
          {...(layout === 'grid' && { minItemWidth: 180 })}
          estimateHeight={(width) => (layout === 'list' ? 50 : width * 0.75 + 72)}
          actionUiId="asset-center.list"
        >
          {(asset) => (
            <AssetCard
              asset={asset}
              cover={coverOfSubject(asset, assets)}
              projectId={projectId}
              isRow={layout === 'list'}
              isChosen={selected.includes(asset.assetId)}
              promotions={promotions.get(asset.assetId) ?? 0}
              disabled={isBusy}
              onOpen={() => setShownId(asset.assetId)}
              onToggle={() => toggle(asset.assetId)}
              onMenu={(anchor) => setMenu({ label: shownLabel(asset, t), entries: entriesOf(asset), anchor })}
            />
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
        title={shownAsset ? shownLabel(shownAsset, t) : ''}
        onClose={() => setShownId('')}
      >
        {shownAsset && <AssetDetails asset={shownAsset} assets={assets} projectId={projectId} />}
      </Dialog>
    </CatalogPage>
  );
}
