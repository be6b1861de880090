/*
 * Draws a card with just the node's title and the label of its type, inside the shared frame.
 */
import { Shapes } from 'lucide-react';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { NodeDeleteButton } from '../toolbar/node-action-bar.tsx';
import { renderNodeFrame } from './node-frame.tsx';

/** Shows what a node is called; its data stays as it is. */
export function PlainNodeCard(props: NodeCardProps) {
  const t = useTranslate();
  const { node } = props;
  const { locked } = useCanvasCards();
  // The edits are bound to this node's id, so remove needs no argument from the button.
  const { remove } = useNodeEdits(node.id);
  const body = <p className="plain-node-kind">{t(nodeTypeLabel(node.type))}</p>;
  return renderNodeFrame(props, t(nodeDisplayTitle(node)), Shapes, body, node.type, {
    // Having tools makes the frame draw a toolbar; on a locked canvas the delete button stays but
    // is disabled.
    renderToolbarTools: () => (
      <NodeDeleteButton actionPrefix={`canvas.${node.type}-node`} disabled={locked} onDelete={remove} />
    ),
  });
}
