/*
 * Puts together the form for replacing a marked rectangle of a film by description. The prompt and
 * the other settings belong to the caller and come back changed through `onChange`, while the
 * moment of the still is kept here. The two meet only on applying, when `appliedRepair` joins
 * them. The form isn't ready until the prompt holds more than blanks.
 */
import { useState } from 'react';
import { isNonBlank, textOf } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { TextArea } from '../../../ui/controls/field.tsx';
import { FilmRange } from './film-range.tsx';
import { MarkedStill } from './marked-still.tsx';
import { appliedRepair } from './repair-settings.ts';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';
import { stillTime } from './video-tools.ts';

const WIDTH = 440;

/** Cuts a rectangle out of a film, has a model make something else of it, and puts that back in its place. */
export function CropReplacePanel(props: VideoToolPanelProps) {
  const { tool, title, anchor, film, settings, disabled, onChange, onClose, onApply } = props;
  const t = useTranslate();
  // The film gives only the starting value; a later change of `film` doesn't move the time while
  // the panel stays mounted. The still and the range share this one value.
  const [time, setTime] = useState(stillTime(film));
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      width={WIDTH}
      isReady={isNonBlank(settings.prompt)}
      onApply={() => onApply(appliedRepair(settings, time))}
    >
      <MarkedStill {...props} time={time} onTime={setTime} />
      <TextArea
        label="区域编辑要求"
        rows={2}
        value={textOf(settings.prompt)}
        disabled={disabled}
        onValueChange={(prompt) => onChange({ ...settings, prompt })}
      />
      <FilmRange {...props} time={time} />
      <p>{t('框选画面中的一处，按描述换成别的内容再贴回原位。结果是新的节点，原视频不变。')}</p>
    </VideoToolForm>
  );
}
