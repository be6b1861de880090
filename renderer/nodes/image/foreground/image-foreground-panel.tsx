/*
 * Renders the settings for cutting out a subject and for splitting a picture into layers. The
 * caller owns the settings: a control builds a complete new object and hands it to `onChange`.
 * Simple fields are merged in by `patch`, while changes of subject, mode and strokes go through
 * the shared foreground transition together with the current picture. The backends are filtered by
 * the output that the chosen mode needs, and that list decides which backend menu is shown and
 * whether a choice is still open.
 */
import { isFiniteNumber, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import {
  type ForegroundEditorSettings,
  type ForegroundTransition,
  transitionImageForegroundEditing,
} from '../../../../config/contracts/media/image-processing/foreground-editing.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { SettingsCheckbox } from '../../../ui/controls/switch.tsx';
import { BrushFields } from '../fields/brush-fields.tsx';
import { PromptField } from '../fields/model-edit-fields.tsx';
import { ToolSelect } from '../fields/tool-select.tsx';
import { type ImageBackend, requiredBackend } from '../panel/offered-tools.ts';
import {
  BY_MARKS,
  chooseForegroundMaskSource,
  type ForegroundSource,
  foregroundEvidenceAsset,
  foregroundMasks,
} from './foreground-source.ts';

export interface ImageForegroundPanelProps {
  tool: 'remove-bg' | 'layers';
  settings: ForegroundEditorSettings;
  source: ForegroundSource;
  /** That can do this tool now. */
  backends: readonly ImageBackend[];
  /** That could do it, if they had all that they need. */
  lacking: readonly ImageBackend[];
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
}

/**
 * `output` is what a backend must produce to serve the mode. It enables or disables the item and
 * finds the backend after a switch, and is taken off before the items reach the control.
 */
const LAYER_MODES = [
  { value: 'foreground-background', label: '主体与背景', output: 'source-mask' },
  { value: 'elements', label: '逐个元素', output: 'source-layers' },
];
const EDGES = [
  { value: 'clean', label: '干净边缘' },
  { value: 'hair', label: '保留发丝' },
  { value: 'keep-shadow', label: '保留阴影' },
];
const WAYS = [
  { value: 'brush', label: '画笔修改' },
  { value: 'refine', label: '重新识别' },
];
/**
 * `BrushFields` knows this mode as `eraseMode`; the panel stores it as `foregroundCorrectionMode`
 * and translates in both directions.
 */
const MARKS = [
  { value: 'keep', label: '保留主体' },
  { value: 'erase', label: '剔除背景' },
] as const;
const WIDEST_EDGE = 64;
/**
 * Set when the box is ticked, and also shown by the slider when the stored width isn't a finite
 * number.
 */
const USUAL_EDGE = 8;

/** How the subject of a picture is found, and what is wrong with it. */
export function ImageForegroundPanel(props: ImageForegroundPanelProps) {
  const { tool, settings, source, disabled, onChange } = props;
  const t = useTranslate();
  // A key that is given as undefined overwrites too. The backend menu relies on this to drop
  // `foregroundModelId` along with the old choice.
  const patch = (changed: JsonObject) => onChange({ ...settings, ...changed });
  // Any layer mode other than `elements`, a missing one included, counts as subject and
  // background.
  const splitsElements = tool === 'layers' && settings.layerMode === 'elements';
  const doing = (output: string) => props.backends.filter((backend) => backend.output === output);
  const backends = doing(splitsElements ? 'source-layers' : 'source-mask');
  // The search covers only backends with the fitting output. An id kept from the other layer mode
  // isn't found, so the menu shows the empty entry that asks for a choice.
  const chosen = backends.find(({ id }) => id === settings.imageOperationBackendId);
  // When one backend is required, `auto` isn't offered, and settings without an id count as
  // undecided until the user picks one.
  const canChooseItself = requiredBackend(backends) === undefined;
  // What was chosen for another tool, or is gone, isn't replaced unasked.
  const isUndecided =
    !chosen && !(canChooseItself && (textOf(settings.imageOperationBackendId) || 'auto') === 'auto');
  // The masks come newest first and are labelled with length minus index: three of them read 3, 2,
  // 1. A newer mask becomes 4 and the older ones keep their numbers.
  const masks = foregroundMasks(source);
  const binding = settings.foregroundCorrections;
  // Whoever chooses what is still to be installed is told so.
  const all = [...backends, ...props.lacking];
  const canRefine = all.some(({ refinesExistingMask }) => refinesExistingMask);
  // The brush serves two kinds of marks: strokes that correct a bound mask, and hints from which
  // the subject is found anew.
  const isMarking = binding !== undefined || settings.foregroundSelection !== undefined;
  // `foregroundRefine` can be true with a bound mask as well. The subject menu must then show that
  // mask, so only refining without a binding counts as marked by hand.
  const isMarked = !binding && settings.foregroundRefine === true;
  // While marking is the current value its entry stays in the menu, even if no backend supports
  // it; otherwise the menu would hold a value without an option.
  const canMark = isMarked || all.some(({ sparseObjectSelection }) => sparseObjectSelection);
  // For changes that touch more than one foreground field. The picture goes along because the
  // transition takes it as context.
  const change = (transition: ForegroundTransition) =>
    onChange(transitionImageForegroundEditing(settings, transition, { source: source.picture }));
  return (
    <>
      {tool === 'layers' && (
        <SegmentedChoice
          label="拆分方式"
          value={splitsElements ? 'elements' : 'foreground-background'}
          items={LAYER_MODES.map(({ output, ...mode }) => ({
            ...mode,
            disabled: ![...props.backends, ...props.lacking].some((backend) => backend.output === output),
          }))}
          disabled={disabled}
          onChange={(layerMode) => {
            // Pressed again, it would take back the program that was chosen for it.
            if (layerMode === settings.layerMode) return;
            // `backends` still belongs to the mode that is being left, so the list has to be
            // filtered again by the output of the new one.
            const { output } = LAYER_MODES.find(({ value }) => value === layerMode)!;
            // If no backend is required for the new mode, the id becomes undefined, which reads as
            // `auto` on the next render.
            patch({ layerMode, imageOperationBackendId: requiredBackend(doing(output)) });
          }}
        />
      )}
      {splitsElements ? (
        <ElementFields settings={settings} disabled={disabled} onChange={patch} />
      ) : (
        <div className="image-tool-group">
          <ToolSelect
            label="主体"
            value={isMarked ? BY_MARKS : (binding?.baseMaskAssetId ?? '')}
            options={[
              { value: '', label: '自动识别' },
              ...(canMark ? [{ value: BY_MARKS, label: '由我标出' }] : []),
              ...masks.map((mask, index) => ({
                value: mask.assetId,
                label: t('已有主体选区 {number}', { number: masks.length - index }),
              })),
            ]}
            disabled={disabled}
            actionId="canvas.image-tool.foreground.mask"
            onChange={(subject) => onChange(chooseForegroundMaskSource(settings, source, subject))}
          />
          {binding && canRefine && (
            <SegmentedChoice
              label="调整方式"
              value={settings.foregroundRefine === true ? 'refine' : 'brush'}
              items={WAYS}
              disabled={disabled || !source.picture}
              onChange={(way) => change({ kind: 'mode', refine: way === 'refine' })}
            />
          )}
          {isMarking && (
            <>
              <BrushFields
                label="主体画笔"
                modes={MARKS}
                settings={{ ...settings, eraseMode: settings.foregroundCorrectionMode }}
                disabled={disabled}
                onChange={({ eraseMode, ...brush }) =>
                  patch({ ...brush, ...(eraseMode !== undefined && { foregroundCorrectionMode: eraseMode }) })
                }
                onClear={() => change({ kind: 'brush', strokes: [] })}
              />
              <p role="status">
                {t(
                  settings.foregroundRefine === true
                    ? '在图片上标出属于主体和背景的位置，边界由模型重新识别。'
                    : '只有涂到的像素会改变；其余保持已有选区。',
                )}
              </p>
            </>
          )}
          <EdgeRefinement settings={settings} source={source} disabled={disabled} onChange={onChange} />
          {tool === 'remove-bg' && (
            <SegmentedChoice
              label="边缘"
              value={textOf(settings.removeBgEdge) || 'clean'}
              items={EDGES}
              disabled={disabled}
              onChange={(removeBgEdge) => patch({ removeBgEdge })}
            />
          )}
        </div>
      )}
      {(backends.length > 1 || isUndecided || !canChooseItself) && (
        <ToolSelect
          label="处理方式"
          value={isUndecided ? '' : (chosen?.id ?? 'auto')}
          options={[
            ...(isUndecided ? [{ value: '', label: '请选择', disabled: true }] : []),
            ...(canChooseItself ? [{ value: 'auto', label: '自动选择' }] : []),
            ...backends.map(({ id, label }) => ({ value: id, label })),
          ]}
          disabled={disabled}
          onChange={(imageOperationBackendId) =>
            patch({ imageOperationBackendId, foregroundModelId: undefined })
          }
        />
      )}
      {chosen?.notice && <p role="status">{t(chosen.notice)}</p>}
    </>
  );
}

/**
 * Here `onChange` takes only the changed fields, not complete settings as in the panel's props;
 * the panel passes its `patch`.
 */
type Fields = { settings: JsonObject; disabled: boolean; onChange: (patch: JsonObject) => void };

/**
 * Keeping the remaining background is offered only once elements are named. A prompt of nothing
 * but spaces counts as empty; hiding the checkbox doesn't itself change the stored setting.
 */
function ElementFields({ settings, disabled, onChange }: Fields) {
  const t = useTranslate();
  return (
    <div className="image-tool-group">
      <PromptField settings={settings} disabled={disabled} onChange={onChange} label="指定元素" />
      <p role="status">{t('留空时拆出画面中的主要元素。')}</p>
      {textOf(settings.prompt).trim() !== '' && (
        <SettingsCheckbox
          label="保留剩余背景"
          checked={settings.includeElementBackground === true}
          disabled={disabled}
          onChange={(includeElementBackground) => onChange({ includeElementBackground })}
        />
      )}
    </div>
  );
}

/** Only the edge of a saved selection is worked on again. */
function EdgeRefinement(
  props: Pick<ImageForegroundPanelProps, 'settings' | 'source' | 'disabled' | 'onChange'>,
) {
  const { settings, source, disabled, onChange } = props;
  // Both files must come from the run that made the shown picture. If either is gone, the edge
  // can't be worked on alone and the controls disappear.
  const instance = foregroundEvidenceAsset(source, 'instance-mask');
  const executionInput = foregroundEvidenceAsset(source, 'mask-execution-input');
  // The selection also needs a saved state, since hints that haven't been run yet have no edge to
  // refine. A bound mask excludes this way of working altogether.
  const hasState = settings.foregroundRefine === true && settings.foregroundSelection?.state !== undefined;
  if (!instance || !executionInput || !hasState || settings.foregroundCorrections) return null;
  const refinement = settings.foregroundEdgeRefinement as { edgePixels?: unknown } | undefined;
  // Shared by the checkbox and the slider. Undefined removes the whole entry, because its presence
  // is what means "on" and also stops `takesForegroundMarks` from accepting marks. Ticking stores
  // a width of 8; moving the slider to 20 writes a new entry with that width and the evidence
  // files as they are found now.
  const set = (edgePixels: number | undefined) => {
    const { foregroundEdgeRefinement: _, ...others } = settings;
    const next = { version: 1, instance, executionInput, edgePixels };
    onChange(edgePixels === undefined ? others : { ...others, foregroundEdgeRefinement: next });
  };
  return (
    <>
      <SettingsCheckbox
        label="只细化当前边缘"
        checked={refinement !== undefined}
        disabled={disabled}
        onChange={(isOn) => set(isOn ? USUAL_EDGE : undefined)}
      />
      {refinement && (
        <CanvasParameterSlider
          inline
          label="边缘宽度"
          min={1}
          max={WIDEST_EDGE}
          value={isFiniteNumber(refinement.edgePixels) ? refinement.edgePixels : USUAL_EDGE}
          formatValue={(pixels) => `${pixels}px`}
          disabled={disabled}
          onChange={set}
        />
      )}
    </>
  );
}
