/*
 * Draws the controls for a panorama from what the chosen model declares: projection, aspect,
 * resolution and numeric sliders. Two views of the same data are at work: the raw `settings` tell
 * what was saved, while `effective`, worked out from them and the capabilities, supplies the
 * values on show. No state is held here. A control sends a patch for its own key through
 * `onChange` and changes its display only when new settings come in.
 */
import { isFiniteNumber, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import type { ImageActionCapability } from '../../../../config/contracts/models/image-action-capabilities.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { chosenActionSettings } from '../../../media-actions/workflows/media-action-capability.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { ToolSelect } from './tool-select.tsx';

export interface PanoramaGenerationFieldsProps {
  settings: JsonObject;
  /** What the chosen model declares for panoramas. */
  capabilities?: ImageActionCapability;
  disabled: boolean;
  /**
   * Gets a patch with one key, so the receiver has to merge it; taken as the whole settings it
   * would drop the others.
   */
  onChange: (patch: JsonObject) => void;
}

/**
 * The one kind of projection control for which a choice of projection is drawn.
 */
const PROJECTED = 'projected-reference-conditioning';

/** Exactly what is declared. What was saved for another model is named, but not used. */
export function PanoramaGenerationFields(props: PanoramaGenerationFieldsProps) {
  const { settings, capabilities, disabled, onChange } = props;
  const t = useTranslate();
  // Stands after the hook, so that hooks run in the same order with or without capabilities. No
  // control is drawn here, so nothing saved can be changed.
  if (!capabilities) {
    return (
      <p role="status">{t('当前执行方案尚未提供全景投影配置。原设置已保留，请选择已配置的全景方案。')}</p>
    );
  }
  const effective = chosenActionSettings(capabilities, 'image.panorama', settings);
  const { projectionControl, projectionChoices = [], sourceControls = [], notice } = capabilities;
  // When false, the choice is hidden, and a saved projection can be dropped by the button at the
  // end. That button patches the key to undefined, the very value that hides it again.
  const isProjected = projectionControl === PROJECTED;
  const declared = (
    key: 'panoramaAspect' | 'resolution',
    values: readonly string[] | undefined,
    texts: { label: string; name: string; choose: string; actionId: string },
  ) => {
    // An undefined list draws no select at all, while an empty one still draws a select without
    // choices.
    if (!values) return null;
    const { choose, ...named } = texts;
    const saved = textOf(settings[key]);
    // With '8K' saved and only '2K' and '4K' declared, this is true: a disabled entry 'saved:8K'
    // names the old value. The prefix keeps it apart from the declared values, and the select
    // still shows what `effective` holds, or the disabled prompt if that is empty.
    const isForeign = saved !== '' && !values.includes(saved);
    const shown = textOf(effective[key]);
    return (
      <ToolSelect
        {...named}
        value={shown}
        options={[
          ...(shown === '' ? [{ value: '', label: choose, disabled: true }] : []),
          ...(isForeign
            ? [
                {
                  value: `saved:${saved}`,
                  label: t('已保存：{value}（当前方案未声明）', { value: saved }),
                  disabled: true,
                },
              ]
            : []),
          ...values.map((value) => ({ value, label: value })),
        ]}
        disabled={disabled}
        onChange={(value) => onChange({ [key]: value })}
      />
    );
  };
  const projection = textOf(effective.panoramaProjection);
  return (
    <div className="image-tool-group">
      {isProjected && projectionChoices.length > 0 && (
        <ToolSelect
          label="投影模式"
          name="全景投影模式"
          value={projection}
          options={[
            ...(projection === '' ? [{ value: '', label: '请选择投影模式', disabled: true }] : []),
            ...projectionChoices,
          ]}
          disabled={disabled}
          actionId="canvas.panorama.projection"
          onChange={(panoramaProjection) => onChange({ panoramaProjection })}
        />
      )}
      {declared('panoramaAspect', capabilities.ratios, {
        label: '画幅',
        name: '全景画幅',
        choose: '请选择画幅',
        actionId: 'canvas.panorama.ratio',
      })}
      {declared('resolution', capabilities.resolutions, {
        label: '输出清晰度',
        name: '全景输出清晰度',
        choose: '请选择输出清晰度',
        actionId: 'canvas.panorama.resolution',
      })}
      {sourceControls.map((control) => {
        if (control.type !== 'number') return null;
        const { key, label, minimum, maximum, step, default: usual } = control;
        // The default steps in only for null or undefined. Any other value that is no finite
        // number, such as the text '30', gets through here and makes the slider stand at its
        // minimum.
        const value = effective[key] ?? usual;
        return (
          <div key={key} className="image-tool-slider" data-action-ui-id={`canvas.panorama.${key}`}>
            <CanvasParameterSlider
              inline
              label={label}
              min={minimum}
              max={maximum}
              step={step}
              value={isFiniteNumber(value) ? value : minimum}
              formatValue={(shown) => `${shown}°`}
              disabled={disabled}
              onChange={(next) => onChange({ [key]: next })}
            />
          </div>
        );
      })}
      {!isProjected && settings.panoramaProjection !== undefined && (
        <Button size="s" disabled={disabled} onClick={() => onChange({ panoramaProjection: undefined })}>
          {t('清除旧投影设置')}
        </Button>
      )}
      {notice && <p role="status">{t(notice)}</p>}
    </div>
  );
}
