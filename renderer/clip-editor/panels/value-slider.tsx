/*
 * A labelled slider that changes the film. Moving it sends a draft, while releasing the pointer or
 * a key, or leaving the field, sends the same kind of edit for good.
 */
import { useTranslate } from '../../i18n/language.tsx';
import type { FilmEdit } from '../film/film.ts';
import { useStudio } from '../studio.ts';

interface ValueSliderProps {
  label: string;
  unit?: string;
  value: number;
  min: number;
  max: number;
  step: number;
  /**
   * Called anew for drafts and final edits alike, so it should only build the edit and change
   * nothing itself.
   */
  edit: (value: number) => FilmEdit;
}

/** The film follows while it is drawn; letting go is one step. */
export function ValueSlider({ label, unit = '', value, min, max, step, edit }: ValueSliderProps) {
  const { editor } = useStudio();
  const t = useTranslate();
  // For reading only: 1.2345 shows as 1.23, while the slider keeps the exact value.
  const shown = Math.round(value * 100) / 100;
  return (
    <label className="film-field">
      <span>{t(label)}</span>
      <output>
        {shown}
        {unit}
      </output>
      <input
        type="range"
        min={min}
        max={max}
        step={step}
        value={value}
        onChange={(event) => editor.draft(edit(event.target.valueAsNumber))}
        onPointerUp={(event) => editor.edit(edit(event.currentTarget.valueAsNumber))}
        onKeyUp={(event) => editor.edit(edit(event.currentTarget.valueAsNumber))}
        onBlur={(event) => editor.edit(edit(event.currentTarget.valueAsNumber))}
      />
    </label>
  );
}
