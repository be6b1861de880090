/*
 * Lets a video tool work on a stretch of the film instead of all of it. The stretch lives in the
 * settings as a start and an end, and the checkbox and both number fields are read from there, so
 * no state is kept here. Ticking the box writes both times at once, unticking it clears both, and
 * the fields then change one time each.
 */
import { isFiniteNumber } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { NumberField } from '../../../ui/controls/inline-fields.tsx';
import { SettingsCheckbox } from '../../../ui/controls/switch.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

type FilmRangeProps = Pick<VideoToolPanelProps, 'film' | 'settings' | 'disabled' | 'onChange'> & {
  /** Where a part begins that is chosen now. */
  time: number;
};

/**
 * In seconds: the step of both fields, and the distance each one's limit keeps from the other's
 * value.
 */
const SHORTEST = 0.04;

/** The whole film, or from a moment to another. */
export function FilmRange({ film, settings, disabled, onChange, time }: FilmRangeProps) {
  const t = useTranslate();
  const { duration = 0 } = film;
  const { eraseStartTime: start, eraseEndTime: end } = settings;
  // A start or an end alone counts as the whole film.
  const isPart = isFiniteNumber(start) && isFiniteNumber(end);
  const whole = { ...settings, eraseStartTime: undefined, eraseEndTime: undefined };
  // Leaves room for the shortest part: at the end of a 10 s film the part begins at 9.96, not at
  // 10.
  const from = Math.min(time, Math.max(0, duration - SHORTEST));
  return (
    <div className="film-range">
      <SettingsCheckbox
        label="只处理一段"
        checked={isPart}
        disabled={disabled || duration === 0}
        onChange={(isOn) =>
          onChange(isOn ? { ...settings, eraseStartTime: from, eraseEndTime: duration } : whole)
        }
      />
      {isPart && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
        <div role="group" aria-label={t('只处理一段')}>
          <NumberField
            label="从（秒）"
            value={start}
            min={0}
            max={end - SHORTEST}
            step={SHORTEST}
            disabled={disabled}
            onInput={(eraseStartTime) => onChange({ ...settings, eraseStartTime })}
          />
          <NumberField
            label="到（秒）"
            value={end}
            min={start + SHORTEST}
            max={duration}
            step={SHORTEST}
            disabled={disabled}
            onInput={(eraseEndTime) => onChange({ ...settings, eraseEndTime })}
          />
        </div>
      )}
    </div>
  );
}
