/*
 * Draws the tones of a line as buttons over its text, each joined by a curved path to the words it
 * is about. sentenceTones picks the sentences that have a cue; buttons and paths are rendered from
 * that list in the same order, so one index serves all three. After rendering, a layout effect
 * measures buttons and words, lets layoutToneLabels choose the places, and writes them straight to
 * the elements. A resize observer keeps the field's width in state, so that a new width places
 * everything again.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import {
  type AudioDialogueLine,
  dialogueSentenceRanges,
  type TextSpan,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { LineText } from './line-text.ts';
import { layoutToneLabels } from './tone-label-layout.ts';

export interface ToneLabelsProps {
  line: AudioDialogueLine;
  editor: RefObject<LineText | null>;
  /** Whose edges the labels keep to. */
  field: RefObject<HTMLElement | null>;
  disabled: boolean;
  onOpen: (sentence: number, anchor: HTMLElement) => void;
}

export interface SentenceTone {
  readonly index: number;
  readonly label: string;
  /** The words it is about, within the line. */
  readonly range: TextSpan;
  readonly blanks: number;
}

const WIDEST = 132;
const BEND = 4;

export function sentenceTones({ text, cues = {}, cueRanges = {} }: AudioDialogueLine): SentenceTone[] {
  let before = 0;
  return dialogueSentenceRanges(text).flatMap(({ start, end }, index) => {
    // Counts the characters between the previous sentence's end and this one's start. The end is
    // moved on before sentences without a tone are left out, so they are not counted as blanks of
    // the next.
    const blanks = text.slice(before, start).length;
    before = end;
    const label = cues[index];
    if (!label) return [];
    const words = cueRanges[index];
    // Stored words count from the start of their sentence: words 3 to 5 in a sentence that starts
    // at 12 lie at 15 to 17 of the line.
    const range = words ? { start: start + words.start, end: start + words.end } : { start, end };
    return [{ index, label, range, blanks }];
  });
}

/** The tones of a line above its words, each with a thin line down to what it is about. */
export function ToneLabels({ line, editor, field, disabled, onOpen }: ToneLabelsProps) {
  const t = useTranslate();
  const layer = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  const tones = sentenceTones(line);

  useLayoutEffect(() => {
    if (!field.current) return undefined;
    // Rounded, so that changes within the same whole pixel leave the state alone and cause no new
    // placement.
    const sizes = new ResizeObserver(([entry]) => setWidth(Math.round(entry!.contentRect.width)));
    sizes.observe(field.current);
    return () => sizes.disconnect();
  }, [field]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another width breaks the text into other lines
  useLayoutEffect(() => {
    const [text, box] = [editor.current, layer.current];
    if (!text || !box) return;
    const place = () => {
      const origin = box.getBoundingClientRect();
      const labels = [...box.querySelectorAll<HTMLElement>('button')];
      // Widths set by an earlier placement are cleared first; otherwise offsetWidth would give the
      // narrowed width, and a label could never grow back.
      for (const label of labels) label.style.width = '';
      // The first rectangle counts: words that run over several lines are labelled where they
      // begin. Without a rectangle the anchor falls back to the layer's own corner.
      const rects = tones.map(({ range }) => text.rectsOf(range)[0]);
      const anchors = tones.map(({ blanks }, index) => ({
        x: (rects[index]?.left ?? origin.left) - origin.left,
        top: (rects[index]?.top ?? origin.top) - origin.top,
        width: labels[index]!.offsetWidth,
        blanks,
      }));
      const placed = layoutToneLabels(anchors, origin.width, WIDEST);
      const hasUpper = placed.some(({ isUpper }) => isUpper);
      const lines = [...box.querySelectorAll('path')];
      placed.forEach(({ left, width: room, isUpper }, index) => {
        const label = labels[index]!;
        const height = label.offsetHeight;
        // A label 16 high over words at 40 stands at 22 in the lower lane, and at 4 in the upper,
        // one label and a gap of 2 higher.
        const top = anchors[index]!.top - height - 2 - (isUpper ? height + 2 : 0);
        Object.assign(label.style, { left: `${left}px`, top: `${top}px`, width: `${room}px` });
        // The path leaves the label near the words but 8 inside its edges. With a label at 10, 60
        // wide, and words at 5, it starts at 18 and ends at 6; the bend of -6 is then held to -4.
        const from = {
          x: Math.min(left + room - 8, Math.max(left + 8, anchors[index]!.x + 6)),
          y: top + height,
        };
        const to = { x: anchors[index]!.x + 1, y: anchors[index]!.top + 2 };
        const bend = Math.max(-BEND, Math.min(BEND, (to.x - from.x) / 2));
        lines[index]!.setAttribute(
          'd',
          `M${from.x} ${from.y}q${bend} ${(to.y - from.y) / 2} ${to.x - from.x} ${to.y - from.y}`,
        );
      });
      return hasUpper;
    };
    const lanes = () => field.current?.dataset.lanes;
    // Placing tells whether the upper lane is used. If that changes the field's lanes attribute,
    // the text may have moved, so everything is measured and placed a second time before the
    // browser paints.
    const wanted = place() ? '2' : '1';
    if (field.current && lanes() !== wanted) {
      // More room above the words moves them down, but breaks no line elsewhere.
      field.current.dataset.lanes = wanted;
      place();
    }
  }, [line, width, editor, field]);

  return (
    <div ref={layer} className="dialogue-tones">
      <svg aria-hidden="true">
        {tones.map(({ index }) => (
          <path key={index} />
        ))}
      </svg>
      {tones.map(({ index, label }) => (
        <button
          key={index}
          type="button"
          disabled={disabled}
          aria-label={t('编辑第 {number} 句语气：{label}', { number: index + 1, label })}
          data-action-ui-id="dialogue.tone"
          onClick={({ currentTarget }) => onOpen(index, currentTarget)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
