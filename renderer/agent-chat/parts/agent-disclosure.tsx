/*
 * Renders a details element whose children can be left out of the tree while it is closed. A click
 * on its own summary mounts them before the browser opens it. The toggle event that follows keeps
 * them mounted or, after a close, waits for the folding motion and then takes them out. A parent
 * may steer it through open or leave it to the browser.
 */
import {
  type DetailsHTMLAttributes,
  type MouseEvent,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { pause } from '../../persistence/pause.ts';
import { readCssDuration } from '../../ui/surfaces/motion.ts';

export interface AgentDisclosureProps extends DetailsHTMLAttributes<HTMLDetailsElement> {
  summary: ReactNode;
  /** Its content is there only while it can be seen. */
  lazy?: boolean;
  initiallyOpen?: boolean;
}

const TOGGLE = ':scope > summary > :is(.agent-thinking-toggle, .agent-details-toggle)';
const FOLD_MS = 180;

/** Folds away what most readers skip. */
export function AgentDisclosure({
  summary,
  lazy = false,
  initiallyOpen = false,
  open,
  onToggle,
  onClickCapture,
  children,
  ...rest
}: AgentDisclosureProps) {
  const details = useRef<HTMLDetailsElement>(null);
  // Counts toggles, so that a wait begun by an earlier one can see it is outdated: after close,
  // open and close again, only the last close may unmount.
  const generation = useRef(0);
  const [isMounted, setIsMounted] = useState(!lazy || initiallyOpen || open === true);
  if (open && !isMounted) setIsMounted(true);
  useLayoutEffect(() => {
    if (initiallyOpen && details.current) details.current.open = true;
  }, [initiallyOpen]);

  /** So that the opening motion has something to show. */
  const prepare = (event: MouseEvent<HTMLDetailsElement>) => {
    onClickCapture?.(event);
    const own = details.current?.querySelector(':scope > summary');
    const isOwn = event.target instanceof Node && own?.contains(event.target);
    // flushSync puts the children into the DOM while the click is still being handled, because the
    // browser opens the element right after the click has been dispatched.
    if (lazy && isOwn && !details.current?.open) flushSync(() => setIsMounted(true));
  };

  const settle = async () => {
    const element = details.current;
    generation.current += 1;
    const current = generation.current;
    if (!element || !lazy) return;
    if (element.open) return setIsMounted(true);
    await closed(element);
    if (current === generation.current && !element.open && element.isConnected) setIsMounted(false);
  };

  return (
    <details
      {...rest}
      ref={details}
      open={open}
      data-agent-disclosure=""
      onClickCapture={prepare}
      onToggle={(event) => {
        onToggle?.(event);
        // Those inside tell of themselves.
        if (event.target === details.current) void settle();
      }}
    >
      <summary>{summary}</summary>
      {isMounted && children}
    </details>
  );
}

async function closed(element: HTMLDetailsElement): Promise<void> {
  const turns = (element.querySelector(TOGGLE)?.getAnimations?.() ?? []).filter(
    (motion) => motion instanceof CSSTransition && motion.transitionProperty === 'rotate',
  );
  // allSettled, because finished rejects when a transition is cancelled, and the wait must end
  // then too.
  if (turns.length > 0) await Promise.allSettled(turns.map((turn) => turn.finished));
  else if (CSS.supports('selector(::details-content)')) {
    const time = readCssDuration(element, '--motion-fast', FOLD_MS);
    await pause(time);
  }
}
