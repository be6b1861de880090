/*
 * Shows how many assets are chosen and the buttons that act on all of them together. The view
 * decides which buttons there are: the trash offers restoring alone, while the other views offer
 * collage, export and delete, plus some that depend on the view, the chosen assets or the caller.
 * Most buttons hand the whole list straight to the asset actions; deleting, clearing and moving
 * only report to the caller.
 */
import { Download, FolderInput, Images, RotateCcw, Trash2 } from 'lucide-react';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import type { Anchor } from '../../../ui/surfaces/use-popover-placement.ts';
import { type AssetView, SAVED } from './asset-views.ts';
import type { useAssetActions } from './use-asset-actions.ts';

interface AssetSelectionProps {
  view: AssetView;
  chosen: readonly ProjectAsset[];
  /**
   * The type is taken from the hook itself, so a changed action shows up here as a type error. The
   * import is type-only and the caller passes in the result.
   */
  actions: ReturnType<typeof useAssetActions>;
  /**
   * Holds back every button except the one that clears the choice.
   */
  disabled: boolean;
  onDelete(): void;
  onClear(): void;
  /** Absent where there are no folders. */
  onMove?(anchor: Anchor): void;
}

/** What can be done with all that is chosen at once. */
export function AssetSelection(props: AssetSelectionProps) {
  const { view, chosen, actions, disabled, onDelete, onClear, onMove } = props;
  const t = useTranslate();
  // One saved asset among those chosen is enough for the button that joins the project, and it
  // passes on the full list: with three chosen and one saved, joinProject gets all three. The move
  // button wraps its own element as a ref-like anchor, so that the caller can place a popover
  // beside it. The actions are not awaited here, so this component shows nothing of how they end.
  return (
    <div className="catalog-tools asset-center-selection">
      <span>{t('已选择 {count} 项', { count: chosen.length })}</span>
      {view === 'trash' ? (
        <Button
          size="s"
          icon={RotateCcw}
          disabled={disabled}
          actionId="asset-center.restore"
          onClick={() => void actions.restore(chosen)}
        >
          {t('恢复')}
        </Button>
      ) : (
        <>
          {view === 'suggested' && (
            <Button size="s" disabled={disabled} onClick={() => void actions.adopt(chosen)}>
              {t('采纳')}
            </Button>
          )}
          {chosen.some(({ classification }) => classification === SAVED) && (
            <Button size="s" disabled={disabled} onClick={() => void actions.joinProject(chosen)}>
              {t('加入项目')}
            </Button>
          )}
          <Button
            size="s"
            icon={Images}
            disabled={disabled}
            actionId="asset-center.collage"
            onClick={() => void actions.setCollage(chosen)}
          >
            {t('设为拼贴封面')}
          </Button>
          {onMove && (
            <Button
              size="s"
              icon={FolderInput}
              disabled={disabled}
              onClick={({ currentTarget }) => onMove({ current: currentTarget })}
            >
              {t('移动到文件夹')}
            </Button>
          )}
          <Button
            size="s"
            icon={Download}
            disabled={disabled}
            onClick={() => void actions.exportFiles(chosen)}
          >
            {t('导出')}
          </Button>
          <Button
            size="s"
            look="danger"
            icon={Trash2}
            disabled={disabled}
            actionId="asset-center.delete"
            onClick={onDelete}
          >
            {t('删除')}
          </Button>
        </>
      )}
      <Button size="s" look="quiet" onClick={onClear}>
        {t('取消选择')}
      </Button>
    </div>
  );
}
