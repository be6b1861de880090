// What can be done with an asset of the panel.
import {
  CopyPlus,
  Download,
  Eye,
  EyeOff,
  FileSymlink,
  FolderOutput,
  FolderSearch,
  Info,
  LocateFixed,
  SquarePlus,
  Trash2,
} from 'lucide-react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import type { AssetRow } from './asset-rows.ts';
import type { ProjectAssetOperations } from './project-asset-operations.ts';

/**
 * A row that stands for an asset of the catalogue. Media found only on the canvas has no id and so
 * never gets this far.
 */
export type StoredRow = AssetRow & { assetId: string };

export interface AssetActions {
  /** Where a canvas is open beside it. */
  onLocate?(nodeIds: readonly string[]): void;
  /**
   * Like the other optional callbacks, leaving it out removes its entry from the menu instead of
   * disabling it.
   */
  onPlace?(assetId: string): void;
  /**
   * Takes the node, not the asset id, so it can be offered only for a row that is on the canvas.
   */
  onClone?(node: CanvasNode): void;
  onShow(row: StoredRow): void;
  /** Lets the user choose another file for it. */
  onRelink(row: StoredRow): void;
  onCopyToProject(row: StoredRow): void;
  /**
   * Takes several rows, so that one callback can serve a single asset and a whole selection.
   */
  onDelete(rows: readonly StoredRow[]): void;
  operations: ProjectAssetOperations;
}

/**
 * Builds the menu anew from the state of the row. Entries that make no sense for it are left out
 * by spreading an empty array, while those that read-only mode forbids stay in place but disabled.
 */
export function assetMenuEntries(row: StoredRow, actions: AssetActions, readOnly: boolean): MenuEntry[] {
  // The node splits the entries: with one the row can be located and cloned, without one it can be
  // placed. A hidden asset can't be placed until it is shown again.
  const { assetId, mediaNode, isHidden } = row;
  const { onLocate, onPlace, onClone, operations } = actions;
  // Showing a file in its folder needs a backend that offers it; elsewhere the entry is absent.
  const isOfHost = getLocalBackend().offers('projectRevealAsset');
  return [
    { id: 'details', label: '预览与信息', icon: Info, onSelect: () => actions.onShow(row) },
    ...(mediaNode && onLocate
      ? [
          {
            id: 'locate',
            label: '在画布上定位',
            icon: LocateFixed,
            onSelect: () => onLocate([mediaNode.id]),
          },
        ]
      : []),
    ...(mediaNode && onClone
      ? [
          {
            id: 'clone',
            label: '再放一个到画布',
            icon: CopyPlus,
            disabled: readOnly,
            onSelect: () => onClone(mediaNode),
          },
        ]
      : []),
    ...(!mediaNode && onPlace && !isHidden
      ? [
          {
            id: 'place',
            label: '放到画布上',
            icon: SquarePlus,
            disabled: readOnly,
            onSelect: () => onPlace(assetId),
          },
        ]
      : []),
    '-',
    {
      id: 'download',
      label: '下载',
      icon: Download,
      disabled: row.asset?.available === false,
      // Disabled only when the file is known to be missing. A row whose availability is undefined
      // can still be downloaded.
      onSelect: () => void operations.handleDownloadAsset(assetId, row.label, row.kind),
    },
    ...(isOfHost
      ? [
          {
            id: 'reveal',
            label: '在文件夹中显示',
            icon: FolderSearch,
            onSelect: () => void operations.handleRevealAsset(assetId),
          },
        ]
      : []),
    {
      id: 'relink',
      label: row.asset?.available === false ? '重新链接文件…' : '更换文件…',
      icon: FileSymlink,
      disabled: readOnly,
      onSelect: () => actions.onRelink(row),
    },
    {
      id: 'to-project',
      label: '复制到其他项目…',
      icon: FolderOutput,
      onSelect: () => actions.onCopyToProject(row),
    },
    '-',
    {
      id: 'hide',
      label: isHidden ? '重新显示' : '从列表隐藏',
      icon: isHidden ? Eye : EyeOff,
      disabled: readOnly,
      // Passes the state wanted, not the present one: true hides a visible asset, false brings a
      // hidden one back.
      onSelect: () => void operations.handleAuthorityHide(assetId, !isHidden),
    },
    {
      id: 'delete',
      label: '彻底删除…',
      icon: Trash2,
      danger: true,
      disabled: readOnly,
      onSelect: () => actions.onDelete([row]),
    },
  ];
}
