import type { ReactNode } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import type { MediaInspectionPreview } from '../../../media/use-inspection-preview.ts';
import { redrawWorkflowPixels } from '../../../media-actions/edits/redraw-pixels.ts';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { WatermarkSettingsEditor } from '../../media/watermark/watermark-settings-editor.tsx';
import { MediaAnnotationSelectionFields } from '../fields/annotation-selection-fields.tsx';
import { BrushFields } from '../fields/brush-fields.tsx';
import { CameraPoseNotices } from '../fields/camera-pose-notices.tsx';
import { replacesCell } from '../fields/cell-replacement.ts';
import { CropFields } from '../fields/crop-fields.tsx';
import { ExtensionFields } from '../fields/extension-fields.tsx';
import { GridCellReplacementFields } from '../fields/grid-cell-replacement-fields.tsx';
import { GridSplitFields } from '../fields/grid-split-fields.tsx';
import {
  PanoramaRepairFields,
  PromptField,
  RedrawSizeFields,
  ResolutionField,
  ViewFields,
} from '../fields/model-edit-fields.tsx';
import { PanoramaGenerationFields } from '../fields/panorama-generation-fields.tsx';
import { StoryboardLayoutControls } from '../fields/storyboard-layout-controls.tsx';
import { CELL_RATIOS, shownRatio } from '../fields/storyboard-ratios.ts';
import { StoryboardShotFields } from '../fields/storyboard-shot-fields.tsx';
import { StoryboardSourceFields } from '../fields/storyboard-source-fields.tsx';
import { FlipFields, FormatFields, RotateFields } from '../fields/transform-fields.tsx';
import type { ForegroundSource } from '../foreground/foreground-source.ts';
import { ImageForegroundPanel } from '../foreground/image-foreground-panel.tsx';
import type { OfferedTool } from './offered-tools.ts';

export interface ToolOptionsProps {
  tool: string;
  projectId: string;
  /** Of the picture that is shown. */
  assetId: string;
  size?: Size;
  settings: JsonObject;
  /** Who does it. */
  product: OfferedTool;
  source: ForegroundSource;
  selection: MediaInspectionPreview;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
  /** Of the picture that is put into a cell. */
  onReplacementValidity: (isValid: boolean) => void;
}

const ERASE_MODES = [
  { value: 'erase', label: '擦除区域' },
  { value: 'keep', label: '保留区域' },
] as const;
const ANNOTATION_MODES = [
  { value: 'edit', label: '按要求修改' },
  { value: 'replace-asset', label: '替换宫格' },
];
const { eraseMaskPadding } = IMAGE_PROCESSING;

/** The fields of the open tool. */
export function ToolOptions(props: ToolOptionsProps): ReactNode {
  const { tool, projectId, assetId, size, settings, product, disabled, onChange } = props;
  const fields = {
    settings,
    disabled,
    onChange: (patch: JsonObject) => onChange({ ...settings, ...patch }),
  };
  switch (tool) {
    case 'crop':
      return <CropFields settings={settings} size={size} disabled={disabled} onChange={onChange} />;
    case 'rotate':
      return <RotateFields {...fields} />;
    case 'flip':
      return <FlipFields {...fields} />;
    case 'convert-format':
      return <FormatFields {...fields} />;
    case 'grid-split':
      return <GridSplitFields {...fields} />;
    case 'watermark':
      return (
        <WatermarkSettingsEditor kind="image" settings={settings} disabled={disabled} onChange={onChange} />
      );
    case 'erase':
      return <EraseOptions {...fields} />;
    case 'remove-bg':
    case 'layers':
      return (
        <ImageForegroundPanel
          tool={tool}
          settings={settings}
          disabled={disabled}
          onChange={onChange}
          source={props.source}
          backends={product.backends ?? []}
        />
      );
    case 'annotate':
      return <AnnotateOptions {...props} />;
    case 'outpaint':
      return (
        <>
          <ExtensionFields {...fields} />
          <PromptField {...fields} />
        </>
      );
    case 'enhance':
      return <ResolutionField {...fields} capabilities={product.capabilities} />;
    case 'redraw': {
      const constraints = redrawWorkflowPixels(product.route);
      return (
        <>
          <PromptField {...fields} />
          {constraints && <RedrawSizeFields {...fields} constraints={constraints} />}
        </>
      );
    }
    case 'relight':
      return <PromptField {...fields} label="光线要求" />;
    case 'multi-angle':
      return (
        <>
          <ViewFields {...fields} />
          <CameraPoseNotices actionId="image.multi-angle" product={product} settings={settings} />
          <PromptField {...fields} />
        </>
      );
    case 'panorama':
      return (
        <>
          <PanoramaGenerationFields {...fields} capabilities={product.capabilities} />
          <PromptField {...fields} />
        </>
      );
    case 'panorama-repair':
      return <PanoramaRepairFields {...fields} />;
    case 'storyboard-grid':
      return (
        <>
          <StoryboardSourceFields
            projectId={projectId}
            assetId={assetId}
            settings={settings}
            disabled={disabled}
            onChange={onChange}
          />
          <StoryboardLayoutControls
            settings={settings}
            disabled={disabled}
            onChange={onChange}
            presets={CELL_RATIOS}
            ratio={shownRatio(settings)}
            areDimensionsEditable={product.capabilities !== undefined}
          />
          <StoryboardShotFields settings={settings} disabled={disabled} onChange={onChange} />
          <CameraPoseNotices actionId="image.storyboard-grid" product={product} settings={settings} />
          <PromptField {...fields} />
        </>
      );
    default:
      return null;
  }
}

type Fields = { settings: JsonObject; disabled: boolean; onChange: (patch: JsonObject) => void };

function EraseOptions({ settings, disabled, onChange }: Fields) {
  const { eraseMaskPadding: padding } = settings;
  return (
    <div className="image-tool-group">
      <BrushFields
        label="擦除画笔"
        modes={ERASE_MODES}
        settings={settings}
        disabled={disabled}
        onChange={onChange}
        onClear={() => onChange({ maskStrokes: [] })}
      />
      <CanvasParameterSlider
        inline
        label="选区外扩"
        min={eraseMaskPadding.minimum}
        max={eraseMaskPadding.maximum}
        value={isFiniteNumber(padding) ? padding : eraseMaskPadding.default}
        formatValue={(pixels) => `${pixels}px`}
        disabled={disabled}
        onChange={(next) => onChange({ eraseMaskPadding: next })}
      />
    </div>
  );
}

function AnnotateOptions(props: ToolOptionsProps) {
  const { tool, projectId, size, settings, product, selection, disabled, onChange } = props;
  const patch = (changed: JsonObject) => onChange({ ...settings, ...changed });
  const replaces = replacesCell(tool, settings);
  return (
    <>
      {product.capabilities && product.backends && (
        <SegmentedChoice
          label="编辑方式"
          value={replaces ? 'replace-asset' : 'edit'}
          items={ANNOTATION_MODES}
          disabled={disabled}
          actionId="canvas.image-tool.annotate.mode"
          onChange={(mode) => patch({ annotationMode: mode === 'edit' ? undefined : mode })}
        />
      )}
      {replaces ? (
        <GridCellReplacementFields
          projectId={projectId}
          settings={settings}
          size={size}
          disabled={disabled}
          onChange={patch}
          onValidity={props.onReplacementValidity}
        />
      ) : (
        <>
          <MediaAnnotationSelectionFields
            settings={settings}
            disabled={disabled}
            preview={selection}
            onChange={patch}
          />
          <PromptField settings={settings} disabled={disabled} onChange={patch} />
        </>
      )}
    </>
  );
}
