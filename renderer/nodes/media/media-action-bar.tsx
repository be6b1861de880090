/*
 * Connects the action bar shared by image, video and audio cards to the node it belongs to. The
 * lock and the editing context come from the surrounding cards, and deleting from the node's
 * edits. Promoting to an asset goes out as a window event that carries just the node's id, so it
 * takes effect through a listener and returns no result here.
 */
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { PROMOTE_NODE_ASSET_EVENT } from '../../canvas-view/assets/place-asset.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import { addToClip } from '../../canvas-view/tools/add-to-clip.ts';
import { useAddToChat } from '../../chat/add-to-chat.ts';
import { NodeActionBar } from '../toolbar/node-action-bar.tsx';
import { saveNodeMedia } from './media-menu.ts';

export interface MediaActionBarProps {
  node: CanvasNode;
  kind: 'image' | 'video' | 'audio';
  /**
   * Needed for download and for promoting, and promoting also asks for an asset id in the node's
   * data.
   */
  hasMaterial: boolean;
  /** In place of the whole screen for what the card shows. */
  onFullscreen?: () => void;
}

/** The actions that every media card has. */
export function MediaActionBar({ node, kind, hasMaterial, onFullscreen }: MediaActionBarProps) {
  const { locked, editing } = useCanvasCards();
  const { remove } = useNodeEdits(node.id);
  const onAddToChat = useAddToChat(node.id);
  const show = () => {
    // Looks the card up in the page by its escaped id and takes the first image, video or audio
    // element inside it.
    const media = document.querySelector(`[data-node-id="${CSS.escape(node.id)}"] :is(img, video, audio)`);
    // Without such an element the whole chain is skipped. A browser that refuses full screen
    // rejects the promise, which is swallowed so that it does not surface as an unhandled
    // rejection.
    void media?.requestFullscreen().catch(() => {});
  };
  return (
    <NodeActionBar
      actionPrefix={`canvas.${kind}-node`}
      disabled={locked}
      materialAvailable={hasMaterial}
      promoteAvailable={hasMaterial && Boolean(dataOf(node).assetId)}
      showPromoteLabel={false}
      onPromote={() =>
        window.dispatchEvent(new CustomEvent(PROMOTE_NODE_ASSET_EVENT, { detail: { nodeId: node.id } }))
      }
      onAddToClip={() => addToClip(node.id)}
      onAddToChat={onAddToChat}
      // A film has its own, which takes the subtitles along.
      onDownload={hasMaterial && kind !== 'video' ? () => void saveNodeMedia(node, editing) : undefined}
      onFullscreen={onFullscreen ?? show}
      onDelete={remove}
    />
  );
}
