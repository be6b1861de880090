/*
 * Puts together the card of a picture node and hands it to the common node frame, with functions
 * that render its toolbar and composer. The URL of the picture steers most of it: what the stage
 * shows, which tools appear and whether the picture can be enlarged. The toolbar and the source
 * chooser share one runner, whose message is shown on the card unless an editor tool is open.
 * Changes to the node go through `update`, while enlarging and looking around are states of the
 * card alone.
 */
import { Image as ImageIcon } from 'lucide-react';
import { useCallback, useState } from 'react';
import { largestPicture } from '../../../config/canvas-model/kinds/media-size.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useFirstGlance } from '../../media/thumbnails/use-first-glance.ts';
import { UnplayableMedia, useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { mediaEditorToolPatch } from '../../media-actions/registry/media-action-patches.ts';
import { GenerationComposer } from '../composer/generation-composer.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { EmptyMedia } from '../media/empty-media.tsx';
import { MediaActionBar } from '../media/media-action-bar.tsx';
import { removeImageSlot, type SlotPatch, selectImageSlot, storedSlots } from '../media/media-slots.ts';
import { NodeOperationStatus } from '../media/node-operation-status.tsx';
import { splitNodeSlots } from '../media/split-slots.ts';
import { useMeasuredMedia } from '../media/use-measured-media.ts';
import { useToolSourceChooser } from '../toolbar/use-tool-source-chooser.ts';
import { ImageNodeToolbar } from './panel/image-node-toolbar.tsx';
import { ImageLightbox } from './results/image-lightbox.tsx';
import { ImageResultTools, isPanorama } from './results/image-result-tools.tsx';
import { ImageSlotCard } from './results/image-slot-card.tsx';
import { imageNodeStatus } from './results/image-status.ts';
import { PanoramaPicture } from './results/panorama-picture.tsx';
import { useNaturalSizeMemory } from './results/use-natural-size-memory.ts';
import { useImageToolRun } from './run/use-image-tool-run.ts';
import '../media/media-card.css';

/** A picture with its tools, and the other results it was chosen from. */
export function ImageNodeCard(props: NodeCardProps) {
  const { node } = props;
  const data = dataOf(node);
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId } = editing;
  const { update } = useNodeEdits(node.id);
  const picture = useProjectAssetObjectUrl(projectId, node);
  // The `image` ref goes to whichever picture is mounted, the plain one or the panorama, and both
  // call `remember` once they have loaded.
  const { image, remember } = useNaturalSizeMemory({
    source: picture.url,
    locked,
    reading: picture.state === 'loading',
    measured: useMeasuredMedia(node),
  });
  const { isUnplayable, onError } = useUnplayable(picture.url);
  // The glance counts towards a filled frame below, so the frame does not have to wait for the URL
  // of the picture.
  const { glance, style, onSeen } = useFirstGlance(projectId, node, picture.url);
  const runner = useImageToolRun();
  const [isEnlarged, setEnlarged] = useState(false);
  // Only a wish: the stage also asks whether the node is a panorama, so a flat picture is shown
  // plainly even while this is true.
  const [isLookingAround, setLookingAround] = useState(false);
  // The results are listed from two upwards. Without a current index none is marked as primary,
  // but removing one then takes the first as current.
  const { slots = [], currentSlotIndex: primary } = data;
  // A null patch means that there is nothing to change, and the node is left alone.
  const change = (patch: SlotPatch | null) => patch && update(patch);
  // An empty title counts as none, hence `||` and not `??`. The title also serves as the text for
  // the picture.
  const title = data.title || t('图像');
  const status = imageNodeStatus(data);

  // Only an upper limit for the plain picture: a smaller one is not stretched, and without a known
  // size there is no limit.
  const largest = largestPicture(node);
  // A failed read is not the same as a node without a picture, whose state is 'none' and which
  // shows the empty panel instead.
  const isMissing = picture.state === 'failed';
  // Kept the same between renders as long as `update` is, so that the chooser does not get a new
  // function each time.
  const openTool = useCallback((tool: string) => update(mediaEditorToolPatch('image', {}, tool)), [update]);
  // The chooser gets two flags, because a picture that is not available need not be missing: it
  // may still be loading, or the node may have none.
  const chooser = useToolSourceChooser({
    nodeId: node.id,
    kind: 'image',
    missing: isMissing,
    available: picture.url !== undefined,
    onOpenTool: openTool,
    tell: runner.tell,
  });

  // The first case that fits fills the stage: the notice for unplayable media, the panorama, the
  // plain picture, then the empty panel. While a read is loading or has failed without a URL, the
  // stage stays bare.
  const body = (
    <div className="media-card" data-action-ui-id="canvas.image-node.root">
      <div className="media-card-stage" style={style}>
        {isUnplayable ? (
          <UnplayableMedia kind="image" />
        ) : picture.url && isLookingAround && isPanorama(node) ? (
          <PanoramaPicture
            source={picture.url}
            label={title}
            imageRef={image}
            onImageLoad={remember}
            onClose={() => setLookingAround(false)}
          />
        ) : picture.url ? (
          <img
            ref={image}
            src={picture.url}
            alt={title}
            draggable={false}
            style={{ maxWidth: largest?.width, maxHeight: largest?.height }}
            onError={onError}
            onLoad={() => {
              // One load serves both hooks. The panorama reports to `remember` only.
              remember();
              onSeen();
            }}
          />
        ) : (
          picture.state === 'none' && <EmptyMedia node={node} kind="image" />
        )}
      </div>
      {picture.url && <NodeOperationStatus node={node} />}
      {runner.message && !data.editorTool && (
        <p className="media-card-problem" role="alert">
          {t(runner.message)}
        </p>
      )}
      {slots.length > 1 && (
        <div className="media-slots nodrag">
          {slots.map((slot, index) => (
            <ImageSlotCard
              key={slot.id}
              slot={slot}
              index={index}
              isPrimary={index === primary}
              onSelect={() => change(selectImageSlot(slots, index))}
              onSplit={() => splitNodeSlots(editing, node.id, index)}
              onRemove={() => change(removeImageSlot(storedSlots(node.data), primary ?? 0, index))}
            />
          ))}
        </div>
      )}
      {isEnlarged && picture.url && (
        <ImageLightbox
          node={node}
          projectId={projectId}
          url={picture.url}
          onClose={() => setEnlarged(false)}
        />
      )}
    </div>
  );
  // A picture that cannot be shown does not count as filled, even though it has a URL.
  return renderNodeFrame(props, title, ImageIcon, body, node.type, {
    // Other states of a node, such as a lost connection, are its own.
    status: status === 'idle' ? undefined : status,
    assetMissing: isMissing,
    isFilled: (picture.url ?? glance) !== undefined && !isUnplayable,
    onRetryAssetRead: picture.retry,
    toolbarLabel: '图像编辑工具',
    toolbarActionId: picture.url ? 'canvas.image-node.toolbar' : 'canvas.image-node.empty-tools',
    // The frame calls this with the ref of its toolbar, which the image tools need. They are there
    // without a picture too, while the result tools wait for a URL.
    renderToolbarTools: (toolbar) => (
      <>
        <ImageNodeToolbar
          node={node}
          runner={runner}
          pictureUrl={picture.url}
          isMissing={isMissing}
          chooser={chooser}
          toolbarRef={toolbar}
        />
        {picture.url && (
          <ImageResultTools node={node} isLookingAround={isLookingAround} onLookAround={setLookingAround} />
        )}
        <MediaActionBar
          node={node}
          kind="image"
          hasMaterial={picture.url !== undefined}
          onFullscreen={() => setEnlarged(true)}
        />
      </>
    ),
    hasMedium: picture.state !== 'none',
    // A function, so that the composer is created only when the frame asks for it.
    renderComposer: () => <GenerationComposer node={node} kind="image" />,
  });
}
