/*
 * Holds the fields for edits that a model carries out: the prompt, the view angle, the output
 * size, the resolution and the pole of a panorama. Each component reads its values from the
 * settings and answers with a patch, without state of its own. What may be chosen for size and
 * resolution depends on the constraints or capabilities that the caller passes in.
 */
import { isFiniteNumber, textOf } from '../../../../config/contracts/json-values.ts';
import type { ImageActionCapability } from '../../../../config/contracts/models/image-action-capabilities.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { redrawPixelSelection } from '../../../media-actions/edits/redraw-pixels.ts';
import { storyboardConfiguration } from '../../../media-actions/storyboard/storyboard-grid.ts';
import { chosenActionSettings } from '../../../media-actions/workflows/media-action-capability.ts';
import type { SizeConstraints } from '../../../media-actions/workflows/workflow-sizes.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { SpatialAnglePad } from '../handles/spatial-angle-pad.tsx';
import type { ToolFieldsProps } from './declared-fields.tsx';
import { withinPad } from './storyboard-shot-fields.tsx';
import { ToolSelect } from './tool-select.tsx';

/** What a model is asked for, in the user's words. */
export function PromptField({
  settings,
  disabled,
  onChange,
  label = '编辑要求',
}: ToolFieldsProps & { label?: string }) {
  // The text goes into the patch as typed, without trimming, so spaces at the end survive while
  // the user writes.
  return (
    <TextArea
      label={label}
      rows={4}
      value={textOf(settings.prompt)}
      disabled={disabled}
      actionId="canvas.image-tool.prompt"
      onValueChange={(prompt) => onChange({ prompt })}
    />
  );
}

/** The same subject seen from another side. */
export function ViewFields({ settings, disabled, onChange }: ToolFieldsProps) {
  const { angle, verticalAngle, shotSize } = settings;
  // The pad needs numbers; a missing or broken angle is shown as 0, the middle value, and is not
  // written back.
  const degrees = (value: unknown) => (isFiniteNumber(value) ? value : 0);
  // Both angles change together, and withinPad makes the patch from them. The shot size is a
  // separate patch and shows 'medium' until one is stored.
  return (
    <div className="image-tool-group">
      <SpatialAnglePad
        label="视角"
        horizontal={degrees(angle)}
        vertical={degrees(verticalAngle)}
        disabled={disabled}
        actionId="canvas.multi-angle.pad"
        onChange={(horizontal, vertical) => onChange(withinPad(horizontal, vertical))}
      />
      <SegmentedChoice
        label="景别"
        value={textOf(shotSize) || 'medium'}
        items={storyboardConfiguration.shotSizes}
        disabled={disabled}
        onChange={(next) => onChange({ shotSize: next })}
      />
    </div>
  );
}

/** For an own workflow, which makes the size that it is told. */
export function RedrawSizeFields({
  settings,
  disabled,
  onChange,
  constraints,
}: ToolFieldsProps & { constraints?: SizeConstraints }) {
  const t = useTranslate();
  // Checks both sides together against the constraints, on each render, so the message follows the
  // typing.
  const chosen = redrawPixelSelection(settings, constraints);
  // A suggestion is read just when there is an issue. It may still be missing then, and the button
  // is left out.
  const suggested = chosen.issue === undefined ? undefined : chosen.suggested;
  // An empty or blank field sends undefined, which brings back the placeholder for the original
  // size; ' 1024 ' is sent as the number 1024. Typing is not blocked by an issue, since a number
  // is often out of range until its last digit. The suggestion button replaces both sides in one
  // patch, so no half-changed pair is checked in between.
  const side = (label: string, key: 'redrawOutputWidth' | 'redrawOutputHeight') => (
    <TextField
      label={label}
      inputMode="numeric"
      value={String(settings[key] ?? '')}
      placeholder="与原图一致"
      disabled={disabled}
      onValueChange={(text) => onChange({ [key]: text.trim() === '' ? undefined : Number(text) })}
    />
  );
  return (
    <div className="image-tool-group">
      <div className="image-tool-pair">
        {side('输出宽度', 'redrawOutputWidth')}
        {side('输出高度', 'redrawOutputHeight')}
      </div>
      {chosen.issue && <p role="alert">{t(chosen.issue)}</p>}
      {suggested && (
        <Button
          size="s"
          disabled={disabled}
          onClick={() =>
            onChange({ redrawOutputWidth: suggested.width, redrawOutputHeight: suggested.height })
          }
        >
          {t('改为 {width} × {height}', { width: suggested.width, height: suggested.height })}
        </Button>
      )}
    </div>
  );
}

/** Offered only as far as the chosen model declares it. */
export function ResolutionField({
  settings,
  disabled,
  onChange,
  capabilities,
}: ToolFieldsProps & { capabilities?: ImageActionCapability }) {
  const { resolutions } = capabilities ?? {};
  // A model that declares no resolutions gets no field at all, and neither does a call without
  // capabilities.
  if (!resolutions) return null;
  // The value shown is the one chosenActionSettings settles on for these capabilities, not the raw
  // setting, which may come from another model.
  return (
    <ToolSelect
      label="输出清晰度"
      value={textOf(chosenActionSettings(capabilities, 'image.enhance', settings).resolution)}
      options={resolutions.map((value) => ({ value, label: value }))}
      disabled={disabled}
      onChange={(resolution) => onChange({ resolution })}
    />
  );
}

/**
 * The values are stored as they stand in panoramaRepairPole.
 */
const POLES = [
  { value: 'both', label: '顶部和底部' },
  { value: 'zenith', label: '顶部' },
  { value: 'nadir', label: '底部' },
];

export function PanoramaRepairFields({ settings, disabled, onChange }: ToolFieldsProps) {
  // With nothing stored, both poles show as chosen; the settings change when the user picks one.
  return (
    <SegmentedChoice
      label="修补位置"
      value={textOf(settings.panoramaRepairPole) || 'both'}
      items={POLES}
      disabled={disabled}
      onChange={(panoramaRepairPole) => onChange({ panoramaRepairPole })}
    />
  );
}
