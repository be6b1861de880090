/*
 * Lets a person set the watermark of a film and apply it. The stored settings are laid over a
 * usual text in the person's language, and the editor shows and changes that mixture. What is
 * applied is its normalized form, which also decides whether the form is ready.
 */
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { isNonBlank } from '../../../../config/contracts/json-values.ts';
import {
  normalizeVideoWatermarkSettings,
  USUAL_VIDEO_WATERMARK,
} from '../../../../config/contracts/media/watermark.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { WatermarkSettingsEditor } from '../../media/watermark/watermark-settings-editor.tsx';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

export function WatermarkPanel({
  tool,
  title,
  anchor,
  settings: stored,
  disabled,
  onChange,
  onClose,
  onApply,
}: VideoToolPanelProps) {
  const t = useTranslate();
  // The stored settings come last, so a stored text wins, even an empty one: clearing the field
  // doesn't bring the usual text back.
  const settings = { watermarkText: t(USUAL_VIDEO_WATERMARK), ...stored };
  const watermark: JsonObject = normalizeVideoWatermarkSettings(settings);
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      applyLabel="应用"
      isReady={isNonBlank(watermark.watermarkText)}
      onApply={() => onApply(watermark)}
    >
      <WatermarkSettingsEditor kind="video" settings={settings} disabled={disabled} onChange={onChange} />
    </VideoToolForm>
  );
}
