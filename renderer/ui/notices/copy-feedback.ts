/*
 * Holds one state of three and hands it out as two flags, so copied and failed are never true
 * together. Each copy returns to idle, waits for the clipboard and then shows the outcome.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { clearMotionTimeout, startMotionTimeout } from '../surfaces/motion.ts';
import { useMounted } from '../surfaces/presence.ts';
import { copyTextToClipboard } from './clipboard.ts';

type CopyState = 'idle' | 'copied' | 'error';

/** Copies a text and says for a moment how it went. Only the latest call counts. */
export function useCopyFeedback(
  resetMs = 1500,
  failureStays = true,
): {
  copied: boolean;
  failed: boolean;
  copy: (text: string) => Promise<void>;
} {
  const [state, setState] = useState<CopyState>('idle');
  const call = useRef(0);
  const timer = useRef(-1);
  const mounted = useMounted();
  useEffect(() => () => clearMotionTimeout(timer.current), []);
  const copy = useCallback(
    async (text: string) => {
      call.current += 1;
      const own = call.current;
      clearMotionTimeout(timer.current);
      setState('idle');
      const done = await copyTextToClipboard(text);
      // If call 1 settles after call 2 began, own is 1 and call.current is 2, so the older outcome
      // is dropped.
      if (own !== call.current || !mounted.current) return;
      setState(done ? 'copied' : 'error');
      // By default a success clears after 1500 ms, while a failure stays until the next copy.
      if (done || !failureStays) timer.current = startMotionTimeout(() => setState('idle'), resetMs);
    },
    [resetMs, failureStays, mounted],
  );
  return { copied: state === 'copied', failed: state === 'error', copy };
}
