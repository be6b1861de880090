/*
 * Turns save notices from the window into one short message above the canvas. Each notice is
 * folded into the toast state, a changed receipt makes the toast visible, and once its entry has
 * reached the open phase a timer hides it again. Presence keeps it mounted until the exit is over.
 */
import { Check, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { clearMotionTimeout, motionIsReduced, startMotionTimeout } from '../../ui/surfaces/motion.ts';
import { usePresence } from '../../ui/surfaces/presence.ts';
import './canvas-save-toast.css';
import { NO_SAVE_TOAST, SAVE_NOTICE_EVENTS, saveToastAfter } from './save-toast.ts';

const EXIT_MS = 140;

/** Says for a moment that the canvas was saved or brought up to date, and longer when it could not be. */
export function CanvasSaveToast({ canvas, canvasId }: { canvas: CanvasStore; canvasId: string }) {
  const { projectId } = canvas;
  const t = useTranslate();
  const [toast, setToast] = useState(NO_SAVE_TOAST);
  const [isVisible, setVisible] = useState(false);
  const { present, phase } = usePresence(isVisible, EXIT_MS);
  const { receipt, message, failed, holdMs } = toast;

  useEffect(() => {
    setVisible(false);
    // Another canvas hides the toast and lifts its guard, but the rest of the state stays, so the
    // text does not change while the toast leaves.
    setToast((before) => ({ ...before, guardedUntil: 0 }));
    const onNotice = (event: Event) => {
      // The failure is read when the notice arrives, not when the effect ran, so it is the one
      // that holds at that moment.
      const shown = { projectId, canvasId, trouble: canvas.getState().failure?.reason };
      setToast((before) => saveToastAfter(before, event as CustomEvent, shown, performance.now()));
    };
    for (const name of SAVE_NOTICE_EVENTS) window.addEventListener(name, onNotice);
    return () => {
      for (const name of SAVE_NOTICE_EVENTS) window.removeEventListener(name, onNotice);
    };
  }, [canvas, projectId, canvasId]);
  useEffect(() => {
    if (receipt > 0) setVisible(true);
  }, [receipt]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each notice starts the wait again
  useEffect(() => {
    if (phase !== 'open') return undefined;
    // A new receipt clears this timer and starts a full wait. A hold of 2000 hides after 2140 ms,
    // or after 2000 with reduced motion.
    const timer = startMotionTimeout(() => setVisible(false), holdMs + (motionIsReduced() ? 0 : EXIT_MS));
    return () => clearMotionTimeout(timer);
  }, [phase, receipt, holdMs]);

  if (!present) return null;
  return (
    <div
      className="app-feedback-toast canvas-save-toast"
      data-motion-state={phase}
      data-save-receipt={receipt}
      data-failed={failed || undefined}
      role={failed ? 'alert' : 'status'}
      aria-live={failed ? 'assertive' : 'polite'}
    >
      <Icon icon={failed ? TriangleAlert : Check} size="menu" />
      {t(message)}
    </div>
  );
}
