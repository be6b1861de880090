/*
 * Renders the controls for choosing which part of a picture or a video frame a repair may touch.
 * The stored mode is looked up in the shared mode list, and the result decides what appears below
 * the choice: brush controls, colour range controls, or just the hint. Nothing is kept in local
 * state: values come from the settings, and each change leaves as a small patch through onChange.
 * The preview is passed on to the colour range part, which turns it into a status line.
 */
import { isFiniteNumber, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import type { MediaInspectionPreview } from '../../../media/use-inspection-preview.ts';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { BrushFields } from './brush-fields.tsx';

export interface MediaAnnotationSelectionFieldsProps {
  settings: JsonObject;
  onChange: (patch: JsonObject) => void;
  /**
   * Read for the colour range, where the check of the selection may still be running or may have
   * failed.
   */
  preview: Pick<MediaInspectionPreview, 'pending' | 'error'>;
  kind?: 'image' | 'video';
  disabled?: boolean;
  /** Whoever does it also finds what has the same colour. */
  takesColors?: boolean;
}

const { selectionModes, colorTolerance } = IMAGE_PROCESSING.annotation;
/**
 * The values are the ones BrushFields stores as eraseMode; the labels say what they mean for a
 * repair.
 */
const REPAIR_MODES = [
  { value: 'erase', label: '修补区域' },
  { value: 'keep', label: '保留区域' },
] as const;
const RANGES = [
  { value: 'all', label: '全部同色' },
  { value: 'contiguous', label: '相邻区域' },
] as const;

/** How the part of a picture is chosen that a repair may change. */
export function MediaAnnotationSelectionFields(props: MediaAnnotationSelectionFieldsProps) {
  // A caller that says nothing gets an enabled picture tool with the colour range on offer;
  // takesColors has to be false to take that mode out of the list.
  const { settings, onChange, preview, kind = 'image', disabled = false, takesColors = true } = props;
  const t = useTranslate();
  // A missing or unknown stored mode becomes undefined. The choice then shows the rectangle
  // without writing it to the settings, and neither group of extra fields appears.
  const mode = selectionModes.find(({ value }) => value === settings.annotationSelectionMode)?.value;
  return (
    <div className="image-tool-group">
      <SegmentedChoice
        label="选区方式"
        value={mode ?? 'rectangle'}
        items={selectionModes.filter(({ value }) => takesColors || value !== 'color-range')}
        disabled={disabled}
        actionId="canvas.image-tool.selection-mode"
        onChange={(annotationSelectionMode) => onChange({ annotationSelectionMode })}
      />
      {mode === 'brush' && (
        <BrushFields
          label="修补画笔"
          modes={REPAIR_MODES}
          settings={settings}
          disabled={disabled}
          onChange={onChange}
          onClear={() => onChange({ maskStrokes: [] })}
        />
      )}
      {mode === 'color-range' && (
        <ColorRangeFields settings={settings} onChange={onChange} preview={preview} disabled={disabled} />
      )}
      <p role="status">{t(selectionHint(kind, mode))}</p>
    </div>
  );
}

function ColorRangeFields({ settings, onChange, preview, disabled }: MediaAnnotationSelectionFieldsProps) {
  const t = useTranslate();
  const { annotationColorTolerance: tolerance, annotationColorSeed, annotationColorContiguous } = settings;
  // A seed counts as picked once its object has at least one key, so an empty object still asks
  // for a click on the preview.
  const hasSeed = Object.keys(objectOf(annotationColorSeed)).length > 0;
  // A running check hides an older error, and an error hides the normal text. None of the three is
  // shown before a seed exists.
  const state = preview.pending ? '正在核验选区…' : preview.error || '高亮部分为实际修补区域。';
  return (
    <>
      <CanvasParameterSlider
        inline
        editableValue
        label="同色域容差"
        min={colorTolerance.minimum}
        max={colorTolerance.maximum}
        step={colorTolerance.step}
        value={isFiniteNumber(tolerance) ? tolerance : colorTolerance.default}
        disabled={disabled}
        onChange={(annotationColorTolerance) => onChange({ annotationColorTolerance })}
      />
      <SegmentedChoice
        label="同色域范围"
        value={annotationColorContiguous === true ? 'contiguous' : 'all'}
        items={RANGES}
        disabled={disabled}
        onChange={(range) => onChange({ annotationColorContiguous: range === 'contiguous' })}
      />
      <p role="status">{t(hasSeed ? state : '点击预览选取颜色。')}</p>
    </>
  );
}

/** What stays as it is. */
function selectionHint(kind: 'image' | 'video', mode: string | undefined): string {
  // Video is decided first, so its hint is the same for each mode. For pictures an undefined mode
  // reads like the rectangle, matching what the choice above displays.
  if (kind === 'video') return '暂停视频后选择修补范围。填写希望修改的内容；选区外画面和原素材保留。';
  return mode === undefined || mode === 'rectangle'
    ? '在图片上选择修补范围。填写希望修改的内容；框外像素和原图尺寸保持不变。'
    : '在图片上选择修补范围。填写希望修改的内容；选区外像素和原图尺寸保持不变。';
}
