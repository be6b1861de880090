/*
 * Lays the planned shots over the picture as a numbered grid, with columns and rows taken from the
 * same settings as the shots.
 */
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { storyboardGridLayout } from '../../../media-actions/storyboard/storyboard-grid.ts';
import { plannedShots } from '../fields/storyboard-shot-fields.tsx';

/** Where each shot will lie, over the picture that the sheet is made from. */
export function StoryboardCells({ settings }: { settings: JsonObject }) {
  const t = useTranslate();
  // Row and column serve only as the key of a cell. Its number and place follow the order of this
  // list.
  const shots = plannedShots(settings);
  // Without shots there is no overlay at all, not an empty grid.
  if (shots.length === 0) return null;
  const { columns, rows } = storyboardGridLayout(settings);
  return (
    <ol
      className="image-tool-handles image-tool-cells image-tool-shots"
      style={{
        gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
        gridTemplateRows: `repeat(${rows}, minmax(0, 1fr))`,
      }}
    >
      {shots.map(({ row, column, description }, index) => (
        <li key={`${row}:${column}`}>
          <b>{index + 1}</b> {t(description)}
        </li>
      ))}
    </ol>
  );
}
