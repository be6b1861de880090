/*
 * Renders the controls for painting a mask: whether strokes erase or keep, how wide the brush is,
 * and a button to clear. It holds no state, and sends a patch with one key, eraseMode or
 * brushSize, for each change.
 */
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { USUAL_BRUSH } from '../handles/surface-gestures.ts';

export interface BrushFieldsProps {
  label: string;
  /**
   * The caller brings the labels, because the same two values can mean different things from tool
   * to tool.
   */
  modes: readonly { value: 'erase' | 'keep'; label: string }[];
  settings: JsonObject;
  disabled?: boolean;
  onChange: (patch: JsonObject) => void;
  /**
   * Clearing is left to the caller, since nothing here knows under which key the strokes are
   * stored.
   */
  onClear: () => void;
}

/** For the strokes that come next. */
export function BrushFields({ label, modes, settings, disabled, onChange, onClear }: BrushFieldsProps) {
  // Anything but 'keep' shows as 'erase', and a size that is no finite number shows as
  // USUAL_BRUSH.
  const t = useTranslate();
  return (
    <>
      <SegmentedChoice
        label={label}
        value={settings.eraseMode === 'keep' ? 'keep' : 'erase'}
        items={modes}
        disabled={disabled}
        onChange={(eraseMode) => onChange({ eraseMode })}
      />
      <CanvasParameterSlider
        inline
        label="画笔大小"
        min={8}
        max={96}
        step={2}
        value={isFiniteNumber(settings.brushSize) ? settings.brushSize : USUAL_BRUSH}
        formatValue={(size) => `${Math.round(size)}px`}
        disabled={disabled}
        onChange={(brushSize) => onChange({ brushSize })}
      />
      <Button size="s" disabled={disabled} onClick={onClear}>
        {t('清空涂抹')}
      </Button>
    </>
  );
}
