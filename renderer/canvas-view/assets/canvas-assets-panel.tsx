import { FolderOpen, LocateFixed, Maximize2, Minimize2, Trash2, Upload, X } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useProjectAssetCatalog } from '../../media/use-project-asset-catalog.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { AssetDeleteConfirmDialog } from '../../ui/surfaces/asset-delete-dialog.tsx';
import { useCanvasCards } from '../cards/canvas-cards.ts';
import { useCanvasDocument } from '../cards/use-canvas-document.ts';
import { AssetRowThumbnail } from './asset-row-thumbnail.tsx';
import {
  ASSET_ROW_KINDS,
  type AssetFilter,
  type AssetRow,
  type AssetTimeFilter,
  assetRows,
  filteredRows,
} from './asset-rows.ts';
import { CanvasAssetGrid } from './canvas-asset-grid.tsx';
import type { PanelForm } from './panel-size.ts';
import { useAssetDeleteSelection } from './use-asset-delete-selection.ts';
import { useAssetsPanelSize } from './use-assets-panel-size.ts';
import { useFilePicker } from './use-file-picker.tsx';
import './canvas-assets-panel.css';

export interface CanvasAssetsPanelProps {
  onUploadFiles(files: readonly File[]): Promise<void>;
  onLocate(nodeIds: readonly string[]): void;
  onClose(): void;
}

type StoredRow = AssetRow & { assetId: string };

const ANY: AssetFilter = { kind: 'all', time: 'all', search: '' };
const TIMES: readonly { value: AssetTimeFilter; label: string }[] = [
  { value: 'all', label: '全部时间' },
  { value: 'today', label: '今天' },
  { value: 'week', label: '近 7 天' },
  { value: 'month', label: '近 30 天' },
];

/** The media of the project, beside the canvas: to find, to add to and to clear up. */
export function CanvasAssetsPanel({ onUploadFiles, onLocate, onClose }: CanvasAssetsPanelProps) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId } = editing;
  const { nodes } = useCanvasDocument(editing);
  const { entries, error, reload } = useProjectAssetCatalog(projectId, 'assets');
  const [filter, setFilter] = useState(ANY);
  const [form, setForm] = useState<PanelForm>('compact');
  const [isUploading, setUploading] = useState(false);
  const { panel, size, handle } = useAssetsPanelSize(form);
  const rows = useMemo(() => assetRows(entries, nodes), [entries, nodes]);
  const shown = useMemo(() => filteredRows(rows, filter), [rows, filter]);
  const stored = useMemo(() => rows.filter((row): row is StoredRow => row.assetId !== undefined), [rows]);
  const deletion = useAssetDeleteSelection(projectId, stored, editing.deleteAsset, locked, reload);
  const { selectedIds } = deletion;

  const upload = async (files: readonly File[]) => {
    if (files.length === 0) return;
    setUploading(true);
    await onUploadFiles(files);
    setUploading(false);
    reload();
  };
  const picker = useFilePicker(upload);
  const toggle = (assetId: string) => {
    const next = new Set(selectedIds);
    if (!next.delete(assetId)) next.add(assetId);
    deletion.setSelectedIds(next);
  };
  const isFull = form === 'full';

  return (
    <section
      ref={panel}
      className="assets-panel"
      data-form={form}
      data-canvas-control=""
      data-action-ui-id="canvas.assets-panel"
      aria-label={t('资产')}
      style={size ? { width: size.width, height: size.height } : { visibility: 'hidden' }}
      onKeyDown={(event) => {
        if (event.key === 'Escape' && !event.defaultPrevented) onClose();
        event.stopPropagation();
      }}
    >
      <header className="assets-panel-header">
        <div className="assets-panel-title">
          <h2>{t('资产')}</h2>
          <ProjectTitle projectId={projectId} count={stored.length} />
        </div>
        <Button
          size="s"
          icon={Upload}
          busy={isUploading}
          disabled={locked || !editing.importFiles}
          actionId="canvas.assets-upload"
          onClick={picker.pick}
        >
          {t('导入文件')}
        </Button>
        <IconButton
          icon={isFull ? Minimize2 : Maximize2}
          label={isFull ? '缩小面板' : '展开面板'}
          onClick={() => setForm(isFull ? 'compact' : 'full')}
        />
        <IconButton icon={X} label="关闭" actionId="canvas.assets-close" onClick={onClose} />
      </header>
      {picker.input}
      <Tabs
        label="资产类型"
        look="segments"
        value={filter.kind}
        items={[
          { value: 'all', label: '全部' },
          ...ASSET_ROW_KINDS.map((each) => ({ ...each, value: each.kind })),
        ]}
        onChange={(kind) => setFilter({ ...filter, kind: kind as AssetFilter['kind'] })}
      />
      <div className="assets-panel-search">
        <TextField
          label="搜索资产"
          hideLabel
          type="search"
          placeholder="搜索资产"
          value={filter.search}
          onValueChange={(search) => setFilter({ ...filter, search })}
        />
        <SettingsSelect
          label="时间"
          value={filter.time}
          options={TIMES}
          onChange={(time) => setFilter({ ...filter, time: time as AssetTimeFilter })}
        />
      </div>
      {error ? (
        <div className="assets-panel-problem" role="alert">
          <p>{t(error)}</p>
          <Button size="s" onClick={reload}>
            {t('重试')}
          </Button>
        </div>
      ) : shown.length === 0 ? (
        <EmptyState
          icon={FolderOpen}
          title={rows.length === 0 ? '还没有资产' : '没有符合条件的资产'}
          description={
            rows.length === 0 ? '导入图片、视频或音频，或把文件拖到画布上。' : '换一个关键词或类型试试。'
          }
        />
      ) : (
        <CanvasAssetGrid
          items={shown}
          itemKey={(row) => row.key}
          className="assets-panel-list"
          resetKey={JSON.stringify([projectId, filter])}
          estimateHeight={56}
          actionUiId="canvas.assets-list"
        >
          {(row) => (
            <AssetRowView
              row={row}
              projectId={projectId}
              isChosen={row.assetId !== undefined && selectedIds.has(row.assetId)}
              isLocked={locked || !editing.deleteAsset}
              onToggle={toggle}
              onLocate={(node) => onLocate([node.id])}
              onDelete={(asset) => deletion.requestDelete([asset])}
            />
          )}
        </CanvasAssetGrid>
      )}
      {selectedIds.size > 0 && (
        <footer className="assets-panel-selection">
          <span>{t('已选择 {count} 项', { count: selectedIds.size })}</span>
          <Button size="s" look="quiet" onClick={() => deletion.setSelectedIds(new Set())}>
            {t('取消选择')}
          </Button>
          <Button
            size="s"
            look="danger"
            icon={Trash2}
            disabled={locked}
            actionId="canvas.assets-delete-selected"
            onClick={() => deletion.requestDelete(stored.filter(({ assetId }) => selectedIds.has(assetId)))}
          >
            {t('删除')}
          </Button>
        </footer>
      )}
      <AssetDeleteConfirmDialog
        open={deletion.pending !== null}
        labels={(deletion.pending ?? []).map(({ label }) => label)}
        busy={deletion.busy}
        disabled={locked}
        error={deletion.error && t(deletion.error)}
        onCancel={deletion.cancel}
        onConfirm={() => void deletion.confirm()}
      />
      <ResizeHandle label="调整面板宽度" {...handle('width')} />
      {!isFull && <ResizeHandle label="调整面板高度" {...handle('height')} />}
      {!isFull && <ResizeHandle label="调整面板大小" {...handle('both')} />}
    </section>
  );
}

interface AssetRowViewProps {
  row: AssetRow;
  projectId: string;
  isChosen: boolean;
  isLocked: boolean;
  onToggle(assetId: string): void;
  onLocate(node: CanvasNode): void;
  onDelete(row: StoredRow): void;
}

function AssetRowView({
  row,
  projectId,
  isChosen,
  isLocked,
  onToggle,
  onLocate,
  onDelete,
}: AssetRowViewProps) {
  const t = useTranslate();
  const { assetId, mediaNode, label, kind } = row;
  return (
    <div className="asset-row" data-selected={isChosen || undefined} data-asset-kind={kind}>
      <input
        type="checkbox"
        aria-label={`${t('选择')} ${label}`}
        checked={isChosen}
        disabled={assetId === undefined}
        onChange={() => assetId !== undefined && onToggle(assetId)}
      />
      <AssetRowThumbnail row={row} projectId={projectId} />
      <span className="asset-row-label" title={label} dir="auto">
        {label}
      </span>
      {mediaNode && (
        <IconButton icon={LocateFixed} label="在画布上定位" onClick={() => onLocate(mediaNode)} />
      )}
      {assetId !== undefined && (
        <IconButton
          icon={Trash2}
          label="删除"
          disabled={isLocked}
          onClick={() => onDelete({ ...row, assetId })}
        />
      )}
    </div>
  );
}

type HandleProps = ReturnType<ReturnType<typeof useAssetsPanelSize>['handle']> & { label: string };

function ResizeHandle({ label, ...handlers }: HandleProps) {
  const t = useTranslate();
  return <button type="button" className="assets-panel-handle" aria-label={t(label)} {...handlers} />;
}

function ProjectTitle({ projectId, count }: { projectId: string; count: number }) {
  const t = useTranslate();
  const title = useProjectTitle(projectId);
  return (
    <p dir="auto">
      {title || t('未命名项目')} · {t('{count} 项', { count })}
    </p>
  );
}

function useProjectTitle(projectId: string): string {
  const [loaded, setLoaded] = useState({ projectId, title: '' });
  useEffect(() => {
    let newest = 0;
    const read = async () => {
      newest += 1;
      const request = newest;
      const projects = await getLocalBackend()
        ?.projectList?.()
        .catch(() => undefined);
      const project = projects?.find((each) => each.projectId === projectId);
      if (request === newest && project) setLoaded({ projectId, title: String(project.title ?? '').trim() });
    };
    void read();
    const off = getLocalBackend()?.onProjectChanged?.((change) => {
      if (change.projectId === projectId && change.kind === 'project.metadata') void read();
    }, projectId);
    return () => {
      newest = Number.POSITIVE_INFINITY;
      off?.();
    };
  }, [projectId]);
  return loaded.projectId === projectId ? loaded.title : '';
}
