/*
 * Holds the themes and accents offered for choice, with their labels; `satisfies` makes the
 * compiler reject a value that the preferences don't know.
 */
import type { AppearancePreferences } from './appearance.ts';

export const THEME_OPTIONS = [
  { value: 'light', label: '浅色' },
  { value: 'dark', label: '深色' },
  { value: 'system', label: '跟随系统' },
] as const satisfies readonly { value: AppearancePreferences['theme']; label: string }[];

/**
 * Only accents with a fixed colour stand here; 'custom' takes its colour from the preferences.
 */
export const ACCENT_THEMES = [
  { id: 'ivory', label: '米白', color: '#d9d2c4' },
  { id: 'violet', label: '紫罗兰', color: '#6d6cff' },
  { id: 'graphite', label: '石墨', color: '#25272d' },
  { id: 'ocean', label: '海蓝', color: '#25658a' },
  { id: 'sage', label: '鼠尾草', color: '#527665' },
  { id: 'plum', label: '梅紫', color: '#76558f' },
  { id: 'amber', label: '琥珀', color: '#a35f18' },
  { id: 'rose', label: '胭脂', color: '#a44f66' },
] as const satisfies readonly { id: AppearancePreferences['accentTheme']; label: string; color: string }[];
