/*
 * Follows whether the system is dark or in high contrast. The media queries give the first values;
 * after that, their changes and the host's reports are merged into the same state, part by part.
 */
import { useEffect, useState } from 'react';
import type { HostAppearance } from '../../config/contracts/operations/settings.ts';
import { getLocalBackend } from '../backend/local-backend.ts';

export interface SystemAppearance {
  systemDark: boolean;
  systemHighContrast: boolean;
}

const DARK = '(prefers-color-scheme: dark)';
const HIGH_CONTRAST = '(forced-colors: active)';

/** What the system looks like, from the browser and from the host; whoever spoke last is right. */
export function useSystemAppearance(): SystemAppearance {
  const [appearance, setAppearance] = useState<SystemAppearance>(() => ({
    systemDark: matchMedia(DARK).matches,
    systemHighContrast: matchMedia(HIGH_CONTRAST).matches,
  }));
  useEffect(() => {
    // One signal ends both media listeners and also silences a host answer that comes after
    // unmounting.
    const ended = new AbortController();
    const { signal } = ended;
    const change = (part: Partial<SystemAppearance>) =>
      signal.aborted || setAppearance((before) => ({ ...before, ...part }));
    matchMedia(DARK).addEventListener('change', ({ matches }) => change({ systemDark: matches }), { signal });
    matchMedia(HIGH_CONTRAST).addEventListener(
      'change',
      ({ matches }) => change({ systemHighContrast: matches }),
      { signal },
    );
    const adopt = (told?: HostAppearance) => {
      if (!told) return;
      // A reported false counts: forcedColors false with highContrast true gives false, as ??
      // passes over null and undefined alone.
      const highContrast = told.forcedColors ?? told.highContrast;
      // A field the host didn't report is left out, so it keeps its present value.
      change({
        ...(told.dark !== undefined && { systemDark: told.dark }),
        ...(highContrast !== undefined && { systemHighContrast: highContrast }),
      });
    };
    const bridge = getLocalBackend();
    // If the host can't answer, the browser's values stay.
    bridge
      .systemAppearance()
      .then(adopt)
      .catch(() => {});
    const unsubscribe = bridge.onSystemAppearanceChanged(adopt);
    return () => {
      ended.abort();
      unsubscribe();
    };
  }, []);
  return appearance;
}
