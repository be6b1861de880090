/*
 * Draws the fields for turning a picture, flipping it and choosing its output format. Each
 * component shows one key of the settings and sends a patch with just that key. Missing or unfit
 * angles and axes are replaced for display only, so a default isn't saved until the user picks
 * something.
 */
import { RotateCcw, RotateCw } from 'lucide-react';
import { isFiniteNumber, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { ToolSelect } from './tool-select.tsx';

export interface ToolFieldsProps {
  settings: JsonObject;
  disabled: boolean;
  onChange: (patch: JsonObject) => void;
}

const USUAL_ANGLE = 90;

/**
 * A missing angle, a text or an infinite number gives 90; a saved 0 is kept, as the test is for
 * the type and not for truth.
 */
export const rotationOf = ({ rotateAngle }: JsonObject): number =>
  isFiniteNumber(rotateAngle) ? rotateAngle : USUAL_ANGLE;

export function RotateFields({ settings, disabled, onChange }: ToolFieldsProps) {
  const t = useTranslate();
  const angle = rotationOf(settings);
  // Brings the result into -180 up to 179: -135 - 90 gives -45 after adding 180, then 315, then
  // 135. Half a turn comes out as -180 here, while the slider can also give 180.
  const turn = (by: number) => onChange({ rotateAngle: ((((angle + by + 180) % 360) + 360) % 360) - 180 });
  return (
    <div className="image-tool-group">
      <CanvasParameterSlider
        inline
        editableValue
        label="角度"
        min={-180}
        max={180}
        value={angle}
        formatValue={(value) => `${value}°`}
        disabled={disabled}
        onChange={(rotateAngle) => onChange({ rotateAngle })}
      />
      <div className="image-tool-buttons">
        <Button size="s" icon={RotateCcw} disabled={disabled} onClick={() => turn(-90)}>
          {t('向左转')}
        </Button>
        <Button size="s" icon={RotateCw} disabled={disabled} onClick={() => turn(90)}>
          {t('向右转')}
        </Button>
      </div>
    </div>
  );
}

const AXES = [
  { value: 'horizontal', label: '左右' },
  { value: 'vertical', label: '上下' },
] as const;

/**
 * Anything but 'vertical', a missing value included, counts as horizontal.
 */
export const flipAxisOf = ({ flipAxis }: JsonObject) => (flipAxis === 'vertical' ? 'vertical' : 'horizontal');

export function FlipFields({ settings, disabled, onChange }: ToolFieldsProps) {
  return (
    <SegmentedChoice
      label="方向"
      value={flipAxisOf(settings)}
      items={AXES}
      disabled={disabled}
      onChange={(flipAxis) => onChange({ flipAxis })}
    />
  );
}

const FORMATS = ['png', 'jpg', 'webp', 'avif', 'bmp', 'gif'];

/**
 * Shows png while no format is saved, without writing it to the settings.
 */
export function FormatFields({ settings, disabled, onChange }: ToolFieldsProps) {
  return (
    <ToolSelect
      label="格式"
      value={textOf(settings.imageOutputFormat) || 'png'}
      options={FORMATS.map((value) => ({ value, label: value.toUpperCase() }))}
      disabled={disabled}
      onChange={(imageOutputFormat) => onChange({ imageOutputFormat })}
    />
  );
}
