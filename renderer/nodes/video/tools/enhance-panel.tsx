/*
 * Confirms an enhancing or upscaling job before it starts. The stored settings pass through
 * `enhanceChoices` on each render, and the fields show its corrected values. Edits go back to the
 * caller as raw settings, whereas applying hands over the completed ones. With the node's own
 * model as engine, a missing model is reported as a problem.
 */
import { useTranslate } from '../../../i18n/language.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { type EnhancingTool, enhanceChoices, enhanceEstimate, FRAME_RATES } from './enhance-choices.ts';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

/** Asks before work that takes minutes, and says how many. */
export function EnhancePanel(props: VideoToolPanelProps) {
  const { title, anchor, settings, disabled, film, canUpscaleByModel, onChange, onClose, onApply } = props;
  const t = useTranslate();
  // Any tool other than `enhance` is treated as upscaling.
  const tool: EnhancingTool = props.tool === 'enhance' ? 'enhance' : 'nimbra-upscale';
  const choices = enhanceChoices(tool, settings, canUpscaleByModel);
  // An unknown length counts as 0, which the estimate raises to its least duration, giving 2
  // minutes.
  const estimate = enhanceEstimate(film.duration ?? 0);
  // Upscaling gets a general sentence in place of the number. The text is translated here because
  // it is set into another translated sentence below.
  const time =
    tool === 'nimbra-upscale'
      ? t('较长时间，具体耗时取决于帧数、画幅和设备，处理时会显示进度')
      : 'minutes' in estimate
        ? t('约 {minutes} 分钟', estimate)
        : t('约 {seconds} 秒', estimate);
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      isQuestion
      readiness={{ processingEngine: choices.engine }}
      problem={choices.engine === 'node-model' && !props.hasModel ? '请先为这个节点选择模型。' : undefined}
      onApply={() => onApply(choices.settings)}
    >
      <p>{t('预计需要 {time}。{note}，完成后自动创建并连接派生节点。', { time, note: t(choices.note) })}</p>
      <SettingsSelect
        label="处理方式"
        value={choices.engine}
        options={choices.engines}
        disabled={disabled}
        actionUiId={`canvas.video-tool.${tool}.engine`}
        onChange={(processingEngine) => {
          // Worked out again for the new engine, since `choices` still belongs to the old one.
          // With `4K` stored, going to `local-cpu` saves `2K`, so returning to the model later
          // doesn't bring `4K` back.
          const next = enhanceChoices(tool, { ...settings, processingEngine }, canUpscaleByModel);
          onChange({ ...settings, processingEngine, resolution: next.resolution });
        }}
      />
      <SettingsSelect
        label="输出分辨率"
        value={choices.resolution}
        options={choices.resolutions}
        disabled={disabled}
        onChange={(resolution) => onChange({ ...settings, resolution })}
      />
      {choices.fps !== undefined && (
        <SettingsSelect
          label="目标帧率"
          value={String(choices.fps)}
          options={FRAME_RATES}
          disabled={disabled}
          onChange={(fps) => onChange({ ...settings, fps: Number(fps) })}
        />
      )}
    </VideoToolForm>
  );
}
