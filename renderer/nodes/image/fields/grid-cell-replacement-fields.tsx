/*
 * Lets the user pick a project picture and the grid cell it goes into. The settings, the listed
 * pictures and the picture's size go through cellReplacement on each render, and what comes back
 * feeds the fields, the status line and the validity report. Changes are sent with the whole base,
 * so grid and cell stay consistent in the settings. The parent learns through onValidity whether
 * the replacement can be used.
 */
import { useEffect, useMemo } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { imageGridSplitPolicy } from '../../../../config/contracts/media/image-grid-split.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { cellReplacement, resizedReplacement } from './cell-replacement.ts';
import { imageOptions, useProjectImages } from './project-images.ts';
import { ToolSelect } from './tool-select.tsx';
import { WholeNumberField } from './whole-number-field.tsx';

export interface GridCellReplacementFieldsProps {
  projectId: string;
  settings: JsonObject;
  size?: Size;
  disabled: boolean;
  onChange: (patch: JsonObject) => void;
  /**
   * Called from an effect, so it should keep its identity between renders; a new function each
   * time would be called after each render.
   */
  onValidity: (isValid: boolean) => void;
}

/** Puts a picture of the project into one cell, pixel for pixel. */
export function GridCellReplacementFields(props: GridCellReplacementFieldsProps) {
  const { projectId, settings, size, disabled, onChange, onValidity } = props;
  const t = useTranslate();
  const { images, error } = useProjectImages(projectId);
  // A stored asset that is not in this list shows as no choice and makes the replacement invalid.
  const listed = useMemo(() => images.map(({ assetId }) => assetId), [images]);
  const replacement = cellReplacement(settings, listed, size);
  const { base, isGridValid, region } = replacement;
  // Without a project nothing is valid, whatever the settings hold.
  const isValid = replacement.isValid && projectId !== '';
  // Reports after rendering, on mount and when the answer or the callback changes. Calling the
  // parent during render would update it in the middle of drawing this component.
  useEffect(() => onValidity(isValid), [isValid, onValidity]);

  const selected = textOf(settings.replacementAssetId);
  const { maximumColumns, maximumRows } = imageGridSplitPolicy;
  // Row by row, counted from 1: with 3 columns, index 4 is row 2, column 2. An invalid grid gives
  // no cells, so a huge or broken count never becomes an array length.
  const cells = isGridValid
    ? Array.from({ length: base.replacementColumns * base.replacementRows }, (_, index) => ({
        row: Math.floor(index / base.replacementColumns) + 1,
        column: (index % base.replacementColumns) + 1,
      }))
    : [];
  // The first obstacle is the one named: no project, then a failed list. The required size appears
  // once a valid choice and the picture's size give a region; otherwise the general hint stands.
  const state = !projectId
    ? t('请先打开当前工程。')
    : error
      ? t(error)
      : region
        ? t('替换图片须为 {width}×{height}。只替换所选格，其他格和原图保留。', {
            width: region.width,
            height: region.height,
          })
        : t('选择已有图片并指定宫格位置；保留原尺寸，不缩放或重新生成。');
  return (
    <div className="image-tool-group">
      <ToolSelect
        label="替换图片"
        value={listed.includes(selected) ? selected : ''}
        options={[{ value: '', label: '请选择已有工程图片' }, ...imageOptions(images)]}
        disabled={disabled}
        actionId="canvas.image-tool.annotate.replacement-asset"
        onChange={(replacementAssetId) => onChange({ ...base, replacementAssetId })}
      />
      <fieldset className="image-tool-pair" aria-label={t('按宫格定位')}>
        <WholeNumberField
          label="列数"
          name="替换宫格列数"
          value={base.replacementColumns}
          max={maximumColumns}
          disabled={disabled}
          onChange={(count) => onChange(resizedReplacement(replacement, 'columns', count))}
        />
        <WholeNumberField
          label="行数"
          name="替换宫格行数"
          value={base.replacementRows}
          max={maximumRows}
          disabled={disabled}
          onChange={(count) => onChange(resizedReplacement(replacement, 'rows', count))}
        />
      </fieldset>
      <ToolSelect
        label="替换哪个格"
        value={`${base.replacementRow}:${base.replacementColumn}`}
        options={cells.map(({ row, column }) => ({
          value: `${row}:${column}`,
          label: t('第 {row} 行 · 第 {column} 列', { row, column }),
        }))}
        disabled={disabled || !isGridValid}
        onChange={(cell) => {
          // The option values are written as row:column, so '2:3' comes back as row 2 and column
          // 3.
          const [replacementRow, replacementColumn] = cell.split(':').map(Number);
          onChange({ ...base, replacementRow, replacementColumn });
        }}
      />
      <p role="status">{state}</p>
    </div>
  );
}
