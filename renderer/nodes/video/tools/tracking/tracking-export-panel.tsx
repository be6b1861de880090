/*
 * Draws the form that picks a file format for finished tracking data and sends the choice off. The
 * chosen format lives in the settings that the parent passes in: a change goes up through onChange
 * with the other settings kept, and comes back as a new prop. Applying hands over the format
 * alone, without the rest of the settings.
 */
import { textOf } from '../../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { SettingsSelect } from '../../../../ui/controls/select.tsx';
import { VideoToolForm } from '../video-tool-form.tsx';
import type { VideoToolPanelProps } from '../video-tool-panel-props.ts';

const FORMATS = [
  { value: 'ae-corner-pin-zh', label: 'After Effects（中文界面）· 四角关键帧' },
  { value: 'ae-corner-pin-en', label: 'After Effects（English）· 四角关键帧' },
  { value: 'ae-corner-pin', label: 'After Effects · 旧版格式' },
  { value: 'mocha-sfx', label: 'Mocha Pro / Silhouette · 逐帧选区（SFX）' },
  { value: 'json', label: '原始跟踪数据（JSON）' },
];

export function TrackingExportPanel(props: VideoToolPanelProps) {
  const { tool, title, anchor, settings, disabled, onChange, onClose, onApply } = props;
  const t = useTranslate();
  // The fallback also replaces empty text, so the select, the hint below it and onApply share
  // 'ae-corner-pin-zh' even before anything was picked.
  const trackingExportFormat = textOf(settings.trackingExportFormat) || 'ae-corner-pin-zh';
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      applyLabel="导出"
      onApply={() => onApply({ trackingExportFormat })}
    >
      <p>{t('导出已完成的跟踪数据，保留原视频。')}</p>
      <SettingsSelect
        label="跟踪数据格式"
        value={trackingExportFormat}
        options={FORMATS}
        disabled={disabled}
        actionUiId="canvas.video-tool.tracking-export.format"
        onChange={(format) => onChange({ ...settings, trackingExportFormat: format })}
      />
      {trackingExportFormat === 'mocha-sfx' && <p>{t('导入为可编辑选区；不包含 Mocha 原生平面解算。')}</p>}
    </VideoToolForm>
  );
}
