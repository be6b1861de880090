/*
 * Draws the agent's mark as an inline SVG of three crossing ribbons and labels it with the state
 * that it is given. A subscription to the visibility and focus of the window feeds a data
 * attribute, by which a stylesheet can start or stop the motion. Nothing is remembered here: state
 * and surface go straight from the props to attributes.
 */
import { useId, useSyncExternalStore } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import './agent-brand-mark.css';

const STATES = { ready: 'Agent 已就绪', working: 'Agent 正在处理' } as const;
/** Three ribbons that wind around each other, each with the colours that it runs through. */
const RIBBONS = [
  { path: 'M10 42C14 20 30 12 40 24S52 48 56 26', from: '--agent-orange', to: '--agent-pink' },
  { path: 'M8 30C20 46 30 50 36 36S46 12 56 34', from: '--agent-violet', to: '--agent-pink' },
  { path: 'M12 22C24 14 34 22 34 34S44 54 54 44', from: '--agent-orange', to: '--agent-violet' },
] as const;

const EVENTS = ['focus', 'blur'] as const;
/**
 * Stays at module level so that its identity never changes: useSyncExternalStore subscribes anew
 * whenever it is handed another function. React calls the returned function to let go of the
 * listeners.
 */
function followAttention(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener);
  for (const event of EVENTS) window.addEventListener(event, listener);
  return () => {
    document.removeEventListener('visibilitychange', listener);
    for (const event of EVENTS) window.removeEventListener(event, listener);
  };
}
/**
 * Both are asked, since a window can lie in full view while another one has the focus. The result
 * is a plain boolean, so React renders again only when the answer flips.
 */
const hasAttention = () => document.visibilityState === 'visible' && document.hasFocus();

export interface AgentBrandMarkProps {
  state?: keyof typeof STATES;
  surface?: 'auto' | 'light' | 'dark';
  size?: number;
  className?: string;
}

/** Stands for the agent. It moves only while somebody looks. */
export function AgentBrandMark({
  state = 'ready',
  surface = 'auto',
  size = 36,
  className = '',
}: AgentBrandMarkProps) {
  const t = useTranslate();
  // Gradient ids count for the whole page, so two marks would mix up theirs without this prefix.
  // The index added to it must be the same in the gradient and in the stroke that refers to it.
  const id = useId();
  const isActive = useSyncExternalStore(followAttention, hasAttention);
  return (
    <span
      className={`agent-brand-mark ${className}`.trim()}
      role="img"
      aria-label={t(STATES[state])}
      style={{ width: size, height: size }}
      data-agent-brand-state={state}
      data-agent-brand-surface={surface}
      data-animation-active={isActive}
    >
      <svg viewBox="0 0 64 64" aria-hidden="true">
        <defs>
          {RIBBONS.map(({ from, to }, at) => (
            <linearGradient key={from + to} id={`${id}${at}`} x1="0" x2="1" y1="1" y2="0">
              <stop style={{ stopColor: `var(${from})` }} />
              <stop offset="1" style={{ stopColor: `var(${to})` }} />
            </linearGradient>
          ))}
        </defs>
        <g>
          {RIBBONS.map(({ path }, at) => (
            <g key={path}>
              <path className="agent-brand-seam" d={path} />
              <path className="agent-brand-band" d={path} stroke={`url(#${id}${at})`} />
              <path className="agent-brand-sheen" d={path} />
            </g>
          ))}
        </g>
      </svg>
    </span>
  );
}
