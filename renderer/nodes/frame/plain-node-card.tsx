import { Shapes } from 'lucide-react';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import type { NodeCardProps } from '../../canvas-view/card-props.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { NodeDeleteButton } from '../toolbar/node-action-bar.tsx';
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
