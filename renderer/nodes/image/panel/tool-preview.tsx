/*
 * Shows the picture in a zoomable frame and lays over it what the current tool draws: slice lines
 * for 'grid-split', cells for 'storyboard-grid', a choice of cell where replacesCell holds, and
 * otherwise the tool's handles while isEditing. The settings belong to the caller: a change goes
 * up through onChange and comes back as props. The one state kept here is whether a gesture is
 * under way, which the caller is told as well.
 */
import { type ReactNode, useState } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { imageGridSplitPolicy } from '../../../../config/contracts/media/image-grid-split.ts';
import { replacesCell } from '../fields/cell-replacement.ts';
import { splitGridOf } from '../fields/grid-split-fields.tsx';
import { sliceGrid } from '../fields/slice-regions.ts';
import { CellChoice } from '../handles/cell-choice.tsx';
import { ImageToolHandles } from '../handles/image-tool-handles.tsx';
import { SliceLines } from '../handles/slice-lines.tsx';
import { StoryboardCells } from '../handles/storyboard-cells.tsx';
import { ZoomableImagePreview } from '../handles/zoomable-image-preview.tsx';
import type { ImageTool } from './image-tools.tsx';

export interface ToolPreviewProps {
  tool: ImageTool;
  url: string;
  size?: Size;
  settings: JsonObject;
  selectionUrl: string;
  isEditing: boolean;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
  onGesture: (isUnderWay: boolean) => void;
  /** Below what the tool draws. */
  children?: ReactNode;
}

/** The picture as the tool will leave it, with what the tool draws on it. */
export function ToolPreview(props: ToolPreviewProps) {
  const { tool, url, size, settings, selectionUrl, isEditing, disabled, onChange } = props;
  // Reaches the frame as isHeld for 'outpaint' alone; with other tools the frame is never told of
  // a gesture.
  const [isHeld, setHeld] = useState(false);
  const onGesture = (isUnderWay: boolean) => {
    setHeld(isUnderWay);
    props.onGesture(isUnderWay);
  };
  const { id } = tool;
  // Undefined while the size is unknown or the tool has no shape; the frame then gets neither an
  // extension nor a picture style.
  const shape = size && tool.shape?.(settings, size);
  return (
    <ZoomableImagePreview
      url={url}
      isEditing={isEditing || id === 'grid-split' || replacesCell(id, settings)}
      isHeld={isHeld && id === 'outpaint'}
      extension={shape?.canvas}
      pictureStyle={shape?.style}
    >
      {props.children}
      {id === 'grid-split' ? (
        <SliceLines
          regions={splitRegions(settings)}
          size={size}
          disabled={disabled}
          onChange={(sliceRegions) => onChange({ ...settings, sliceRegions })}
          onGesture={onGesture}
        />
      ) : id === 'storyboard-grid' ? (
        <StoryboardCells settings={settings} />
      ) : replacesCell(id, settings) ? (
        <CellChoice settings={settings} disabled={disabled} onChange={onChange} />
      ) : (
        isEditing && (
          <ImageToolHandles
            tool={id}
            selectionUrl={selectionUrl}
            settings={settings}
            size={size}
            disabled={disabled}
            onChange={onChange}
            onGesture={onGesture}
          />
        )
      )}
    </ZoomableImagePreview>
  );
}

function splitRegions(settings: JsonObject) {
  const { columns, rows, sliceRegions } = splitGridOf(settings);
  // Regions in the settings win over those cut from columns and rows. Moving a line stores
  // sliceRegions, so from then on the stored regions are drawn as long as splitGridOf returns
  // them.
  return sliceRegions ?? sliceGrid(columns, rows, imageGridSplitPolicy.coordinateScale);
}
