/*
 * Shows a palette as a row of swatches whose order can be changed by drag and drop, by the arrow
 * keys or by a keyboard press. All three ways end in `move`, which asks `movedColor` for a new
 * palette and hands it to the parent. No order is held here, so the row changes when a new
 * `palette` comes in as a prop.
 */
import { type CSSProperties, type DragEvent, type KeyboardEvent, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
import { movedColor } from '../draft/colors.ts';

export interface PaletteOrderProps {
  palette: readonly string[];
  disabled: boolean;
  onChange: (palette: readonly string[]) => void;
}

const DRAGGED = 'application/x-fabrio-dialogue-color';

/** The colours that lines get by themselves, in an order that one can change. */
export function PaletteOrder({ palette, disabled, onChange }: PaletteOrderProps) {
  const t = useTranslate();
  const row = useRef<HTMLDivElement>(null);
  const move = (from: number, to: number) => {
    const moved = disabled ? undefined : movedColor(palette, from, to);
    // Without a new palette neither the parent nor the focus is touched; a disabled row ends here
    // too.
    if (!moved) return;
    onChange(moved);
    // Swatches are keyed by place, so the buttons stay put and the colours pass between them.
    // Focus goes to the target place to follow the colour, and a second arrow press then moves the
    // same one on.
    focusQuietly(row.current?.children[to]);
  };
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (by === undefined) return;
    event.preventDefault();
    move(index, index + by);
  };
  const onDrop = (event: DragEvent, index: number) => {
    const from = event.dataTransfer.getData(DRAGGED);
    // `getData` answers an empty string for a type that the drag doesn't carry. `Number('')` is 0,
    // so without this check a foreign drop would move the first colour.
    if (from === '') return;
    event.preventDefault();
    move(Number(from), index);
  };
  return (
    <div ref={row} className="dialogue-swatches">
      {palette.map((color, index) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: a colour may be there twice, and its place is its name
          key={index}
          type="button"
          className="dialogue-swatch"
          style={{ '--dialogue-color': color } as CSSProperties}
          draggable={!disabled}
          disabled={disabled}
          aria-label={t('默认配色 {number}', { number: index + 1 })}
          data-hover-label={t('拖动排序，也可用左右键')}
          onKeyDown={(event) => onKeyDown(event, index)}
          // A press by the keyboard has no place on the screen.
          onClick={({ detail }) => detail === 0 && move(index, index - 1)}
          onDragStart={({ dataTransfer }) => {
            dataTransfer.setData(DRAGGED, String(index));
            dataTransfer.effectAllowed = 'move';
          }}
          onDragOver={(event) => event.dataTransfer.types.includes(DRAGGED) && event.preventDefault()}
          onDrop={(event) => onDrop(event, index)}
        />
      ))}
    </div>
  );
}
