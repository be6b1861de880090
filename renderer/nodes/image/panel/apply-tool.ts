// The main button of the image tools: what it says, whether it may be pressed, and which settings it hands over.
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { normalizeImageGridReplacementSettings } from '../../../../config/contracts/media/image-grid-split.ts';
import {
  buildStoryboardPlan,
  storyboardSheetSize,
} from '../../../media-actions/storyboard/storyboard-plan.ts';

/** What the card knows about the open tool. */
export interface ToolState {
  tool: string;
  settings: JsonObject;
  /** Of the picture that is shown. */
  sourceAssetId: string;
  /** Also while another tool runs. */
  isBusy: boolean;
  isPreviewReady: boolean;
  isApplicable: boolean;
  isEditingOnImage: boolean;
  replacesCell: boolean;
  /** The chosen model decides how large a storyboard is. */
  hasOwnOutputSize: boolean;
  isRepairReady: boolean;
  isBindingVerified: boolean;
  canRefineEdge: boolean;
}

export const findsSubject = (tool: string): boolean => tool === 'remove-bg' || tool === 'layers';

/** `own` is what the tool itself calls it. */
export function applyLabel(state: ToolState, own?: string): string {
  const { tool, settings, replacesCell, canRefineEdge, isEditingOnImage } = state;
  if (replacesCell) return '替换并保存';
  if (canRefineEdge && settings.foregroundEdgeRefinement) return '细化当前边缘';
  if (findsSubject(tool) && settings.foregroundRefine === true) return '重新识别并细化';
  if (findsSubject(tool) && settings.foregroundCorrections) return '应用主体调整';
  if (own !== undefined) return own;
  return tool === 'erase' && isEditingOnImage ? '擦除' : '应用并生成';
}

const isHeldBack = ({ tool, isBusy, isPreviewReady, isApplicable, isRepairReady }: ToolState): boolean =>
  isBusy || !isPreviewReady || !isApplicable || (tool === 'panorama-repair' && !isRepairReady);

export function canApply(state: ToolState): boolean {
  const { tool, settings, sourceAssetId, isBindingVerified } = state;
  if (isHeldBack(state)) return false;
  if (!findsSubject(tool)) return true;
  const { foregroundCorrections: binding, foregroundSelection: selection } = settings;
  if ((binding || selection) && !isBindingVerified) return false;
  return !binding || objectOf(binding).sourceAssetId === sourceAssetId;
}

/** Nothing while they can't be run. */
export function appliedSettings(state: ToolState): JsonObject | undefined {
  const { tool, settings } = state;
  if (isHeldBack(state)) return undefined;
  try {
    if (state.replacesCell) return { ...normalizeImageGridReplacementSettings(settings, true) };
    if (tool === 'storyboard-grid' && !state.hasOwnOutputSize) {
      const { width, height } = storyboardSheetSize(buildStoryboardPlan(settings));
      return { ...settings, storyboardOutputWidth: width, storyboardOutputHeight: height };
    }
  } catch {
    return undefined;
  }
  if (tool !== 'erase' || !state.isEditingOnImage) return settings;
  const { prompt: _, ...withoutPrompt } = settings;
  return withoutPrompt;
}
