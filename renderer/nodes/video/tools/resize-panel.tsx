import { useTranslate } from '../../../i18n/language.tsx';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

const LONG_EDGE = 2560;

export function ResizePanel({ tool, title, anchor, disabled, onClose, onApply }: VideoToolPanelProps) {
  const t = useTranslate();
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      isQuestion
      onApply={() => onApply({ longEdge: LONG_EDGE })}
    >
      <p>
        {t(
          '使用 FFmpeg Lanczos 将视频按原比例缩放到长边 2560 像素；保留原帧率、时序与音轨，完成后创建并连接派生节点。',
        )}
      </p>
    </VideoToolForm>
  );
}
