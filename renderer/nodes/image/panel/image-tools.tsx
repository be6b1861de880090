// The tools of a picture in the order of their menu: each is the edit "image.<its id>", and has its looks here.
import {
  Blend,
  Crop,
  Eraser,
  Expand,
  FileOutput,
  FlipHorizontal2,
  Globe,
  Grid3x3,
  Layers,
  LayoutGrid,
  type LucideIcon,
  Orbit,
  Paintbrush,
  PersonStanding,
  RotateCw,
  ScanEye,
  Scissors,
  Sparkles,
  SunMedium,
  Type,
  WandSparkles,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { requireMediaAction, type ToolOf } from '../../../../config/contracts/media/media-actions.ts';
import type { NodeToolbarTool } from '../../toolbar/node-tools.ts';
import { CameraPoseNotices } from '../fields/camera-pose-notices.tsx';
import { CropFields } from '../fields/crop-fields.tsx';
import { ExtensionFields } from '../fields/extension-fields.tsx';
import { GridSplitFields } from '../fields/grid-split-fields.tsx';
import {
  PanoramaRepairFields,
  PromptField,
  ResolutionField,
  ViewFields,
} from '../fields/model-edit-fields.tsx';
import { PanoramaGenerationFields } from '../fields/panorama-generation-fields.tsx';
import { RotateFields } from '../fields/rotate-fields.tsx';
import { REFERENCE_TOOL_ID } from './offered-tools.ts';
import { extended, type PreviewShape, turned } from './preview-shape.ts';
import {
  AnnotateOptions,
  EraseFields,
  type FieldsProps,
  ForegroundOptions,
  LightField,
  RedrawSize,
  StoryboardOptions,
  SurroundingsField,
  type ToolOptionsProps,
  WatermarkOptions,
} from './tool-options.tsx';

/**
 * A tool with settings to show gives either fields or Options: no entry of LOOKS has both. Fields
 * hand back only what was changed, while Options get an onChange that takes the whole settings, so
 * a component can't be moved from one to the other as it is.
 */
interface ToolLooks {
  /**
   * The one member that each entry must have; flip, for instance, adds nothing but a shape.
   */
  readonly icon: LucideIcon;
  /** What stands beside the picture: by itself, the settings that the edit declares. */
  readonly fields?: readonly ComponentType<FieldsProps>[];
  /** In place of fields, where they have to know more than their settings. */
  readonly Options?: ComponentType<ToolOptionsProps>;
  /** One works on the picture itself. */
  readonly onImage?: true;
  /** The picture as the tool will leave it. */
  readonly shape?: (settings: JsonObject, size: Size) => PreviewShape;
  /** The picture would look the same. */
  readonly withoutPreview?: true;
  /** What the main button says, when it has no more to say. */
  readonly applyLabel?: string;
  /**
   * Optional, as crop and others go without one: whoever reads it has to cope with undefined.
   */
  readonly applyActionId?: string;
  /**
   * In LOOKS it is only given together with applyActionId, as for watermark, relight and
   * multi-angle.
   */
  readonly closeActionId?: string;
}

/**
 * Everything from ToolLooks but the icon may be absent, which is why REFERENCE_TOOL, with just an
 * id, an icon and a label, fits into the same list.
 */
export interface ImageTool extends NodeToolbarTool, ToolLooks {
  /**
   * Both bases bring an icon; this line settles its type for the two together.
   */
  icon: LucideIcon;
}

/**
 * The Record asks for an entry for each member of ToolOf<'image'>, so a tool added there doesn't
 * compile until it has its looks here. Moving an entry moves its tool in IMAGE_TOOLS, since
 * Object.entries keeps the order of the keys.
 */
const LOOKS: Readonly<Record<ToolOf<'image'>, ToolLooks>> = {
  crop: { icon: Crop, Options: CropFields, onImage: true, applyLabel: '应用裁剪' },
  rotate: { icon: RotateCw, fields: [RotateFields], shape: turned },
  flip: {
    icon: FlipHorizontal2,
    // Only "vertical" turns the picture upside down, by "1 -1"; any other axis, or none, mirrors
    // it left to right. A flip keeps the size, so there is a style and no canvas.
    shape: ({ flipAxis }) => ({ style: { scale: flipAxis === 'vertical' ? '1 -1' : '-1 1' } }),
  },
  'color-adjust': { icon: Blend },
  watermark: {
    icon: Type,
    Options: WatermarkOptions,
    onImage: true,
    applyActionId: 'canvas.watermark.apply',
    closeActionId: 'canvas.watermark.close',
  },
  'grid-split': { icon: Grid3x3, fields: [GridSplitFields] },
  'convert-format': { icon: FileOutput, withoutPreview: true },
  erase: { icon: Eraser, fields: [EraseFields], onImage: true },
  annotate: { icon: Paintbrush, Options: AnnotateOptions, onImage: true },
  'remove-bg': { icon: Scissors, Options: ForegroundOptions },
  layers: {
    icon: Layers,
    Options: ForegroundOptions,
    applyActionId: 'canvas.layer-decompose-prompt.submit',
  },
  redraw: {
    icon: WandSparkles,
    fields: [PromptField, RedrawSize],
    applyLabel: '重绘',
    applyActionId: 'canvas.image-tool.redraw.submit',
  },
  outpaint: { icon: Expand, fields: [ExtensionFields, SurroundingsField], onImage: true, shape: extended },
  enhance: { icon: Sparkles, fields: [ResolutionField] },
  relight: {
    icon: SunMedium,
    fields: [LightField],
    applyActionId: 'canvas.relight.generate',
    closeActionId: 'canvas.relight.close',
  },
  'multi-angle': {
    icon: Orbit,
    fields: [ViewFields, CameraPoseNotices, PromptField],
    applyActionId: 'canvas.multi-angle.generate',
    closeActionId: 'canvas.multi-angle.close',
  },
  panorama: { icon: Globe, fields: [PanoramaGenerationFields, PromptField] },
  'panorama-repair': {
    icon: ScanEye,
    fields: [PanoramaRepairFields],
    applyLabel: '局部修补并合回',
    applyActionId: 'canvas.panorama.repair-apply',
  },
  'storyboard-grid': {
    icon: LayoutGrid,
    Options: StoryboardOptions,
    applyActionId: 'canvas.storyboard-grid.generate',
  },
};

/**
 * Stands outside LOOKS because its label is written here and not looked up as that of an edit. The
 * id is the constant under which toolsAtOnce offers the tool, so the offer and this entry can't
 * drift apart.
 */
export const REFERENCE_TOOL: NodeToolbarTool = {
  id: REFERENCE_TOOL_ID,
  icon: PersonStanding,
  label: '姿势与服装',
};

/**
 * Lays the id and the label over the looks: crop becomes its icon, Options, onImage and
 * applyLabel, with the id "crop" and the label of "image.crop". The labels are read while the
 * module loads.
 */
export const IMAGE_TOOLS: readonly ImageTool[] = [
  ...Object.entries(LOOKS).map(([id, looks]) => ({
    ...looks,
    id,
    label: requireMediaAction(`image.${id}`).label,
  })),
  REFERENCE_TOOL,
];

/**
 * Ids to be looked up among IMAGE_TOOLS, where a renamed key of LOOKS would no longer match.
 */
export const PINNED_IMAGE_TOOLS: readonly string[] = ['crop', 'erase', 'annotate', REFERENCE_TOOL.id];

/**
 * Takes a value of unknown type, since strict equality finds nothing for what is no tool's id;
 * callers have to handle undefined.
 */
export const imageTool = (id: unknown): ImageTool | undefined => IMAGE_TOOLS.find((tool) => tool.id === id);
