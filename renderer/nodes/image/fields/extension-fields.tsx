/*
 * Renders the choices for extending a picture: the shape, the scale and the output resolution.
 * Shape and scale also rewrite the four stored borders, so that a width drawn earlier does not add
 * to the new choice. All values come from the settings and go back as patches.
 */
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import type { ToolFieldsProps } from './declared-fields.tsx';
import { ToolSelect } from './tool-select.tsx';

const ASPECTS = ['1:1', '4:3', '3:4', '3:2', '2:3', '16:9', '9:16', '21:9'];
const SCALES = [
  { value: '1', label: '按边界' },
  { value: '1.5', label: '1.5×' },
  { value: '2', label: '2×' },
];
const BORDERS = ['outpaintLeft', 'outpaintRight', 'outpaintTop', 'outpaintBottom'];
/**
 * Without a width the four keys are still in the result, with undefined as their value, so
 * spreading it into a patch overwrites the stored borders. Picking 16:9 sends four zeros, picking
 * the free shape sends four times undefined.
 */
const borders = (width?: number): JsonObject => Object.fromEntries(BORDERS.map((side) => [side, width]));

/** How far a picture is extended beyond its borders. */
export function ExtensionFields({ settings, disabled, onChange }: ToolFieldsProps) {
  const t = useTranslate();
  // Kept as text to match the values in SCALES; a missing scale is '1'. Picking the scale that is
  // already chosen sends nothing, which keeps drawn borders. Picking 2 zeroes the borders, while
  // going back to 1 leaves them as they are.
  const chosenScale = String(settings.outpaintScale ?? 1);
  return (
    <div className="image-tool-group">
      <ToolSelect
        label="画幅"
        value={textOf(settings.outpaintAspect) || 'free'}
        options={[{ value: 'free', label: '自由比例' }, ...ASPECTS.map((value) => ({ value, label: value }))]}
        disabled={disabled}
        // In another shape it reaches its sides, until somebody draws them further out.
        onChange={(outpaintAspect) =>
          onChange({ ...borders(outpaintAspect === 'free' ? undefined : 0), outpaintAspect })
        }
      />
      <SegmentedChoice
        label="扩展比例"
        value={chosenScale}
        items={SCALES}
        disabled={disabled}
        onChange={(scale) =>
          scale !== chosenScale &&
          onChange({ ...(scale !== '1' && borders(0)), outpaintScale: Number(scale) })
        }
      />
      <ToolSelect
        label="输出清晰度"
        value={textOf(settings.outpaintResolution) || 'source'}
        options={Object.keys(IMAGE_PROCESSING.outpaintLongEdges).map((value) => ({
          value,
          label: value === 'source' ? '与原图一致' : value,
        }))}
        disabled={disabled}
        onChange={(outpaintResolution) => onChange({ outpaintResolution })}
      />
      <p role="status">{t('拖动边框，决定向外扩展多少；原图像素保持不变。')}</p>
    </div>
  );
}
