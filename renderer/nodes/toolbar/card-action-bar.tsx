/*
 * Fits the shared action bar to a card whose live actions are chat, fullscreen and delete. The
 * lock state, the removal and the chat action come from hooks, while fixed props leave out the
 * clip button and keep promoting unavailable.
 */
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import { useAddToChat } from '../../chat/add-to-chat.ts';
import { NodeActionBar } from './node-action-bar.tsx';

export interface CardActionBarProps {
  node: CanvasNode;
  actionPrefix: string;
  /** What of the card fills the screen. */
  content: string;
  /**
   * Left undefined it counts as true, because the bar's materialAvailable defaults to true.
   */
  hasContent?: boolean;
}

/** The actions of a card whose content neither becomes an asset nor goes into a clip. */
export function CardActionBar({ node, actionPrefix, content, hasContent }: CardActionBarProps) {
  const { locked } = useCanvasCards();
  const { remove } = useNodeEdits(node.id);
  const onAddToChat = useAddToChat(node.id);
  const showFullscreen = () => {
    const element = document.querySelector(`[data-node-id="${CSS.escape(node.id)}"] ${content}`);
    // Nothing happens when the selector finds no element, and a refused request is dropped without
    // a message.
    void element?.requestFullscreen().catch(() => {});
  };
  return (
    <NodeActionBar
      actionPrefix={actionPrefix}
      disabled={locked}
      materialAvailable={hasContent}
      promoteAvailable={false}
      clipActionVisible={false}
      showPromoteLabel={false}
      onAddToChat={onAddToChat}
      onFullscreen={showFullscreen}
      onDelete={remove}
    />
  );
}
