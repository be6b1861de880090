// The tools of a picture: each is the edit "image.<its id>".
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
  Stamp,
  SunMedium,
  WandSparkles,
} from 'lucide-react';
import { mediaActionSpec } from '../../../../config/contracts/media/media-actions.ts';
import type { NodeToolbarTool } from '../../toolbar/node-tools.ts';

/**
 * The order of the keys matters: Object.entries hands them on as they stand here, so it becomes
 * the order of IMAGE_TOOLS.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  crop: Crop,
  rotate: RotateCw,
  flip: FlipHorizontal2,
  'color-adjust': Blend,
  watermark: Stamp,
  'grid-split': Grid3x3,
  'convert-format': FileOutput,
  erase: Eraser,
  annotate: Paintbrush,
  'remove-bg': Scissors,
  layers: Layers,
  redraw: WandSparkles,
  outpaint: Expand,
  enhance: Sparkles,
  relight: SunMedium,
  'multi-angle': Orbit,
  panorama: Globe,
  'panorama-repair': ScanEye,
  'storyboard-grid': LayoutGrid,
};

/** Makes a new picture in place of changing this one. */
export const REFERENCE_TOOL: NodeToolbarTool = { id: 'pose', icon: PersonStanding, label: '姿势与服装' };

/**
 * Built once, as the module loads. An icon whose edit mediaActionSpec doesn't find gives an empty
 * list, which flatMap drops, so no tool is left without a label. REFERENCE_TOOL takes its label
 * from no edit and is added last.
 */
export const IMAGE_TOOLS: readonly NodeToolbarTool[] = [
  ...Object.entries(ICONS).flatMap(([id, icon]) => {
    const spec = mediaActionSpec(`image.${id}`);
    return spec ? [{ id, icon, label: spec.label }] : [];
  }),
  REFERENCE_TOOL,
];

/**
 * Holds ids, not tools, so each has to match an id in IMAGE_TOOLS.
 */
export const PINNED_IMAGE_TOOLS: readonly string[] = ['erase', 'annotate', REFERENCE_TOOL.id];

/**
 * Strict equality lets id be anything: what is no tool's id, null included, gives undefined.
 */
export const imageTool = (id: unknown): NodeToolbarTool | undefined =>
  IMAGE_TOOLS.find((tool) => tool.id === id);
