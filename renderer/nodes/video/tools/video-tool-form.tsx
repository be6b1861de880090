import type { ReactNode } from 'react';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { ToolPanel } from '../../toolbar/tool-panel.tsx';
import { ToolProblem, useToolReadiness } from '../../toolbar/tool-readiness.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';
import { videoActionOfTool } from './video-tools.ts';

interface VideoToolFormProps extends Pick<VideoToolPanelProps, 'anchor' | 'disabled' | 'onClose'> {
  tool: string;
  title: string;
  /** It only asks whether to begin. */
  isQuestion?: boolean;
  width?: number;
  applyLabel?: string;
  /** By which the machine tells whether the tool could begin. */
  readiness?: JsonObject;
  /** Why it can't begin, where the card knows that. */
  problem?: string | undefined;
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
  const readiness = useToolReadiness(videoActionOfTool(tool), props.readiness);
  const problem = props.problem ?? readiness.problem;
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
          <ToolProblem problem={problem} />
          <Button onClick={onClose}>{t('取消')}</Button>
          <Button
            look="primary"
            disabled={disabled || !isReady || problem !== null}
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
