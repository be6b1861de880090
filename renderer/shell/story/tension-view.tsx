/*
 * Draws the tension curve, the findings about it and a row of controls for each shot. All three
 * work from one list of ratings in the order of the items, where a shot without a rating gets the
 * default. Each control builds a complete new point and hands it to `onPoint`; the only state kept
 * here is the slider's position during a drag. Changes made by hand are marked as the user's and
 * reviewed, while an accepted suggestion takes its own path through a small arc.
 */
import { useState } from 'react';
import {
  acceptTensionSuggestions,
  buildTensionArc,
  TENSION_SENTENCES,
  tensionFindings,
} from '../../../config/canvas-model/story/tension-arc.ts';
import {
  defaultTensionPoint,
  EMOTION_LABELS,
  TENSION_CHART,
  type TensionReviewItem,
  tensionChartPoints,
  tensionSuggestionDiff,
} from '../../../config/canvas-model/story/tension-review.ts';
import {
  STORY_CONFLICTS,
  type StoryConflict,
  type StoryEmotion,
  type TensionPoint,
} from '../../../config/contracts/story-vocabulary.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { FinishedInput } from './finished-input.tsx';

/**
 * `Object.entries` turns the keys into plain strings, which is why the chosen value is cast back
 * to `StoryEmotion` in the row.
 */
const EMOTIONS = Object.entries(EMOTION_LABELS).map(([value, label]) => ({ value, label }));
/**
 * Typed by `StoryConflict`, so a new kind without a label does not compile. `none` needs its entry
 * for that reason, although it gets no button.
 */
const CONFLICTS: Readonly<Record<StoryConflict, string>> = {
  none: '无冲突',
  internal: '内心',
  interpersonal: '人际',
  environment: '环境',
  societal: '社会',
  mystery: '谜团',
  'time-pressure': '时限',
};

export interface TensionViewProps {
  /**
   * Their order is the order of the curve and of the rows.
   */
  items: readonly TensionReviewItem[];
  /**
   * May lack some shots, and may hold ratings of shots that are not among the items; those are not
   * drawn.
   */
  points: ReadonlyMap<string, TensionPoint>;
  disabled: boolean;
  /**
   * Gets the whole point, not just the changed field, so the receiver can replace the old one by
   * its shot id.
   */
  onPoint: (point: TensionPoint) => void;
  onFocus: (nodeId: string) => void;
  onChoose: (shotId: string) => void;
}

/** The curve of the story, its weaknesses, and each shot with what it was rated. */
export function TensionView({ items, points, disabled, onPoint, onFocus, onChoose }: TensionViewProps) {
  const t = useTranslate();
  // Has the same length and order as `items`; the rows depend on it when they take `rated[index]`.
  const rated = items.map(({ shotId }) => points.get(shotId) ?? defaultTensionPoint(shotId));
  // An empty title gives way to the shot id, so tooltips and findings have something to name the
  // shot by.
  const titles = new Map(items.map(({ shotId, title }) => [shotId, title || shotId]));
  const drawn = tensionChartPoints(items, rated);
  // Copied into an array because its length is tested before the list is drawn.
  const findings = [...tensionFindings(rated)];
  return (
    <div className="tension-view">
      <svg
        className="tension-chart"
        viewBox={`0 0 ${TENSION_CHART.width} ${TENSION_CHART.height}`}
        role="img"
        aria-label={t('张力曲线')}
      >
        <polyline points={drawn.map(({ x, y }) => `${x},${y}`).join(' ')} />
        {drawn.map(({ x, y, point }) => (
          <circle key={point.shotId} cx={x} cy={y} r={4}>
            <title>{`${titles.get(point.shotId)} · ${point.intensity}`}</title>
          </circle>
        ))}
      </svg>
      {findings.length > 0 && (
        <ul className="tension-findings">
          {findings.map(({ code, shotIds, values }) => {
            // The first sentence is the message and the second its explanation; both are filled
            // with the same values.
            const [message, explanation] = TENSION_SENTENCES[code].map((text) => t(text, values));
            // The same code can occur for different shots, or for the same shots with another id,
            // so all three go into the key.
            return (
              <li key={`${code}:${shotIds.join()}:${values.id ?? ''}`} data-code={code}>
                <strong>{message}</strong>
                <span>{shotIds.map((id) => titles.get(id)).join(' → ')}</span>
                <p>{explanation}</p>
              </li>
            );
          })}
        </ul>
      )}
      <ol className="tension-points">
        {items.map((item, index) => (
          <TensionPointRow
            key={item.shotId}
            item={item}
            point={rated[index]!}
            disabled={disabled}
            onPoint={onPoint}
            onFocus={onFocus}
            onChoose={onChoose}
          />
        ))}
      </ol>
    </div>
  );
}

/**
 * Takes the shared props from the view's own type, so a changed callback signature reaches the
 * rows too.
 */
interface TensionPointRowProps
  extends Pick<TensionViewProps, 'disabled' | 'onPoint' | 'onFocus' | 'onChoose'> {
  item: TensionReviewItem;
  point: TensionPoint;
}

/**
 * Splits at spaces and at Western or Chinese commas, then drops gaps and repeats in order of
 * appearance: `a, b，a、c` gives a, b, c. A cleared field gives an empty list, which removes the
 * ids.
 */
const idsIn = (text: string): string[] => [...new Set(text.split(/[\s,，、]+/).filter(Boolean))];

function TensionPointRow({ item, point, disabled, onPoint, onFocus, onChoose }: TensionPointRowProps) {
  const t = useTranslate();
  const { intensity, emotion, conflicts, setupIds, payoffIds, note = '' } = point;
  // Who changes the number has judged for himself: the six factors no longer say how it came about.
  const { assessment: _assessment, ...unassessed } = point;
  // Has to be spread after the point, or the old source and status would win. Emotion, conflicts,
  // ids and note keep the assessment; only a new intensity drops it.
  const mine = { source: 'user', reviewStatus: 'reviewed' } as const;
  const diff = tensionSuggestionDiff(point);
  const label = (name: string) => `${item.title} ${t(name)}`;
  const accept = () => {
    // Accepting works on an arc, so the point is wrapped in one that holds this shot alone.
    // Suggestions for other shots are therefore left as they are.
    const arc = acceptTensionSuggestions(buildTensionArc([point.shotId], [point]), [point.shotId]);
    onPoint(arc.points[0]!);
  };
  // Pressing a conflict toggles it. Adding one removes `none` from the list; taking the last one
  // away leaves an empty list and does not put `none` back.
  return (
    <li onFocus={() => onChoose(item.shotId)}>
      <button type="button" className="story-shot" onClick={() => onFocus(item.nodeId)}>
        {item.title || item.shotId}
      </button>
      <Intensity
        label={label('张力')}
        value={intensity}
        disabled={disabled}
        onFinish={(value) => onPoint({ ...unassessed, ...mine, intensity: value })}
      />
      <SettingsSelect
        compact
        label={label('情绪')}
        value={emotion}
        options={EMOTIONS}
        disabled={disabled}
        onChange={(value) => onPoint({ ...point, ...mine, emotion: value as StoryEmotion })}
      />
      <fieldset disabled={disabled}>
        <legend className="ui-unseen">{label('冲突')}</legend>
        {STORY_CONFLICTS.filter((conflict) => conflict !== 'none').map((conflict) => (
          <button
            key={conflict}
            type="button"
            aria-pressed={conflicts.includes(conflict)}
            onClick={() =>
              onPoint({
                ...point,
                ...mine,
                conflicts: conflicts.includes(conflict)
                  ? conflicts.filter((each) => each !== conflict)
                  : [...conflicts.filter((each) => each !== 'none'), conflict],
              })
            }
          >
            {t(CONFLICTS[conflict])}
          </button>
        ))}
      </fieldset>
      <FinishedInput
        aria-label={label('伏笔')}
        placeholder={t('伏笔')}
        value={setupIds.join(', ')}
        disabled={disabled}
        onFinish={(value) => onPoint({ ...point, ...mine, setupIds: idsIn(value) })}
      />
      <FinishedInput
        aria-label={label('回收')}
        placeholder={t('回收')}
        value={payoffIds.join(', ')}
        disabled={disabled}
        onFinish={(value) => onPoint({ ...point, ...mine, payoffIds: idsIn(value) })}
      />
      <FinishedInput
        aria-label={label('备注')}
        placeholder={t('备注')}
        value={note}
        disabled={disabled}
        onFinish={(value) => onPoint({ ...point, ...mine, note: value })}
      />
      {diff && (
        <p className="tension-suggestion">
          {diff}
          <Button size="s" disabled={disabled} onClick={accept}>
            {t('采用建议')}
          </Button>
        </p>
      )}
    </li>
  );
}

interface IntensityProps {
  label: string;
  value: number;
  disabled: boolean;
  /**
   * Called with the final position, not for each step on the way, so one drag becomes one stored
   * change.
   */
  onFinish: (value: number) => void;
}

/** One change for a whole drag. */
function Intensity({ label, value, disabled, onFinish }: IntensityProps) {
  // `null` means that nothing is being moved. Zero is a real position, so the tests compare with
  // `null` or use `??` and not truthiness.
  const [moving, setMoving] = useState<number | null>(null);
  // Pointer, key and blur can all end the same change; the first one resets `moving`, so the later
  // ones send nothing. Dragging from 50 to 70 and back to 50 sends nothing either.
  const finish = () => {
    if (moving !== null && moving !== value) onFinish(moving);
    setMoving(null);
  };
  return (
    <label className="tension-intensity">
      <input
        type="range"
        min={0}
        max={100}
        aria-label={label}
        value={moving ?? value}
        disabled={disabled}
        onChange={(event) => setMoving(event.target.valueAsNumber)}
        onPointerUp={finish}
        onKeyUp={finish}
        onBlur={finish}
      />
      <output>{moving ?? value}</output>
    </label>
  );
}
