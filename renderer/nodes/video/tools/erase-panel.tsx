/*
 * Puts together the form for removing subtitles or a region from a film. The mode and the way of
 * repair are read from the caller's settings on each render and decide which fields appear. Repair
 * by a model adds a prompt, a selection with its preview, and a choice of motion. Only the moment
 * of the still is kept here, and `appliedRepair` joins it to the settings on applying.
 */
import { useMemo, useState } from 'react';
import { isNonBlank, textOf } from '../../../../config/contracts/json-values.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useAnnotationSelectionPreview } from '../../../media/use-inspection-preview.ts';
import { TextArea } from '../../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { MediaAnnotationSelectionFields } from '../../image/fields/annotation-selection-fields.tsx';
import { FilmRange } from './film-range.tsx';
import { MarkedStill } from './marked-still.tsx';
import {
  appliedRepair,
  type EraseMode,
  eraseModeOf,
  isModelRepair,
  repairSelection,
  withRepairSelection,
} from './repair-settings.ts';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';
import { stillTime } from './video-tools.ts';

const MODES: readonly { value: EraseMode; label: string }[] = [
  { value: 'subtitle', label: '识别并去除画面里的字幕' },
  { value: 'inpaint', label: '修补选区' },
  { value: 'region', label: '用周围颜色填充选区' },
  { value: 'track', label: '只删除独立字幕轨' },
];
/**
 * `lama` is never stored: choosing it clears `repairEngine`, whereas `model` goes through
 * `onRepairByModel` with the product. Without a product the choice isn't drawn.
 */
const ENGINES = [
  { value: 'lama', label: '本地修补' },
  { value: 'model', label: '按描述修补' },
] as const;
/**
 * `static` is what the field shows while the settings name no tracking mode.
 */
const MOTIONS = [
  { value: 'static', label: '固定在画面' },
  { value: 'sam3', label: '跟随对象' },
];
const WIDTH = 440;

/** Takes subtitles or a part of the picture out of a film. */
export function ErasePanel(props: VideoToolPanelProps) {
  // `onRepairByModel` is separate from `onChange` because that choice passes on the product and
  // not a set of changed settings.
  const { anchor, film, settings, disabled, repairProduct, onChange, onRepairByModel, onClose, onApply } =
    props;
  // Taken from the film once, when the panel is mounted; after that only the marked still changes
  // it, and the range follows.
  const [time, setTime] = useState(stillTime(film));
  const mode = eraseModeOf(settings);
  const isByModel = isModelRepair(settings);
  // Kept as the same object until the settings change, so that a render caused by something else,
  // such as a new time, doesn't hand the preview a new selection.
  const selection = useMemo(() => repairSelection(settings), [settings]);
  const { projectId } = useCanvasCards().editing;
  // A hook can't be called conditionally, so the preview is asked for in each mode and `isEnabled`
  // says whether it is wanted. The time is part of the subject because the selection is previewed
  // on that still.
  const subject = { projectId, assetId: film.assetId, time, settings: selection, isEnabled: isByModel };
  const preview = useAnnotationSelectionPreview(subject);
  // Only these two modes work on a marked place, so only they show the still. The range is left
  // out for `track` alone, which removes a separate subtitle track and not a stretch of picture.
  const hasRegion = mode === 'inpaint' || mode === 'region';
  // Only a model needs words to work from; the other ways can be applied with an empty prompt.
  const isReady = !isByModel || isNonBlank(settings.prompt);
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool="erase-subtitle"
      title={mode === 'inpaint' ? '局部修补' : '去除字幕'}
      width={WIDTH}
      readiness={{ eraseMode: mode, ...(isByModel && { repairEngine: 'model' }) }}
      isReady={isReady}
      onApply={() => onApply(appliedRepair(settings, time))}
    >
      <SettingsSelect
        label="处理模式"
        value={mode}
        options={MODES}
        disabled={disabled}
        actionUiId="canvas.video-tool.erase-subtitle.mode"
        onChange={(eraseMode) => onChange({ ...settings, eraseMode })}
      />
      {mode === 'inpaint' && repairProduct && (
        <SegmentedChoice
          label="修补方式"
          items={ENGINES}
          value={isByModel ? 'model' : 'lama'}
          disabled={disabled}
          onChange={(engine) =>
            engine === 'model'
              ? onRepairByModel(repairProduct)
              : onChange({ ...settings, repairEngine: undefined })
          }
        />
      )}
      {isByModel && (
        <>
          <TextArea
            label="区域编辑要求"
            rows={3}
            value={textOf(settings.prompt)}
            disabled={disabled}
            onValueChange={(prompt) => onChange({ ...settings, prompt })}
          />
          <MediaAnnotationSelectionFields
            kind="video"
            settings={selection}
            preview={preview}
            disabled={disabled}
            onChange={(patch) => onChange(withRepairSelection(settings, { ...selection, ...patch }))}
          />
          <SettingsSelect
            label="选区运动"
            value={textOf(settings.annotationTrackingMode) || 'static'}
            options={MOTIONS}
            disabled={disabled}
            onChange={(annotationTrackingMode) => onChange({ ...settings, annotationTrackingMode })}
          />
        </>
      )}
      {hasRegion && <MarkedStill {...props} time={time} selectionUrl={preview.url} onTime={setTime} />}
      {mode !== 'track' && <FilmRange {...props} time={time} />}
    </VideoToolForm>
  );
}
