/*
 * Draws a card for a node with no editor of its own. The translated type label becomes the body,
 * the display title goes to the shared frame, and the toolbar holds a single delete button, which
 * is disabled while the card is read-only.
 */
import { Shapes } from 'lucide-react';
import { nodeDisplayTitle } from '../canvas/card-entries.ts';
import { useTranslate } from '../i18n/language.tsx';
import type { NodeCardProps } from './card-props.ts';
import { NodeDeleteButton } from './node-action-bar.tsx';
import { nodeTypeLabel } from './node-catalog.ts';
import { renderNodeFrame } from './node-frame.tsx';

/** Shows what a node is called; its data stays as it is. */
export function PlainNodeCard(props: NodeCardProps) {
  const t = useTranslate();
  const { node, readOnly } = props;
  const body = <p className="plain-node-kind">{t(nodeTypeLabel(node.type))}</p>;
  return renderNodeFrame(props, t(nodeDisplayTitle(node)), Shapes, body, node.type, {
    renderToolbarTools: () => (
      <NodeDeleteButton
        actionPrefix={`canvas.${node.type}-node`}
        disabled={readOnly}
        onDelete={props.onDelete}
      />
    ),
  });
}
