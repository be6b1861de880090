import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { isNonBlank } from '../../../../config/contracts/json-values.ts';
import { normalizeVideoWatermarkSettings } from '../../../../config/contracts/media/watermark.ts';
import { WatermarkSettingsEditor } from '../../media/watermark/watermark-settings-editor.tsx';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

export function WatermarkPanel({
  tool,
  title,
  anchor,
  settings,
  disabled,
  onChange,
  onClose,
  onApply,
}: VideoToolPanelProps) {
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
