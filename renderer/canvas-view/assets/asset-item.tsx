/*
 * Draws one row of the assets panel with its checkbox, picture, name, facts and actions. Whether
 * the row has an asset id decides what it can do: without one it can be seen, and located if its
 * node is on the canvas, but not chosen, opened, placed or given a menu. The component keeps no
 * state; choosing goes to the parent through onToggle, and everything else goes through the shared
 * actions object.
 */
import { Ellipsis, LocateFixed, SquarePlus } from 'lucide-react';
import type { MouseEvent } from 'react';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { dragReference } from '../../chat/reference-drag.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { MenuButton } from '../../ui/surfaces/menu.tsx';
import { assetFacts } from './asset-facts.ts';
import { type AssetActions, assetMenuEntries, type StoredRow } from './asset-menu.ts';
import { AssetRowThumbnail } from './asset-row-thumbnail.tsx';
import type { AssetRow } from './asset-rows.ts';

export interface AssetItemProps {
  row: AssetRow;
  projectId: string;
  /**
   * The markup is the same for both; the value only goes out as a data attribute for the styles.
   */
  look: 'list' | 'grid';
  /**
   * The checkbox shows just this. Its change handler is empty because the click event is the one
   * that tells whether shift was held.
   */
  isChosen: boolean;
  /**
   * Stops placing here and the changing entries of the menu; choosing, opening and dragging stay
   * possible.
   */
  readOnly: boolean;
  actions: AssetActions;
  /** With the shift key, all since the last one. */
  onToggle(assetId: string, isRange: boolean): void;
}

/** One asset: as a line of the list, or as a picture with its name below. */
export function AssetItem({ row, projectId, look, isChosen, readOnly, actions, onToggle }: AssetItemProps) {
  const t = useTranslate();
  const { assetId, mediaNode, kind, asset } = row;
  const label = shownNodeTitle(row.label, kind, t);
  // Undefined for media of the canvas that has no asset id. Otherwise it is the row with its id
  // narrowed to a string, as the menu and the actions need it.
  const stored = assetId === undefined ? undefined : ({ ...row, assetId } satisfies StoredRow);
  // Locating comes first: the button for placing takes its spot only when there is no node or
  // nothing to locate it with.
  const { onLocate, onPlace } = actions;
  const picture = <AssetRowThumbnail row={row} projectId={projectId} />;
  return (
    <div className="asset-item" data-look={look} data-selected={isChosen || undefined} data-asset-kind={kind}>
      <input
        type="checkbox"
        aria-label={`${t('选择')} ${label}`}
        checked={isChosen}
        disabled={!stored}
        onChange={() => {}}
        onClick={(event: MouseEvent) => stored && onToggle(stored.assetId, event.shiftKey)}
      />
      <button
        type="button"
        className="asset-item-open"
        disabled={!stored}
        title={label}
        draggable
        onDragStart={({ dataTransfer }) => {
          // The id may still be undefined at this point. The check below drops such a row, and
          // repeats the id there so that its type is narrowed.
          const named = { id: `asset:${assetId}`, kind: 'project-asset', projectId, label, assetId } as const;
          if (assetId) dragReference(dataTransfer, { ...named, assetId, mediaType: kind });
        }}
        data-action-ui-id="canvas.assets-open"
        onClick={() => stored && actions.onShow(stored)}
      >
        {picture}
        <span className="asset-item-text">
          <span dir="auto">{label}</span>
          {asset && (
            <small data-missing={asset.available === false || undefined}>
              {asset.available === false ? t('文件缺失') : assetFacts(asset).join(' · ')}
            </small>
          )}
        </span>
      </button>
      <span className="asset-item-actions">
        {mediaNode && onLocate ? (
          <IconButton
            icon={LocateFixed}
            label="在画布上定位"
            actionId="canvas.assets-locate"
            onClick={() => onLocate([mediaNode.id])}
          />
        ) : (
          stored &&
          onPlace && (
            <IconButton
              icon={SquarePlus}
              label="放到画布上"
              actionId="canvas.assets-place"
              disabled={readOnly || row.isHidden}
              // A double click asks for one.
              onClick={(event) => event.detail < 2 && onPlace(stored.assetId)}
            />
          )
        )}
        {stored && (
          <MenuButton
            icon={Ellipsis}
            iconOnly
            size="s"
            align="end"
            label="更多操作"
            actionId="canvas.assets-more"
            entries={assetMenuEntries(stored, actions, readOnly)}
          />
        )}
      </span>
    </div>
  );
}
