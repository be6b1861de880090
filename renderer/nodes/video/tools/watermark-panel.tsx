import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { isNonBlank } from '../../../../config/contracts/json-values.ts';
import { normalizeVideoWatermarkSettings } from '../../../../config/contracts/media/watermark.ts';
import { WatermarkSettingsEditor } from '../../media/watermark/watermark-settings-editor.tsx';
import { ToolPanel } from '../../toolbar/tool-panel.tsx';
import { ToolPanelActions } from '../../toolbar/tool-panel-actions.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

export function WatermarkPanel({
  anchor,
  settings,
  disabled,
  onChange,
  onClose,
  onApply,
}: VideoToolPanelProps) {
  const watermark: JsonObject = normalizeVideoWatermarkSettings(settings);
  return (
    <ToolPanel
      anchor={anchor}
      title="添加水印"
      owner="video"
      actionId="canvas.video-tool.watermark.panel"
      onClose={onClose}
      footer={
        <ToolPanelActions
          actionId="canvas.video-tool.watermark.apply"
          label="应用"
          disabled={disabled || !isNonBlank(watermark.watermarkText)}
          onCancel={onClose}
          onApply={() => onApply(watermark)}
        />
      }
    >
      <WatermarkSettingsEditor kind="video" settings={settings} disabled={disabled} onChange={onChange} />
    </ToolPanel>
  );
}
