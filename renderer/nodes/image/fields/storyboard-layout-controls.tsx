/*
 * Lets the user set the columns, rows and cell ratio of a storyboard, by number fields or by a
 * popover with two contents. The grid is read afresh from the settings on each render; the only
 * state held here is which popup is open. Changes of size from the fields and from the picker both
 * go through `setGrid`, which fits the shots to the new grid before anything is handed to
 * `onChange`. A chosen ratio goes to `onChange` directly.
 */
import { useRef, useState } from 'react';
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import {
  setStoryboardCellRatio,
  storyboardConfiguration,
  storyboardGridLayout,
} from '../../../media-actions/storyboard/storyboard-grid.ts';
import { resizeStoryboardShots } from '../../../media-actions/storyboard/storyboard-shots.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Popover } from '../../../ui/surfaces/popover.tsx';
import { ratioBox } from '../../composer/ratio-box.ts';
import { GridSizePicker } from './grid-size-picker.tsx';
import { WholeNumberField } from './whole-number-field.tsx';

export interface StoryboardLayoutControlsProps {
  settings: JsonObject;
  /** For one cell. */
  presets: readonly string[];
  /**
   * Text for the ratio button only; the pressed preset is found from the settings instead.
   */
  ratio: string;
  disabled: boolean;
  /**
   * Passed on unchanged whenever a cell ratio is set, be it by a preset or after a change of the
   * grid.
   */
  areDimensionsEditable?: boolean;
  onChange: (settings: JsonObject) => void;
}

const PREFIX = 'canvas.storyboard-grid';
const { defaultColumns, defaultRows, maximumColumns, maximumRows } = storyboardConfiguration;

export function StoryboardLayoutControls(props: StoryboardLayoutControlsProps) {
  const { settings, presets, ratio, disabled, areDimensionsEditable = true, onChange } = props;
  const t = useTranslate();
  const control = useRef<HTMLDivElement>(null);
  // One value for both popups, so they can't be open together: pressing the other button swaps the
  // content.
  const [open, setOpen] = useState<'ratio' | 'grid' | null>(null);
  // Each number field changes one side and takes the other from here: going from 3 to 4 columns in
  // a 3 × 2 grid calls `setGrid(4, 2)`.
  const { columns, rows } = gridOf(settings);
  // Empty as long as no ratio was chosen for the cells, and then no preset is pressed.
  const cellRatio = textOf(settings.storyboardCellRatio);
  // With as many columns as rows, a cell has the shape of the whole sheet: 16:9 cut 3 × 3 gives
  // cells of 16:9. In a 4 × 2 grid the two differ, so without a cell ratio the number is named as
  // that of the whole picture.
  const ratioName = cellRatio || columns === rows ? '单格比例' : '整图比例';

  // The order matters: the ratio is set on the resized settings, so that it is worked out for the
  // new columns and rows and not for the former ones. Without a cell ratio the resized settings go
  // out as they are.
  const setGrid = (nextColumns: number, nextRows: number) => {
    const resized = resizeStoryboardShots(settings, nextColumns, nextRows);
    onChange({
      ...(cellRatio ? setStoryboardCellRatio(resized, cellRatio, areDimensionsEditable) : resized),
    });
  };
  // Pressing the button of the open popup closes it.
  const toggle = (popup: 'ratio' | 'grid') => setOpen(open === popup ? null : popup);
  return (
    <div ref={control} className="image-tool-group" data-action-ui-id={`${PREFIX}.layout-popup`}>
      <div className="image-tool-buttons">
        <Button
          size="s"
          disabled={disabled}
          aria-expanded={open === 'ratio'}
          actionId={`${PREFIX}.ratio-popup`}
          onClick={() => toggle('ratio')}
        >
          {t(ratioName)} · {ratio}
        </Button>
        <Button
          size="s"
          disabled={disabled}
          aria-expanded={open === 'grid'}
          actionId={`${PREFIX}.layout-button`}
          onClick={() => toggle('grid')}
        >
          {t('{columns} × {rows}（列 × 行）', { columns, rows })}
        </Button>
      </div>
      <div className="image-tool-pair">
        <WholeNumberField
          label="列"
          name="分镜列数"
          value={columns}
          max={maximumColumns}
          disabled={disabled}
          onChange={(next) => setGrid(next, rows)}
        />
        <WholeNumberField
          label="行"
          name="分镜行数"
          value={rows}
          max={maximumRows}
          disabled={disabled}
          onChange={(next) => setGrid(columns, next)}
        />
      </div>
      <Popover
        open={open !== null}
        anchor={control}
        label={open === 'ratio' ? '单格比例' : 'AI自定义宫格'}
        onClose={() => setOpen(null)}
      >
        {open === 'ratio' ? (
          <>
            <h3 className="ui-field-label">{t('单格比例')}</h3>
            <div className="composer-ratios">
              {presets.map((preset) => (
                <button
                  key={preset}
                  type="button"
                  aria-pressed={preset === cellRatio}
                  disabled={disabled}
                  data-action-ui-id={`${PREFIX}.ratio-${preset.replace(':', 'x')}`}
                  onClick={() => {
                    setOpen(null);
                    onChange({ ...setStoryboardCellRatio(settings, preset, areDimensionsEditable) });
                  }}
                >
                  <span className="composer-ratio-frame">
                    <span className="composer-ratio-box" style={ratioBox(preset)} />
                  </span>
                  {preset}
                </button>
              ))}
            </div>
          </>
        ) : (
          <GridSizePicker
            columns={columns}
            rows={rows}
            maximumColumns={maximumColumns}
            maximumRows={maximumRows}
            disabled={disabled}
            actionPrefix={PREFIX}
            onChange={(nextColumns, nextRows) => {
              setOpen(null);
              setGrid(nextColumns, nextRows);
            }}
          />
        )}
      </Popover>
    </div>
  );
}

/**
 * Settings whose layout can't be worked out throw; the default grid is then shown so that the
 * controls can still be drawn. Nothing is written to the settings by this.
 */
function gridOf(settings: JsonObject): { columns: number; rows: number } {
  try {
    return storyboardGridLayout(settings);
  } catch {
    return { columns: defaultColumns, rows: defaultRows };
  }
}
