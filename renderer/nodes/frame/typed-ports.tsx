import type { CSSProperties, KeyboardEvent } from 'react';
import { type NodePortDefinition, resolveNodePorts } from '../../../config/canvas-model/links/node-ports.ts';
import { portTop } from '../../canvas-engine/edges/port-points.ts';
import type { NodeCardProps } from '../../canvas-view/card-props.ts';
import { useTranslate } from '../../i18n/language.tsx';

/** The typed ports along the sides of a card, for views that link port to port. */
export function NodePorts({ card }: { card: NodeCardProps }) {
  const { inputs, outputs } = resolveNodePorts(card.node);
  return (
    <>
      {inputs.map((port, index) => (
        <Port key={port.id} card={card} port={port} index={index} side="input" />
      ))}
      {outputs.map((port, index) => (
        <Port key={port.id} card={card} port={port} index={index} side="output" />
      ))}
    </>
  );
}

function Port({
  card,
  port,
  index,
  side,
}: {
  card: NodeCardProps;
  port: NodePortDefinition;
  index: number;
  side: 'input' | 'output';
}) {
  const t = useTranslate();
  const { node, activeConnectionDataType: active } = card;
  const isInput = side === 'input';
  const name = `${t(port.name)} (${port.dataType})`;
  const complete = () => card.onCompleteConnection(node.id, port.id, port.dataType, false);
  const start = (at: { clientX: number; clientY: number }) =>
    card.onStartConnection(node.id, port.id, port.dataType, true, at);
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    event.stopPropagation();
    if (isInput) {
      complete();
      return;
    }
    const { right, top, height } = event.currentTarget.getBoundingClientRect();
    start({ clientX: right, clientY: top + height / 2 });
  };
  return (
    <button
      type="button"
      className="node-port"
      data-node-id={node.id}
      data-port-id={port.id}
      data-port-type={side}
      data-port-data-type={port.dataType}
      data-match={isInput && active ? (active === port.dataType ? 'yes' : 'no') : undefined}
      data-hover-label={
        isInput ? `${t('输入:')} ${name} - ${t('点击断开/拖拽重连')}` : `${t('输出:')} ${name}`
      }
      aria-label={`${t(isInput ? '输入端口' : '输出端口')} ${t(port.name)}，${t('类型')} ${port.dataType}`}
      style={
        { top: portTop(index), '--port': `var(--port-${port.dataType}, var(--port-script))` } as CSSProperties
      }
      onPointerDown={(event) => {
        event.stopPropagation();
        if (isInput) card.onDisconnectPort?.(node.id, port.id, event);
        else start(event);
      }}
      onPointerUp={(event) => {
        if (!isInput) return;
        event.stopPropagation();
        complete();
      }}
      onKeyDown={onKeyDown}
    />
  );
}
