/*
 * Defines which appearance choices exist, reads them back from storage, and turns custom colours
 * into CSS custom properties. The lists of values serve twice: the preference type is derived from
 * them, and `CHOICES` checks stored data against them at run time. The two property builders take
 * preferences already read and return undefined when there is nothing to override, so the caller
 * can spread their results directly.
 */
import type { Language } from '../../config/contracts/messages/message-table.ts';
import type { MotionPreference } from '../ui/surfaces/motion.ts';
import { accentOppositeColor, isHexColor, readableForeground } from './colors.ts';

/**
 * Stored choices are found only under this key; with another one, reading would return the
 * defaults.
 */
export const APPEARANCE_KEY = 'fabrio:appearance:v1';

export const THEMES = ['light', 'dark', 'system'] as const;
export const ACCENTS = [
  'ivory',
  'violet',
  'graphite',
  'ocean',
  'sage',
  'plum',
  'amber',
  'rose',
  'custom',
] as const;
export const FONTS = ['panhei', 'jifeng', 'yansong', 'zhukai'] as const;
export const PAGE_TINTS = ['default', 'warm', 'cool', 'neutral'] as const;
export const TEXT_TONES = ['default', 'soft', 'strong'] as const;

export type AppearancePreferences = {
  language: Language;
  theme: (typeof THEMES)[number];
  motionPreference?: MotionPreference;
  accentTheme: (typeof ACCENTS)[number];
  customAccentColor?: string;
  customBackgroundColor?: string;
  customForegroundColor?: string;
  headingFont: (typeof FONTS)[number];
  bodyFont: (typeof FONTS)[number];
  pageTint: (typeof PAGE_TINTS)[number];
  textTone: (typeof TEXT_TONES)[number];
};

/** Without a motion preference, the system's own setting holds. */
export const DEFAULT_APPEARANCE: Readonly<AppearancePreferences> = {
  language: 'zh',
  theme: 'light',
  accentTheme: 'ivory',
  headingFont: 'panhei',
  bodyFont: 'panhei',
  pageTint: 'default',
  textTone: 'default',
};

/**
 * A field that stands neither here nor in `COLORS` is lost on reading, even if the type has it. So
 * a new preference needs an entry in one of the two.
 */
const CHOICES: { [Field in keyof AppearancePreferences]?: readonly unknown[] } = {
  language: ['zh', 'en'] satisfies Language[],
  theme: THEMES,
  motionPreference: ['full', 'reduced'] satisfies MotionPreference[],
  accentTheme: ACCENTS,
  headingFont: FONTS,
  bodyFont: FONTS,
  pageTint: PAGE_TINTS,
  textTone: TEXT_TONES,
};
const COLORS = ['customAccentColor', 'customBackgroundColor', 'customForegroundColor'] as const;

/**
 * Each field is judged alone, so one bad value costs only itself and the default takes its place.
 */
export function readAppearancePreferences(
  defaults: AppearancePreferences,
  storage: Pick<Storage, 'getItem'> | undefined,
): AppearancePreferences {
  try {
    // With nothing stored this yields null, and the first field access below throws; the catch
    // then answers with the defaults.
    const stored = JSON.parse(storage?.getItem(APPEARANCE_KEY) ?? 'null');
    const taken: Record<string, unknown> = {};
    for (const [field, allowed] of Object.entries(CHOICES)) {
      if (allowed.includes(stored[field])) taken[field] = stored[field];
    }
    for (const field of COLORS) {
      if (isHexColor(stored[field])) taken[field] = stored[field].toLowerCase();
    }
    return { ...defaults, ...taken };
  } catch {
    return defaults;
  }
}

type Properties = Record<`--${string}`, string>;

/** The page in the user's own background and text colour. */
export function customSurfaceProperties(preferences: AppearancePreferences): Properties | undefined {
  const { customBackgroundColor: background, customForegroundColor } = preferences;
  // A chosen text colour wins; otherwise it is derived from the background, as '#102030' gives
  // '#ffffff'. With neither, no surface property is set at all.
  const foreground = customForegroundColor ?? (background && readableForeground(background));
  if (!foreground) return undefined;
  // Weaker texts are the same foreground made partly transparent: `faded(0.5)` mixes in 50% of it.
  const faded = (share: number) => `color-mix(in srgb, ${foreground} ${share * 100}%, transparent)`;
  return {
    ...(background ? { '--app-bg': background, '--background': background } : {}),
    '--foreground': foreground,
    '--sidebar-foreground': foreground,
    '--muted-foreground': faded(0.58),
    '--text-secondary': faded(0.72),
    '--home-sidebar-section-text': faded(0.5),
    '--sidebar-section-text': faded(0.5),
    '--sidebar-secondary-text': faded(0.65),
    '--sidebar-primary-text': faded(0.7),
  };
}

/**
 * Stands in when 'custom' is selected before a colour has been stored.
 */
const FALLBACK_ACCENT = '#d9d2c4';

/**
 * A stored custom colour has no effect while a named accent is selected.
 */
export function customAccentProperties(preferences: AppearancePreferences): Properties | undefined {
  if (preferences.accentTheme !== 'custom') return undefined;
  const accent = preferences.customAccentColor ?? FALLBACK_ACCENT;
  const foreground = readableForeground(accent);
  return {
    '--accent-opposite': accentOppositeColor(accent),
    '--brand-accent': accent,
    '--brand-accent-foreground': foreground,
    '--accent': accent,
    '--primary': accent,
    '--primary-foreground': foreground,
    '--focus-ring': `color-mix(in srgb, ${accent} 22%, transparent)`,
    '--accent-soft': `color-mix(in srgb, ${accent} 12%, var(--card))`,
  };
}
