/*
 * Shows the assets of a project as a list or grid, with filters, a selection, file import and the
 * dialogs for details, copying and deletion. Catalog entries and the canvas document are joined
 * into rows, which are filtered, sorted and handed to the grid; the unfiltered rows that have an
 * asset id feed the selection, deletion and details. The rows reach their commands through one
 * actions object, which leads to the caller's handlers, to the project operations or to state that
 * opens a dialog here. After an upload the catalog is read again.
 */
import { FolderOpen, Trash2, Upload } from 'lucide-react';
import { type ReactNode, useMemo, useRef, useState } from 'react';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ACCEPTED_FILES } from '../../model/importing/imported-files.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { TaskProgressBar } from '../../ui/controls/task-progress-bar.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast, tellWhenLong } from '../../ui/notices/toasts.ts';
import { AssetDeleteConfirmDialog } from '../../ui/surfaces/asset-delete-dialog.tsx';
import { AssetDetailsDialog } from './asset-details-dialog.tsx';
import { AssetFilters, type AssetLook } from './asset-filters.tsx';
import { AssetItem } from './asset-item.tsx';
import type { AssetActions, StoredRow } from './asset-menu.ts';
import {
  type AssetFilter,
  type AssetOrder,
  assetRows,
  filteredRows,
  sortedRows,
  tagsOfRows,
} from './asset-rows.ts';
import { CanvasAssetGrid } from './canvas-asset-grid.tsx';
import { CatalogProblem } from './catalog-problem.tsx';
import { CopyToProjectDialog } from './copy-to-project-dialog.tsx';
import type { DeleteAsset } from './delete-assets.ts';
import { createProjectAssetOperations } from './project-asset-operations.ts';
import { useAssetDeleteSelection } from './use-asset-delete-selection.ts';
import { useFilePicker } from './use-file-picker.tsx';
import { useProjectAssetCatalog } from './use-project-read-models.ts';
import { useProjectTitle } from './use-project-title.ts';

export interface AssetBrowserProps {
  /** The canvas is locked. */
  readOnly: boolean;
  /**
   * Joined with the catalog entries into rows, so a new document object makes the rows anew.
   */
  doc: CanvasDocument;
  projectId: string;
  /** Until it is known. */
  projectTitle?: string;
  /**
   * Handed on to the project operations, which are made anew when it changes.
   */
  canvasId?: string;
  /** An answer of false means that it was not deleted. */
  onDeleteAsset?: DeleteAsset;
  /**
   * Without it there is no import button.
   */
  onUploadFiles?(files: readonly File[]): Promise<void>;
  /** Where the canvas is open beside it. */
  onLocate?(nodeIds: readonly string[]): void;
  onPlace?(assetId: string): void;
  onClone?(node: CanvasNode): void;
}

/**
 * Also the measure of whether a filter is set: the two are compared as JSON text, so a filter must
 * keep its members in this order. A spread with an override, as below, does so.
 */
const ANY: AssetFilter = { kind: 'all', time: 'all', use: 'any', tag: '', search: '' };
/** Whoever looks at a canvas from outside wants to see what it holds. */
const OF_CANVAS: AssetFilter = { ...ANY, use: 'used' };
/**
 * In pixels: the estimated height of a line in the list, and the least width of a tile in the wide
 * browser. The narrow one takes three quarters of it, 135. A tile 180 wide is estimated at 180 *
 * 0.75 + 56 = 191 high, the picture and a line below it.
 */
const ITEM = { list: 56, tile: 180 };

export function AssetBrowser(props: AssetBrowserProps & { isWide?: boolean; children?: ReactNode }) {
  const { readOnly, doc, projectId, projectTitle, canvasId, onDeleteAsset, onUploadFiles } = props;
  const { onLocate, onPlace, onClone, isWide = false, children } = props;
  const t = useTranslate();
  const title = useProjectTitle(projectId, projectTitle);
  const catalog = useProjectAssetCatalog(projectId);
  const { entries, hydratedRevision, assetCatalogState, error, handleReloadAssetCatalog: reload } = catalog;
  // isWide decides just the first value of the filter, and of the look below. A later change of
  // the prop leaves what the user has set.
  const [filter, setFilter] = useState(isWide ? OF_CANVAS : ANY);
  const [order, setOrder] = useState<AssetOrder>('newest');
  const [look, setLook] = useState<AssetLook>(isWide ? 'grid' : 'list');
  const [isUploading, setUploading] = useState(false);
  // An id and not the row: the dialog looks the row up among the stored ones at each render, so it
  // shows fresh data after a reload and closes when the asset is gone.
  const [shownAssetId, setShownAssetId] = useState<string | null>(null);
  // Here the row itself is kept, so the dialog goes on with the asset as it was when the copy was
  // asked for.
  const [copied, setCopied] = useState<StoredRow | null>(null);

  // Split from the filtering below, so that typing in the search field does not join the catalog
  // and the document again.
  const rows = useMemo(() => assetRows(entries, doc), [entries, doc]);
  const shown = useMemo(() => sortedRows(filteredRows(rows, filter), order), [rows, filter, order]);
  // Rows without an asset id are listed as well, but cannot be selected, deleted or opened in the
  // details. The count in the header leaves them out too.
  const stored = useMemo(() => rows.filter((row): row is StoredRow => row.assetId !== undefined), [rows]);
  const operations = useMemo(() => createProjectAssetOperations(projectId, canvasId), [projectId, canvasId]);
  // Holds the selected ids and the deletion that waits for an answer. It gets the stored rows and
  // not the shown ones, so a filter does not narrow what it knows.
  const deletion = useAssetDeleteSelection(projectId, stored, onDeleteAsset, readOnly, reload);
  const { selectedIds, setSelectedIds } = deletion;
  // The start of the next range. No render depends on it, hence a ref.
  const lastToggled = useRef<string | null>(null);

  // Does nothing for an empty choice or without a handler. The finally part also runs when the
  // import fails, so the button is freed and the list read again either way.
  const upload = async (files: readonly File[]) => {
    if (files.length === 0 || !onUploadFiles) return;
    setUploading(true);
    try {
      await onUploadFiles(files);
    } finally {
      setUploading(false);
      reload();
    }
  };
  const picker = useFilePicker((files) => void upload(files));
  // The picker answers later and with files alone, so the row they are meant for waits here. It
  // must be set before the picker opens.
  const relinked = useRef<StoredRow | null>(null);
  const relinkPicker = useFilePicker(
    ([file]) => file && relinked.current && void relink(relinked.current, file),
  );
  // Outcomes are told by a toast or an alert, and a failure does not reach the caller. The notice
  // for long work is ended in both cases, or it would outlive the work.
  const relink = async ({ assetId, label }: StoredRow, file: File) => {
    const noticed = tellWhenLong(finding('assets_importing', { count: 1 }));
    try {
      await operations.handleRelinkAsset(assetId, file);
      showToast(finding('asset_relinked', { label, name: file.name }), { tone: 'success' });
    } catch (problem) {
      void showAlert(finding('asset_relink_failed', { reason: failureOf(problem) }));
    } finally {
      noticed();
    }
  };
  // In the order on the screen, which is what a range runs along. Rows without an asset id give an
  // empty list and so fall out.
  const listedIds = shown.flatMap(({ assetId }) => assetId ?? []);
  // Switches one asset, or adds all from the last toggled one to this one. With a, b, c, d listed,
  // b toggled last and a range to d, from is 1 and to is 3, so slice(1, 4) adds b, c and d. A
  // range never deselects.
  const toggle = (assetId: string, isRange: boolean) => {
    // A copy, since React would skip the render if it were given the same set again.
    const next = new Set(selectedIds);
    // Stays -1 if the last toggled asset is no longer listed, for example after a change of the
    // filter; the click then switches one asset. Must be read before the next line overwrites it.
    const from = isRange && lastToggled.current ? listedIds.indexOf(lastToggled.current) : -1;
    lastToggled.current = assetId;
    const to = listedIds.indexOf(assetId);
    // Min and max let a range run upwards too. Without a range, delete answers whether the asset
    // was selected: if it was, it is now out, and if not, it is added.
    if (from >= 0) for (const id of listedIds.slice(Math.min(from, to), Math.max(from, to) + 1)) next.add(id);
    else if (!next.delete(assetId)) next.add(assetId);
    setSelectedIds(next);
  };
  // One object for all rows and for the details dialog. Handlers that the caller left out stay
  // undefined in it.
  const actions: AssetActions = {
    onLocate,
    onPlace,
    onClone,
    operations,
    onShow: ({ assetId }) => setShownAssetId(assetId),
    onCopyToProject: setCopied,
    onDelete: deletion.requestDelete,
    onRelink(row) {
      relinked.current = row;
      // Comes after the row is noted above, because the callback of the picker reads it from
      // there.
      relinkPicker.pickOne(row.kind === 'file' ? '' : ACCEPTED_FILES[row.kind]);
    },
  };
  // Progress is shown from two assets on; with 3 of 4 done, the bar below stands at 75.
  const toDelete = deletion.pending?.length ?? 0;
  // The wide browser starts with OF_CANVAS and so counts as filtered: if the canvas uses no asset,
  // it says that nothing matches and offers to clear the filter. Clearing leads to ANY, not back
  // to OF_CANVAS.
  const isFiltered = JSON.stringify(filter) !== JSON.stringify(ANY);
  // Taken from all stored rows, so assets that the filter hides stay selected, are counted in the
  // footer and go along in a deletion. Ids whose asset is gone drop out.
  const chosen = stored.filter(({ assetId }) => selectedIds.has(assetId));
  // The length is tested because every answers true for an empty list. The button that reads this
  // replaces the selection: with the listed ids, or with nothing if all of them are selected, so
  // hidden ones are dropped either way.
  const areAllChosen = listedIds.length > 0 && listedIds.every((id) => selectedIds.has(id));

  return (
    <>
      <header className="assets-panel-header">
        <div className="assets-panel-title">
          <h2>{t('资产')}</h2>
          <p dir="auto">
            {title} · {t('{count} 项', { count: stored.length })}
          </p>
        </div>
        {onUploadFiles && (
          <Button
            size="s"
            icon={Upload}
            busy={isUploading}
            disabled={readOnly}
            actionId="canvas.assets-upload"
            onClick={picker.pick}
          >
            {t('导入文件')}
          </Button>
        )}
        {children}
      </header>
      {picker.input}
      {relinkPicker.input}
      <AssetFilters
        filter={filter}
        order={order}
        look={look}
        tags={tagsOfRows(rows)}
        onFilter={setFilter}
        onOrder={setOrder}
        onLook={setLook}
      />
      <CatalogProblem error={error} onRetry={reload} />
      {hydratedRevision === 0 ? (
        assetCatalogState === 'loading' && (
          <EmptyState variant="inline" tone="loading" title="正在读取资产…" />
        )
      ) : shown.length === 0 ? (
        <EmptyState
          icon={FolderOpen}
          title={isFiltered ? '没有符合条件的资产' : '还没有资产'}
          description={isFiltered ? '换一个关键词或类型试试。' : '导入图片、视频或音频，或把文件拖到画布上。'}
          action={
            isFiltered && (
              <Button size="s" actionId="canvas.assets-clear-filter" onClick={() => setFilter(ANY)}>
                {t('清除条件')}
              </Button>
            )
          }
        />
      ) : (
        <CanvasAssetGrid
          // The two looks measure their lines apart.
          key={look}
          items={shown}
          itemKey={(row) => row.key}
          className="assets-panel-list"
          resetKey={JSON.stringify([projectId, filter, order])}
          minItemWidth={look === 'list' ? undefined : isWide ? ITEM.tile : ITEM.tile * 0.75}
          estimateHeight={look === 'list' ? ITEM.list : (width) => width * 0.75 + ITEM.list}
          scrollSelf
          actionUiId="canvas.assets-list"
        >
          {(row) => (
            <AssetItem
              row={row}
              projectId={projectId}
              look={look}
              readOnly={readOnly}
              actions={actions}
              isChosen={row.assetId !== undefined && selectedIds.has(row.assetId)}
              onToggle={toggle}
            />
          )}
        </CanvasAssetGrid>
      )}
      {chosen.length > 0 && (
        <footer className="assets-panel-selection">
          <span>{t('已选择 {count} 项', { count: chosen.length })}</span>
          <Button
            size="s"
            look="quiet"
            actionId="canvas.assets-select-all"
            onClick={() => setSelectedIds(new Set(areAllChosen ? [] : listedIds))}
          >
            {t(areAllChosen ? '取消选择' : '全选')}
          </Button>
          <Button
            size="s"
            look="danger"
            icon={Trash2}
            disabled={readOnly || !onDeleteAsset}
            actionId="canvas.assets-delete-selected"
            onClick={() => deletion.requestDelete(chosen)}
          >
            {t('删除')}
          </Button>
        </footer>
      )}
      <AssetDeleteConfirmDialog
        open={deletion.pending !== null}
        labels={(deletion.pending ?? []).map(({ label }) => label)}
        busy={deletion.busy}
        disabled={readOnly}
        error={deletion.error && t(deletion.error)}
        note="使用它们的节点会从所有画布上一并移除，无法撤销。"
        onCancel={deletion.cancel}
        onConfirm={() => void deletion.confirm()}
      >
        {deletion.busy && toDelete > 1 && (
          <>
            <p>
              {deletion.done} / {toDelete}
            </p>
            <TaskProgressBar label="正在删除…" value={(100 * deletion.done) / toDelete} />
          </>
        )}
      </AssetDeleteConfirmDialog>
      <AssetDetailsDialog
        row={stored.find(({ assetId }) => assetId === shownAssetId) ?? null}
        projectId={projectId}
        readOnly={readOnly}
        onUpdate={operations.handleUpdateAsset}
        onRelink={actions.onRelink}
        onClose={() => setShownAssetId(null)}
      />
      <CopyToProjectDialog
        asset={copied?.asset ?? null}
        projectId={projectId}
        onCopy={operations.handleSaveAssetToProject}
        onClose={() => setCopied(null)}
      />
    </>
  );
}
