/*
 * Draws a node's input and output ports as buttons and reports linking to the DirectCards object.
 * A link starts at an output, by pressing or by key, and is completed at an input, by releasing or
 * by key. The data type in progress is held by that object, and the ports here compare themselves
 * with it.
 */
import type { CSSProperties, KeyboardEvent } from 'react';
import type { NodePortDefinition } from '../../../config/canvas-model/kinds/node-kind.ts';
import { resolveNodePorts } from '../../../config/canvas-model/links/node-ports.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { portTop } from '../../canvas-engine/edges/port-points.ts';
import type { DirectCards } from '../../canvas-view/surface/direct-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';

/** The typed ports along the sides of a card, for views that link port to port. */
export function NodePorts({ node, cards }: { node: CanvasNode; cards: DirectCards }) {
  // Ports are numbered from zero on each side, so the first input and the first output stand at
  // the same height.
  const { inputs, outputs } = resolveNodePorts(node);
  return (
    <>
      {inputs.map((port, index) => (
        <Port key={port.id} node={node} cards={cards} port={port} index={index} side="input" />
      ))}
      {outputs.map((port, index) => (
        <Port key={port.id} node={node} cards={cards} port={port} index={index} side="output" />
      ))}
    </>
  );
}

/**
 * One button serves both sides; side decides which handlers act and what the labels say.
 */
function Port({
  node,
  cards,
  port,
  index,
  side,
}: {
  node: CanvasNode;
  cards: DirectCards;
  port: NodePortDefinition;
  index: number;
  side: 'input' | 'output';
}) {
  const t = useTranslate();
  const active = cards.activeDataType;
  const isInput = side === 'input';
  const name = `${t(port.name)} (${port.dataType})`;
  // Passes this port's id and type; whether the link is allowed is not decided here.
  const complete = () => cards.completeConnection(node.id, port.id, port.dataType);
  const start = (at: { clientX: number; clientY: number }) =>
    cards.startConnection(node.id, port.id, port.dataType, at);
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    // Keeps the button from also making a click of the key, and the page from scrolling on space.
    event.preventDefault();
    event.stopPropagation();
    if (isInput) {
      complete();
      return;
    }
    // A key press has no pointer position, so the link starts at the middle of the port's right
    // edge: a top of 100 and a height of 12 give 106.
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
      aria-label={t('{side} {name}，类型 {type}', {
        side: t(isInput ? '输入端口' : '输出端口'),
        name: t(port.name),
        type: port.dataType,
      })}
      style={
        { top: portTop(index), '--port': `var(--port-${port.dataType}, var(--port-script))` } as CSSProperties
      }
      onPointerDown={(event) => {
        // Handlers further up, such as those of the card, don't get the press, on inputs as well.
        event.stopPropagation();
        if (!isInput) start(event);
      }}
      onPointerUp={(event) => {
        // A release over an output is passed on, since a link can't end there.
        if (!isInput) return;
        event.stopPropagation();
        complete();
      }}
      onKeyDown={onKeyDown}
    />
  );
}
