/*
 * Draws the settings that stand beside a picture, for tools whose controls need more than a plain
 * list of declared fields. The components keep no state: settings come in as props, and each
 * change goes out through onChange. That callback has two forms. In ToolOptionsProps it takes the
 * whole settings, in FieldsProps only what was changed, and ToolFields turns the second into the
 * first. A component that mixes them up either loses settings or hands on more than it changed.
 */
import { type ComponentType, createElement, Fragment } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { USUAL_RATIOS } from '../../../../config/contracts/values/aspect-ratio.ts';
import type { MediaInspectionPreview } from '../../../media/use-inspection-preview.ts';
import { redrawWorkflowPixels } from '../../../media-actions/edits/redraw-pixels.ts';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { WatermarkSettingsEditor } from '../../media/watermark/watermark-settings-editor.tsx';
import { MediaAnnotationSelectionFields } from '../fields/annotation-selection-fields.tsx';
import { BrushFields } from '../fields/brush-fields.tsx';
import { CameraPoseNotices } from '../fields/camera-pose-notices.tsx';
import { replacesCell } from '../fields/cell-replacement.ts';
import type { ToolFieldsProps } from '../fields/declared-fields.tsx';
import { GridCellReplacementFields } from '../fields/grid-cell-replacement-fields.tsx';
import { PromptField, RedrawSizeFields } from '../fields/model-edit-fields.tsx';
import { StoryboardLayoutControls } from '../fields/storyboard-layout-controls.tsx';
import { shownRatio } from '../fields/storyboard-ratios.ts';
import { StoryboardShotFields } from '../fields/storyboard-shot-fields.tsx';
import { StoryboardSourceFields } from '../fields/storyboard-source-fields.tsx';
import type { ForegroundSource } from '../foreground/foreground-source.ts';
import { ImageForegroundPanel } from '../foreground/image-foreground-panel.tsx';
import type { OfferedTool } from './offered-tools.ts';

export interface ToolOptionsProps {
  tool: string;
  projectId: string;
  /** Of the picture that is shown. */
  assetId: string;
  /**
   * May be absent, so a component that measures by it needs a way to do without.
   */
  size?: Size;
  settings: JsonObject;
  /** Who does it. */
  product: OfferedTool;
  source: ForegroundSource;
  selection: MediaInspectionPreview;
  disabled: boolean;
  /**
   * Takes the whole settings in place of the old ones: a caller that passes only its change drops
   * all others.
   */
  onChange: (settings: JsonObject) => void;
  /** Of the picture that is put into a cell. */
  onReplacementValidity: (isValid: boolean) => void;
}

const ERASE_MODES = [
  { value: 'erase', label: '擦除区域' },
  { value: 'keep', label: '保留区域' },
] as const;
/**
 * "edit" is what the control shows and is not stored: AnnotateOptions writes it as an undefined
 * annotationMode.
 */
const ANNOTATION_MODES = [
  { value: 'edit', label: '按要求修改' },
  { value: 'replace-asset', label: '替换宫格' },
];
/**
 * The limits and the default of the padding, not its value; the setting of the same name is
 * renamed in EraseFields so as not to hide it.
 */
const { eraseMaskPadding } = IMAGE_PROCESSING;

/**
 * The capabilities are those of the product, given once more by themselves for fields that ask for
 * nothing else of it.
 */
export interface FieldsProps extends ToolFieldsProps, Pick<ToolOptionsProps, 'tool' | 'product'> {
  capabilities: OfferedTool['capabilities'];
}

/** Fields that stand one below the other, and tell only what was changed. */
export function ToolFields({
  parts,
  settings,
  onChange,
  ...props
}: ToolOptionsProps & { parts: readonly ComponentType<FieldsProps>[] }) {
  const { tool, product, disabled } = props;
  const { capabilities } = product;
  // A patch of an empty maskStrokes leaves eraseMaskPadding as it was. Each patch starts from the
  // settings of this render, so two sent before the next render don't add up: the later one undoes
  // the earlier.
  const patch = (changed: JsonObject) => onChange({ ...settings, ...changed });
  // Fields get this and no more: one that needs the project, the asset or the size has to be an
  // Options component.
  const common = { tool, product, capabilities, settings, disabled, onChange: patch };
  // The parts are spread as separate children, so React asks for no keys, and their order in the
  // list is their order on the screen.
  return createElement(Fragment, null, ...parts.map((part) => createElement(part, common)));
}

/**
 * Hands onChange on unmerged, so what the editor reports becomes the whole settings.
 */
export const WatermarkOptions = ({ settings, disabled, onChange }: ToolOptionsProps) => (
  <WatermarkSettingsEditor kind="image" settings={settings} disabled={disabled} onChange={onChange} />
);

export function ForegroundOptions({ product, ...props }: ToolOptionsProps) {
  // Narrows the tool's id to the two that the panel is given here; anything but "layers" counts as
  // "remove-bg".
  const tool = props.tool === 'layers' ? 'layers' : 'remove-bg';
  return (
    <ImageForegroundPanel
      {...props}
      tool={tool}
      backends={product.backends ?? []}
      lacking={product.lacking ?? []}
    />
  );
}

/**
 * Whether there is a size to choose depends on the route: where redrawWorkflowPixels gives no
 * constraints for it, nothing is drawn.
 */
export function RedrawSize({ product, ...props }: FieldsProps) {
  const constraints = redrawWorkflowPixels(product.route);
  return constraints && <RedrawSizeFields {...props} constraints={constraints} />;
}

export const LightField = (props: ToolFieldsProps) => <PromptField {...props} label="光线要求" />;

export const SurroundingsField = (props: ToolFieldsProps) => (
  <PromptField {...props} label="周围画什么（可选）" />
);

/**
 * The source, layout and shot controls get onChange as it is and so report whole settings.
 * PromptField reports only its change, which is merged here; passing it the bare onChange would
 * wipe out the storyboard.
 */
export function StoryboardOptions(props: ToolOptionsProps) {
  const { tool, projectId, assetId, product, settings, disabled, onChange } = props;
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
        presets={USUAL_RATIOS}
        ratio={shownRatio(settings)}
        areDimensionsEditable={product.capabilities !== undefined}
      />
      <StoryboardShotFields settings={settings} disabled={disabled} onChange={onChange} />
      <CameraPoseNotices tool={tool} product={product} settings={settings} />
      <PromptField
        settings={settings}
        disabled={disabled}
        onChange={(patch) => onChange({ ...settings, ...patch })}
      />
    </>
  );
}

/**
 * Made for ToolFields: its onChange takes patches, so clearing the strokes keeps the padding, and
 * moving the slider keeps the strokes.
 */
export function EraseFields({ settings, disabled, onChange }: ToolFieldsProps) {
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

/**
 * Shows one of two sets of fields, by what replacesCell says of the settings: a picture to put
 * into a cell, or marks and words for a change. The choice is derived anew on each render, so
 * patching annotationMode is all it takes to switch. The patch keeps the other settings, and the
 * words are still there on the way back.
 */
export function AnnotateOptions(props: ToolOptionsProps) {
  const { tool, projectId, size, settings, product, selection, disabled, onChange } = props;
  const patch = (changed: JsonObject) => onChange({ ...settings, ...changed });
  const replaces = replacesCell(tool, settings);
  return (
    <>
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
            takesColors={product.capabilities !== undefined}
            onChange={patch}
          />
          <PromptField settings={settings} disabled={disabled} onChange={patch} />
        </>
      )}
      {(product.backends ?? product.lacking) && (
        <div className="image-tool-group">
          <SegmentedChoice
            label="编辑方式"
            value={replaces ? 'replace-asset' : 'edit'}
            items={ANNOTATION_MODES}
            disabled={disabled}
            actionId="canvas.image-tool.annotate.mode"
            onChange={(mode) => patch({ annotationMode: mode === 'edit' ? undefined : mode })}
          />
        </div>
      )}
    </>
  );
}
