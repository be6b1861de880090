import { type CSSProperties, type ReactNode, useState } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { imageGridSplitPolicy } from '../../../../config/contracts/media/image-grid-split.ts';
import { replacesCell } from '../fields/cell-replacement.ts';
import { splitGridOf } from '../fields/grid-split-fields.tsx';
import { sliceGrid } from '../fields/slice-regions.ts';
import { flipAxisOf, rotationOf } from '../fields/transform-fields.tsx';
import { CellChoice } from '../handles/cell-choice.tsx';
import { outpaintGeometry } from '../handles/handle-drag.ts';
import { ImageToolHandles } from '../handles/image-tool-handles.tsx';
import type { ExtendedCanvas } from '../handles/preview-view.ts';
import { SliceLines } from '../handles/slice-lines.tsx';
import { ZoomableImagePreview } from '../handles/zoomable-image-preview.tsx';

export interface ToolPreviewProps {
  tool: string;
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
  const [isHeld, setHeld] = useState(false);
  const onGesture = (isUnderWay: boolean) => {
    setHeld(isUnderWay);
    props.onGesture(isUnderWay);
  };
  const shape = size && previewShape(tool, settings, size);
  return (
    <ZoomableImagePreview
      url={url}
      isEditing={isEditing || tool === 'grid-split' || replacesCell(tool, settings)}
      isHeld={isHeld && tool === 'outpaint'}
      extension={shape?.canvas}
      pictureStyle={shape?.style}
    >
      {props.children}
      {tool === 'grid-split' ? (
        <SliceLines
          regions={splitRegions(settings)}
          disabled={disabled}
          onChange={(sliceRegions) => onChange({ ...settings, sliceRegions })}
          onGesture={onGesture}
        />
      ) : replacesCell(tool, settings) ? (
        <CellChoice settings={settings} disabled={disabled} onChange={onChange} />
      ) : (
        isEditing && (
          <ImageToolHandles
            tool={tool}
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

function previewShape(
  tool: string,
  settings: JsonObject,
  { width, height }: Size,
): { canvas?: ExtendedCanvas; style?: CSSProperties } {
  if (tool === 'outpaint') return { canvas: outpaintGeometry(settings, { width, height }) };
  if (tool === 'flip') return { style: { scale: flipAxisOf(settings) === 'vertical' ? '1 -1' : '-1 1' } };
  if (tool !== 'rotate') return {};
  const angle = rotationOf(settings);
  const turn = (angle * Math.PI) / 180;
  const [across, down] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  const canvas = { width: width * across + height * down, height: width * down + height * across };
  return {
    canvas: { ...canvas, left: (canvas.width - width) / 2, top: (canvas.height - height) / 2 },
    style: { rotate: `${angle}deg` },
  };
}

function splitRegions(settings: JsonObject) {
  const { columns, rows, sliceRegions } = splitGridOf(settings);
  return sliceRegions ?? sliceGrid(columns, rows, imageGridSplitPolicy.coordinateScale);
}
