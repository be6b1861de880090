/*
 * A form for scaling a film to one of the listed long edges. The edge is read from the settings,
 * shown in the note and the select, and given to onApply by itself, without the other settings.
 */
import { useTranslate } from '../../../i18n/language.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

const USUAL = 2560;
const SIZES = [
  { value: '1280', label: '720P（长边 1280）' },
  { value: '1920', label: '1080P（长边 1920）' },
  { value: '2560', label: '2K（长边 2560）' },
  { value: '3840', label: '4K（长边 3840）' },
];

export function ResizePanel(props: VideoToolPanelProps) {
  const { tool, title, anchor, settings, disabled, onChange, onClose, onApply } = props;
  const t = useTranslate();
  const stored = String(settings.longEdge);
  // A size that isn't listed falls back to 2560: a stored 1000 is neither shown nor applied. A
  // missing one turns into the text 'undefined' above, matches nothing and ends up the same way.
  const longEdge = SIZES.some(({ value }) => value === stored) ? Number(stored) : USUAL;
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      isQuestion
      onApply={() => onApply({ longEdge })}
    >
      <p>
        {t(
          '使用 FFmpeg Lanczos 将视频按原比例缩放到长边 {side} 像素；保留原帧率、时序与音轨，完成后创建并连接派生节点。',
          { side: longEdge },
        )}
      </p>
      <SettingsSelect
        label="输出分辨率"
        value={String(longEdge)}
        options={SIZES}
        disabled={disabled}
        actionUiId="canvas.video-tool.resize.size"
        onChange={(side) => onChange({ ...settings, longEdge: Number(side) })}
      />
    </VideoToolForm>
  );
}
