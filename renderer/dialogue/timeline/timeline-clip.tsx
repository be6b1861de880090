/*
 * Draws one line as a clip whose place and width follow from its times and the scale. It changes
 * nothing itself: focus and keys are reported through the callbacks, and the data marks on its
 * parts let gestures find out what was grabbed. Wave and fades appear once there is a take. It is
 * memoized, so callbacks that change with each render would undo the saving.
 */
import { type CSSProperties, type KeyboardEvent, memo } from 'react';
import type { AudioDialogueLine, AudioDialogueRole } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import { shownRoleName } from '../draft/script-edits.ts';
import { usedWindow } from '../mix/used-window.ts';
import { ClipWave } from './clip-wave.tsx';
import { RoleFace } from './role-face.tsx';
import { pixels } from './time-scale.ts';

export interface TimelineClipProps {
  line: AudioDialogueLine;
  number: number;
  startMs: number;
  endMs: number;
  scale: number;
  /**
   * Passed on as a CSS variable, which the face sets for itself, too.
   */
  color: string;
  role: AudioDialogueRole | undefined;
  take: DialogueTake | undefined;
  /** The take was made of other words: it is not heard with the others. */
  isOutdated: boolean;
  projectId: string;
  isSelected: boolean;
  /** In pixels: how far below its row it is held. */
  offset: number;
  /**
   * True for a clip that is being changed in place as well, when its offset is 0.
   */
  isHeld: boolean;
  onKeyDown: (event: KeyboardEvent, lineId: string) => void;
  /**
   * Called on focus, so reaching a clip with the Tab key selects it.
   */
  onSelect: (lineId: string) => void;
}

/**
 * A clip without length gives 0% instead of a division by zero.
 */
const percent = (part: number, whole: number): string => `${whole > 0 ? (part / whole) * 100 : 0}%`;

/** A line as it lies in time. The gestures know its parts by their marks. */
export const TimelineClip = memo(function TimelineClip(props: TimelineClipProps) {
  const { line, number, startMs, endMs, scale, color, role, take, projectId, isSelected, offset, isHeld } =
    props;
  const t = useTranslate();
  // The time shown, which a preview may change while the take stays the same.
  const length = endMs - startMs;
  const { fadeInMs = 0, fadeOutMs = 0 } = line;
  // The part of the take that this line uses. The wave gets it together with the whole duration.
  const used = take && usedWindow(line, take.durationMs);
  const seconds = (ms: number) => (ms / 1000).toFixed(1);
  // Fades are drawn in parts of the clip, so they follow the zoom by themselves: with 2000 ms and
  // a fade-out of 500, the shade covers 25% and its handle stands at 75%. The end can be grabbed
  // without a take, the start cannot.
  return (
    // biome-ignore lint/a11y/useSemanticElements: it holds handles of its own
    <div
      className="dialogue-clip"
      role="button"
      tabIndex={0}
      data-clip={line.id}
      data-selected={isSelected || undefined}
      data-held={isHeld || undefined}
      data-spoken={take !== undefined && !props.isOutdated}
      aria-pressed={isSelected}
      aria-label={t('第 {number} 句，{role}，从 {start} 秒到 {end} 秒', {
        number,
        role: shownRoleName(role, t),
        start: seconds(startMs),
        end: seconds(endMs),
      })}
      style={
        {
          left: pixels(startMs, scale),
          width: pixels(length, scale),
          '--dialogue-color': color,
          transform: offset ? `translateY(${offset}px)` : undefined,
        } as CSSProperties
      }
      onFocus={() => props.onSelect(line.id)}
      onKeyDown={(event) => props.onKeyDown(event, line.id)}
    >
      {take && used && (
        <ClipWave sound={take.blob} durationMs={take.durationMs} used={used} gain={line.gainDb ?? 0} />
      )}
      <span className="dialogue-clip-name">
        <RoleFace projectId={projectId} role={role} color={color} />
        {isSelected && role && <strong dir="auto">{shownRoleName(role, t)}</strong>}
        <span dir="auto">{line.text}</span>
      </span>
      {take && (
        <>
          <i className="dialogue-fade" data-side="start" style={{ width: percent(fadeInMs, length) }} />
          <i className="dialogue-fade" data-side="end" style={{ width: percent(fadeOutMs, length) }} />
          <i
            className="dialogue-fade-handle"
            data-fade="start"
            style={{ left: percent(fadeInMs, length) }}
            data-hover-label={t('拖动淡入')}
          />
          <i
            className="dialogue-fade-handle"
            data-fade="end"
            style={{ left: percent(length - fadeOutMs, length) }}
            data-hover-label={t('拖动淡出')}
          />
          <i className="dialogue-edge" data-edge="start" />
        </>
      )}
      <i className="dialogue-edge" data-edge="end" />
    </div>
  );
});
