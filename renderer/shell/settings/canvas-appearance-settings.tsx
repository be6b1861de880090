/*
 * Draws the canvas group of the settings: pattern, tone, connections and the lock. It holds no
 * state of its own; each control shows a value from `look` and hands changes back to a setter
 * there.
 */
import { SettingsGroup, SettingsRow } from '../../settings-dialog/widgets.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { BACKDROP_TONES, type Backdrop, type BackdropTone } from '../appearance/canvas-appearance.ts';
import type { CanvasLook } from '../appearance/use-canvas-appearance.ts';

/**
 * Keyed by `BackdropTone`, so a tone added to that type doesn't compile until it has a label here.
 */
const TONE_LABELS: Record<BackdropTone, string> = {
  default: '默认',
  'warm-gray': '暖灰',
  'cool-gray': '冷灰',
  paper: '纸色',
  sage: '灰绿',
  'mist-blue': '雾蓝',
  lavender: '淡紫',
  blush: '浅粉',
  sand: '沙色',
};
/**
 * The options keep the order of `BACKDROP_TONES`, not that of the labels.
 */
const TONES = BACKDROP_TONES.map((value) => ({ value, label: TONE_LABELS[value] }));
/**
 * These values are cast to `Backdrop` on change without a check, so each must be one of its
 * members.
 */
const PATTERNS = [
  { value: 'dots', label: '点阵' },
  { value: 'grid', label: '网格' },
  { value: 'none', label: '无' },
];

/** What lies under the work. A locked look stays as it is. */
export function CanvasAppearanceSettings({ look }: { look: CanvasLook }) {
  // The lock disables only the two selects. Its own switch stays usable, or it could not be
  // undone.
  const { canvasAppearanceLocked: locked } = look;
  return (
    <SettingsGroup title="画布">
      <SettingsRow label="背景图案">
        <SettingsSelect
          label="背景图案"
          value={look.canvasBackdrop}
          options={PATTERNS}
          disabled={locked}
          onChange={(value) => look.setCanvasBackdrop(value as Backdrop)}
        />
      </SettingsRow>
      <SettingsRow label="背景色调">
        <SettingsSelect
          label="背景色调"
          value={look.canvasBackdropTone}
          options={TONES}
          disabled={locked}
          onChange={(value) => look.setCanvasBackdropTone(value as BackdropTone)}
        />
      </SettingsRow>
      <SettingsRow label="显示连线">
        <SettingsSwitch
          label="显示连线"
          checked={look.connectionsShown}
          onChange={look.setConnectionsShown}
        />
      </SettingsRow>
      <SettingsRow label="锁定外观">
        <SettingsSwitch label="锁定外观" checked={locked} onChange={look.setCanvasAppearanceLocked} />
      </SettingsRow>
    </SettingsGroup>
  );
}
