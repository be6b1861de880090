// What choosing a tool does to the node of a film.
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import { mediaEditorToolPatch } from '../../../media-actions/registry/media-action-patches.ts';

const ERASING = 'erase-subtitle';
const ERASE_MODES: Readonly<Record<string, string>> = {
  'region-repair': 'inpaint',
  [ERASING]: 'subtitle',
};

const ACTIONS: Readonly<Record<string, string>> = {
  'region-repair': ERASING,
  'crop-replace': ERASING,
  asr: 'subtitle-generate',
};

export const videoActionOfTool = (tool: string): string =>
  `video.${Object.hasOwn(ACTIONS, tool) ? ACTIONS[tool] : tool}`;

/** The tool whose panel is open, as the toolbar names it. */
export function activeVideoTool({ editorTool: tool, editorSettings }: NodeData): string | null {
  if (tool === 'asr') return 'subtitle-generate';
  const isRepair = tool === ERASING && editorSettings?.eraseMode === 'inpaint';
  return isRepair ? 'region-repair' : tool || null;
}

/** Opens the panel, or closes the one that is open. */
export function videoToolPatch(data: NodeData, tool: string): NodeData {
  const isOpen = activeVideoTool(data) === tool;
  if (!Object.hasOwn(ERASE_MODES, tool)) {
    return isOpen ? { editorTool: undefined } : mediaEditorToolPatch('video', data, tool);
  }
  if (isOpen) return { editorTool: undefined };
  const editorSettings = { ...data.editorSettings, eraseMode: ERASE_MODES[tool] };
  return { editorTool: ERASING, editorRecipeActionId: `video.${ERASING}`, editorSettings };
}

/** In seconds. */
const LAST_PICTURE = 0.04;

export interface Playhead {
  /** In seconds. */
  time?: number;
  duration?: number;
}

/** The picture in sight when the tool is pressed. */
export function frameSettings(settings: JsonObject, { time, duration }: Playhead): JsonObject {
  const stored = isFiniteNumber(settings.frameTime) ? settings.frameTime : 0;
  const frameTime = time ?? stored;
  const isLast = duration !== undefined && duration > 0 && frameTime >= duration;
  const { position: _, ...others } = settings;
  return { ...others, frameTime, ...(isLast && { position: 'last' }) };
}

/** A film that was played to its end has no picture there any more: the one before it is worked on. */
export const stillTime = ({ time = 0, duration = 0 }: Playhead): number =>
  duration > 0 ? Math.min(time, Math.max(0, duration - LAST_PICTURE)) : time;
