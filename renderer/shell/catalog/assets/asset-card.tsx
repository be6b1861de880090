/*
 * Draws one asset as a card or a list row and hands opening, ticking and the menu back to its
 * owner. It holds no state of its own; selection, disabling and the promotion count come in as
 * props. The picture is taken from the cover, the name and facts from the asset itself. factsOf
 * builds the line under the name, and its texts are translated one by one.
 */
import { EllipsisVertical } from 'lucide-react';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import type { Anchor } from '../../../ui/surfaces/use-popover-placement.ts';
import { AssetThumbnail } from './asset-thumbnail.tsx';
import { SUBJECT_CLASSES, shownLabel } from './asset-views.ts';

interface AssetCardProps {
  asset: ProjectAsset;
  /** What it is shown with. */
  cover: ProjectAsset;
  projectId: string;
  /** A line of a list in place of a card. */
  isRow: boolean;
  isChosen: boolean;
  /**
   * Only whether it exceeds zero matters here; the number itself isn't shown.
   */
  promotions: number;
  /**
   * Blocks the menu button alone; opening and ticking still work.
   */
  disabled: boolean;
  onOpen(): void;
  onToggle(): void;
  onMenu(anchor: Anchor): void;
}

export function AssetCard(props: AssetCardProps) {
  const { asset, cover, projectId, isRow, isChosen, promotions, disabled, onOpen, onToggle, onMenu } = props;
  const t = useTranslate();
  const name = shownLabel(asset, t);
  return (
    <article
      className="catalog-card"
      data-asset-id={asset.assetId}
      data-selected={isChosen || undefined}
      data-row={isRow || undefined}
    >
      <button
        type="button"
        className="catalog-card-open"
        aria-label={t('打开“{name}”', { name })}
        onClick={onOpen}
      >
        <AssetThumbnail asset={cover} projectId={projectId} isRow={isRow} />
      </button>
      <input
        type="checkbox"
        className="asset-center-choice"
        aria-label={t('选择“{name}”', { name })}
        checked={isChosen}
        onChange={onToggle}
      />
      <div className="catalog-card-head">
        <div>
          <h2 dir="auto" title={name}>
            {name}
          </h2>
          <p>
            {factsOf(asset, promotions)
              .map((fact) => t(fact))
              .join(' · ')}
          </p>
        </div>
        <IconButton
          icon={EllipsisVertical}
          label="更多操作"
          aria-haspopup="menu"
          disabled={disabled}
          actionId="asset-center.menu"
          onClick={({ currentTarget }) => onMenu({ current: currentTarget })}
        />
      </div>
    </article>
  );
}

const KINDS: Readonly<Record<string, string>> = { image: '图片', video: '视频', audio: '音频', text: '文本' };

/**
 * Orders the facts as kind, size, use. An image of 1920 by 1080 with two promotions and no known
 * classification gives '图片', '1920 × 1080' and '已用于画布'.
 */
function factsOf(asset: ProjectAsset, promotions: number): string[] {
  const subjectClass = SUBJECT_CLASSES.find(({ value }) => value === asset.classification);
  // A known classification takes precedence over the kind; a missing or unlisted kind falls back
  // to '文件'.
  const facts = [subjectClass?.label ?? KINDS[asset.kind ?? ''] ?? '文件'];
  // A missing or zero side leaves the size out.
  if (asset.width && asset.height) facts.push(`${asset.width} × ${asset.height}`);
  return promotions > 0 ? [...facts, '已用于画布'] : facts;
}
