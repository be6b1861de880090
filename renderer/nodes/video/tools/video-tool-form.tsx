import type { ReactNode } from 'react';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { ToolPanel } from '../../toolbar/tool-panel.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

interface VideoToolFormProps extends Pick<VideoToolPanelProps, 'anchor' | 'disabled' | 'onClose'> {
  tool: string;
  title: string;
  /** It only asks whether to begin. */
  isQuestion?: boolean;
  width?: number;
  applyLabel?: string;
  /** False while something that the tool needs is missing. */
  isReady?: boolean;
  onApply: () => void;
  children: ReactNode;
}

/** The settings of a tool for films, and the two buttons that end them. */
export function VideoToolForm(props: VideoToolFormProps) {
  const { anchor, tool, title, isQuestion, width, disabled, isReady = true, onClose, onApply } = props;
  const t = useTranslate();
  const action = `canvas.video-tool.${tool}`;
  return (
    <ToolPanel
      anchor={anchor}
      title={title}
      width={width}
      onClose={onClose}
      owner="video"
      actionId={`${action}.${isQuestion ? 'confirm' : 'panel'}`}
      footer={
        <>
          <Button onClick={onClose}>{t('取消')}</Button>
          <Button
            look="primary"
            disabled={disabled || !isReady}
            actionId={`${action}.apply`}
            onClick={onApply}
          >
            {t(props.applyLabel ?? '确认处理')}
          </Button>
        </>
      }
    >
      {props.children}
    </ToolPanel>
  );
}
