/*
 * Draws a slice of the shots as table rows and turns each finished field, arrow or choice into a
 * call to its owner, keeping no state itself. Positions are worked out from `start`, because the
 * slice may begin in the middle of the story while moves refer to the whole. Each row builds small
 * helpers that name its inputs, check seconds and wrap a changed field as an edit. Transitions are
 * a separate kind of edit and can be set only in rows from the clip editor.
 */
import { ArrowDown, ArrowUp } from 'lucide-react';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { StoryTimelineItem } from '../../../config/canvas-model/story/story-timeline.ts';
import {
  STORY_TRANSITIONS,
  type StoryTimelineEdit,
} from '../../../config/canvas-model/story/story-timeline-edits.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { FinishedInput } from './finished-input.tsx';

export interface StoryTimelineTableProps {
  /** The rows from `start` on, of `count` in all. */
  items: readonly StoryTimelineItem[];
  /**
   * Counts from zero. With `start` 12 the third row has index 14 and shows the number 15.
   */
  start: number;
  /**
   * Needed to find the last shot of the story; the length of `items` would disable the down arrow
   * at the end of each slice.
   */
  count: number;
  /**
   * Marks rows from the canvas only, since a selected clip editor card would otherwise mark each
   * of its shots.
   */
  selectedNodeIds: readonly string[];
  /** The shot that the actions below are about. */
  chosen: string | undefined;
  /**
   * Called on focus and on click anywhere in the row, so one click can report the same shot twice.
   */
  onChoose: (shotId: string) => void;
  /**
   * Covers the inputs, arrows and transitions, but not the button that shows the card.
   */
  disabled: boolean;
  /**
   * `index` is the place in the whole story, not in `items`.
   */
  onMove: (index: number, step: 1 | -1) => void;
  /**
   * Rows from the clip editor can pass the same id, that of the card they share.
   */
  onFocus: (nodeId: string) => void;
  /**
   * The summary describes the change in words and names the shot; it is not passed through the
   * translation here.
   */
  onEdit: (edit: StoryTimelineEdit, summary: string) => void;
}

/**
 * In the order of the cells below, so a new column needs its entry at the same place. The text is
 * also the React key and has to be unique.
 */
const COLUMNS = ['顺序', 'Shot', '片段', '入点', '时长', '字幕', '转场', '来源'];
/**
 * Length given to a newly chosen transition other than a cut. A cut is sent with 0.
 */
const FADE_SECONDS = 0.5;

export const TRANSITION_LABELS: Readonly<Record<string, string>> = {
  cut: '直接切换',
  crossfade: '叠化',
  dip_black: '黑场过渡',
  dip_white: '白场过渡',
  wipe: '擦除',
  slide: '滑动',
  zoom: '缩放',
  push: '推移',
  whip: '甩镜',
};
/**
 * `Record<string, string>` does not make the compiler check for gaps: a transition added to
 * `STORY_TRANSITIONS` without a label above would appear with `undefined` as its text.
 */
const TRANSITIONS = STORY_TRANSITIONS.map((value) => ({ value, label: TRANSITION_LABELS[value]! }));

/** As its card begins: "镜头 3" stays that wherever the shot stands. */
const numberedName = (title: string): string => /^镜头 \d+(?=: )/.exec(title)?.[0] ?? title;

/** The shots of a story in their order; each finished field is one change. */
export function StoryTimelineTable(props: StoryTimelineTableProps) {
  const { items, start, count, selectedNodeIds, chosen, disabled, onChoose, onMove, onFocus, onEdit } = props;
  const t = useTranslate();
  // A set, so each row can test its node without walking through the selection again.
  const selected = new Set(selectedNodeIds);
  return (
    <table className="story-table">
      <thead>
        <tr>
          {COLUMNS.map((column) => (
            <th key={column} scope="col">
              {t(column)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {items.map((item, at) => {
          // Only the subtitle gets a default, so its input holds a string even when the shot has
          // none.
          const { shotId, nodeId, title, startSec, durationSec, subtitle = '', transition, source } = item;
          // The arrows compare this with 0 and `count - 1`, which works only with the place in the
          // whole story.
          const index = start + at;
          // All shots in the clip editor have its card.
          const isSelected = chosen === shotId || (source === 'canvas' && selected.has(nodeId));
          // Sends the changed field alone, such as `startSec: 2.5` beside the kind and shot id.
          // `change` is typed as a plain object, so a misspelt field name is not caught here.
          const update = (change: object, name: string) =>
            onEdit({ kind: 'update', shotId, ...change }, `修改 ${shotId} ${name}`);
          // The shot id is part of the label, as the inputs of one column would otherwise all have
          // the same accessible name.
          const field = (name: string) => ({ 'aria-label': `${shotId} ${t(name)}`, disabled });
          // Shared by start and duration, which differ in their lower bound. Input that fails the
          // test yields `false` and sends no edit.
          const seconds = (value: string, least: number, change: (value: number) => object, name: string) => {
            const given = Number(value);
            // `Number('')` is 0 and would pass as a start time, so blank text is tested
            // separately. Text that is no number gives `NaN`, which fails the comparison. For a
            // duration, 0 is below 0.001 and is dropped.
            return value.trim() !== '' && given >= least && update(change(given), name);
          };
          // Keyed by shot, so after a reorder the inputs move along with their shot instead of
          // staying at their position.
          return (
            <tr
              key={shotId}
              aria-selected={isSelected}
              data-selected={isSelected || undefined}
              onFocus={() => onChoose(shotId)}
              onClick={() => onChoose(shotId)}
            >
              <td>
                <span className="story-order">
                  {index + 1}
                  <IconButton
                    icon={ArrowUp}
                    label={t('上移 {shot}', { shot: shotId })}
                    disabled={disabled || index === 0}
                    onClick={() => onMove(index, -1)}
                  />
                  <IconButton
                    icon={ArrowDown}
                    label={t('下移 {shot}', { shot: shotId })}
                    disabled={disabled || index === count - 1}
                    onClick={() => onMove(index, 1)}
                  />
                </span>
              </td>
              <td>
                <button type="button" className="story-shot" title={shotId} onClick={() => onFocus(nodeId)}>
                  {shownNodeTitle(numberedName(title), 'clip', t)}
                </button>
              </td>
              <td>
                <FinishedInput
                  {...field('标题')}
                  value={shownNodeTitle(title, 'clip', t)}
                  onFinish={(value) => value.trim() !== '' && update({ title: value }, '标题')}
                />
              </td>
              <td>
                <FinishedInput
                  {...field('入点')}
                  type="number"
                  min={0}
                  step="any"
                  value={String(startSec)}
                  onFinish={(value) => seconds(value, 0, (given) => ({ startSec: given }), '入点')}
                />
              </td>
              <td>
                <FinishedInput
                  {...field('时长')}
                  type="number"
                  min={0.001}
                  step="any"
                  value={String(durationSec)}
                  onFinish={(value) => seconds(value, 0.001, (given) => ({ durationSec: given }), '时长')}
                />
              </td>
              <td>
                <FinishedInput
                  {...field('字幕')}
                  value={subtitle}
                  onFinish={(value) => update({ subtitle: value }, '字幕')}
                />
              </td>
              <td>
                {source === 'canvas' ? (
                  <span title={t('转场在剪辑台的片段之间设置')}>{t(TRANSITION_LABELS.cut!)}</span>
                ) : (
                  <SettingsSelect
                    compact
                    label={`${shotId} ${t('转场')}`}
                    value={transition}
                    options={TRANSITIONS}
                    disabled={disabled}
                    onChange={(type) =>
                      onEdit(
                        {
                          kind: 'transition',
                          shotId,
                          type: type as (typeof STORY_TRANSITIONS)[number],
                          durationSec: type === 'cut' ? 0 : FADE_SECONDS,
                        },
                        `修改 ${shotId} 转场`,
                      )
                    }
                  />
                )}
              </td>
              <td>{t(source === 'canvas' ? '画布' : '剪辑台')}</td>
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}
