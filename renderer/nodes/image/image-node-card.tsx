import { Image as ImageIcon } from 'lucide-react';
import { isFiniteNumber, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { UnplayableMedia, useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { GenerationComposer } from '../composer/generation-composer.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { EmptyMedia } from '../media/empty-media.tsx';
import { MediaActionBar } from '../media/media-action-bar.tsx';
import { type MediaSlot, removeImageSlot, selectImageSlot } from '../media/media-slots.ts';
import { NodeOperationStatus } from '../media/node-operation-status.tsx';
import { ResultSlots } from '../media/result-slots.tsx';
import { splitNodeSlots } from '../media/split-slots.ts';
import { useMeasuredMedia } from '../media/use-measured-media.ts';
import '../media/media-card.css';

/** A picture, and the other results it was chosen from. */
export function ImageNodeCard(props: NodeCardProps) {
  const { node } = props;
  const { data } = node;
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const picture = useProjectAssetObjectUrl(editing.projectId, node);
  const measured = useMeasuredMedia(node);
  const { isUnplayable, onError } = useUnplayable(picture.url);
  const slots = listOf(data.slots).map((slot) => objectOf(slot) as MediaSlot);
  const primary = isFiniteNumber(data.currentSlotIndex) ? data.currentSlotIndex : undefined;
  const change = (patch: Record<string, unknown> | null) => patch && update(patch);
  const title = textOf(data.title) || t('图像');

  const body = (
    <div className="media-card" data-action-ui-id="canvas.image-node.root">
      <div className="media-card-stage">
        {isUnplayable ? (
          <UnplayableMedia kind="image" />
        ) : picture.url ? (
          <img
            src={picture.url}
            alt={title}
            draggable={false}
            onError={onError}
            onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
              measured(naturalWidth, naturalHeight)
            }
          />
        ) : (
          picture.state === 'none' && <EmptyMedia node={node} kind="image" />
        )}
      </div>
      {picture.url && <NodeOperationStatus node={node} />}
      {slots.length > 1 && (
        <ResultSlots
          kind="image"
          slots={slots}
          primary={primary}
          onSelect={(index) => change(selectImageSlot(slots, index))}
          onRemove={(index) => change(removeImageSlot(slots, primary ?? 0, index))}
          onSplit={(index) => splitNodeSlots(editing, node.id, index)}
        />
      )}
    </div>
  );
  return renderNodeFrame(props, title, ImageIcon, body, node.type, {
    assetMissing: picture.state === 'failed',
    onRetryAssetRead: picture.retry,
    renderToolbarTools: () => (
      <MediaActionBar node={node} kind="image" hasMaterial={picture.url !== undefined} />
    ),
    renderComposer: () => <GenerationComposer node={node} kind="image" />,
  });
}
