/*
 * Lays out one button per grid cell for choosing the cell to replace. Grid size and current choice
 * come from `cellReplacement`, and a press hands the caller complete settings that include those
 * grid values.
 */
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { cellReplacement } from '../fields/cell-replacement.ts';

export interface CellChoiceProps {
  settings: JsonObject;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
}

/** The cells of a picture; the pressed one will be replaced. */
export function CellChoice({ settings, disabled, onChange }: CellChoiceProps) {
  const t = useTranslate();
  const { base, isGridValid } = cellReplacement(settings, []);
  // Columns and rows set both the CSS tracks and the number of buttons, so nothing is drawn from
  // an invalid grid.
  if (!isGridValid) return null;
  const { replacementColumns: columns, replacementRows: rows } = base;
  return (
    <div
      className="image-tool-handles image-tool-cells"
      style={{
        gridTemplateColumns: `repeat(${columns}, 1fr)`,
        gridTemplateRows: `repeat(${rows}, 1fr)`,
      }}
    >
      {Array.from({ length: columns * rows }, (_, index) => {
        // Cells run row by row and both numbers begin at 1: with 3 columns, index 4 is row 2,
        // column 2.
        const [row, column] = [Math.floor(index / columns) + 1, (index % columns) + 1];
        return (
          <button
            key={`${row}:${column}`}
            type="button"
            className="nodrag"
            aria-label={t('第 {row} 行 · 第 {column} 列', { row, column })}
            aria-pressed={row === base.replacementRow && column === base.replacementColumn}
            disabled={disabled}
            onClick={() => onChange({ ...settings, ...base, replacementRow: row, replacementColumn: column })}
          />
        );
      })}
    </div>
  );
}
