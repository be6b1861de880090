/*
 * Wraps controls in markup that carries the label and side as data attributes; nothing here
 * listens to the pointer or draws the label. The provider's div has display: contents, so it adds
 * no box to the layout.
 */
import type { ReactNode } from 'react';
import type { TooltipSide } from './tooltip-placement.ts';

export function AgentTooltipProvider({ children }: { children: ReactNode }) {
  return (
    <div
      className="agent-tooltip-provider"
      data-agent-tooltip-provider="true"
      style={{ display: 'contents' }}
    >
      {children}
    </div>
  );
}

export type AgentTooltipProps = {
  /** Text or a number; anything else shows no label. */
  label?: ReactNode;
  children: ReactNode;
  side?: TooltipSide;
  block?: boolean;
};

/** Gives any control a hover label. */
export function AgentTooltip({ label, children, side = 'bottom', block = false }: AgentTooltipProps) {
  const text = !label ? '' : typeof label === 'string' || typeof label === 'number' ? String(label) : '';
  // Without text there is no wrapper, so gaining or losing a label makes React mount the children
  // anew.
  if (!text) return children;
  return (
    <span
      className={block ? 'agent-tooltip is-block' : 'agent-tooltip'}
      data-agent-tooltip=""
      data-hover-label={text}
      data-tooltip-side={side}
    >
      <span className="agent-tooltip-trigger">{children}</span>
    </span>
  );
}
