/*
 * Resolves the stored preferences and the system's media queries into one theme and one motion
 * setting, then publishes them in two places: on the document element through effects, and on the
 * wrapping div as data attributes and inline custom properties. A change in the store or in a
 * media query renders the component again, and the effects with dependencies rerun only when one
 * of those values differs.
 */
import { type CSSProperties, type ReactNode, useEffect, useLayoutEffect, useSyncExternalStore } from 'react';
import { LanguageProvider } from '../i18n/language.tsx';
import '../styles/base.css';
import { loadFont } from '../styles/fonts.ts';
import { AlertHost } from '../ui/notices/alert-host.tsx';
import { ToastHost } from '../ui/notices/toast-host.tsx';
import { AgentTooltipProvider } from '../ui/surfaces/agent-tooltip.tsx';
import { resolveMotionPreference } from '../ui/surfaces/motion.ts';
import { installTooltipListeners } from '../ui/surfaces/tooltip.ts';
import { customAccentProperties, customSurfaceProperties } from './appearance.ts';
import type { AppearanceStore } from './appearance-store.ts';
import { useSystemAppearance } from './use-system-appearance.ts';

/**
 * The element `.shell-root`, in which the whole page stands: theme, accent, fonts and language as the
 * user chose them, and the hosts of messages and hover labels.
 */
export function AppearanceRoot({ store, children }: { store: AppearanceStore; children: ReactNode }) {
  const preferences = useSyncExternalStore(store.subscribe, store.current);
  const { systemDark, systemHighContrast } = useSystemAppearance();
  const systemReduces = useMedia('(prefers-reduced-motion: reduce)');
  const theme = preferences.theme === 'system' ? (systemDark ? 'dark' : 'light') : preferences.theme;
  const motion = resolveMotionPreference(preferences.motionPreference, () => systemReduces);
  const { language, accentTheme, bodyFont, headingFont, pageTint, textTone } = preferences;
  const surface = customSurfaceProperties(preferences);

  // A layout effect runs before the browser paints, so a changed theme isn't first shown with the
  // old colour scheme. These values go on the document element because it lies above
  // `.shell-root`.
  useLayoutEffect(() => {
    const root = document.documentElement;
    root.lang = language === 'en' ? 'en' : 'zh-CN';
    root.dataset.motionPreference = motion;
    root.classList.toggle('dark', theme === 'dark');
    root.style.colorScheme = theme;
  }, [language, motion, theme]);
  useEffect(installTooltipListeners, []);
  useEffect(() => {
    // The set asks for a shared font once, as with the default 'panhei' for both body and
    // headings.
    for (const font of new Set([bodyFont, headingFont])) loadFont(font);
  }, [bodyFont, headingFont]);

  return (
    <div
      className="shell-root"
      data-theme={theme}
      data-accent-theme={accentTheme}
      data-high-contrast={systemHighContrast || undefined}
      data-page-tint={pageTint}
      data-text-tone={textTone}
      data-body-font={bodyFont}
      data-heading-font={headingFont}
      data-custom-surface={surface && ''}
      style={{ ...surface, ...customAccentProperties(preferences) } as CSSProperties}
    >
      <LanguageProvider value={language}>
        <AgentTooltipProvider>{children}</AgentTooltipProvider>
        <AlertHost />
        <ToastHost />
      </LanguageProvider>
    </div>
  );
}

function useMedia(query: string): boolean {
  return useSyncExternalStore(
    (onChange) => {
      // The listener must be removed from the same object it was added to, so `media` is kept for
      // the cleanup.
      const media = window.matchMedia(query);
      media.addEventListener('change', onChange);
      return () => media.removeEventListener('change', onChange);
    },
    () => window.matchMedia(query).matches,
  );
}
