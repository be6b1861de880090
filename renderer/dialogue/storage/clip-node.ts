// A dialogue as nodes of the canvas: one for each line, with its words and its sound, and one for all of them together.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { marksOf } from '../../../config/canvas-model/kinds/node-marks.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { isScriptLine } from '../draft/monitor-text.ts';
import { AWAITED_SOUND, DIALOGUE_TITLE } from '../draft/whole-sound.ts';

/**
 * The new sound of one line. A line that has none is passed to clipNode as undefined and gets an
 * empty clip.
 */
export interface ClipSound {
  /**
   * Goes into the clip as audioDialogueTake, next to the id of the line, so the clip tells which
   * take it holds.
   */
  readonly key: string;
  readonly durationMs: number;
  /** As the project has it. */
  readonly asset: JsonObject & { readonly assetId: string };
}

const LONGEST_TITLE = 60;

export function clipNode(
  { roles }: AudioDialogueDraft,
  line: AudioDialogueLine,
  sound: ClipSound | undefined,
  id: string,
  before: CanvasNode | undefined,
): CanvasNode {
  const words = isScriptLine(line) ? { text: line.text } : {};
  const audioDialogueTake = { lineId: line.id, key: sound?.key ?? '' };
  // The clip has this very asset already, so its title, place and sound data stay, and just the
  // words and the take are renewed. In the other case the data is built anew, and of the old data
  // the marks alone are carried over.
  if (before && sound && currentProjectMediaAssetId(before) === sound.asset.assetId) {
    return { ...before, data: { ...before.data, ...words, audioDialogueTake } };
  }
  const role = roles.find((each) => each.id === line.roleId)?.name;
  // A role "Fox" with the text " Hi " gives "Fox：Hi". A role that isn't found or a blank text
  // drops out together with the separator.
  const title = [role, line.text.trim()].filter(Boolean).join('：').slice(0, LONGEST_TITLE);
  const marks = before && marksOf(before);
  const data = { ...marks, title, ...words, audioDialogueTake, ...(sound && soundData(sound)) };
  return soundNode(id, data, sound, before);
}

/** All lines as they are heard together. It has the sound of this script, or awaits it. */
export function wholeNode(
  audioDialogueDraft: AudioDialogueDraft,
  id: string,
  before: CanvasNode | undefined,
  hasSound: boolean,
): CanvasNode {
  // With a sound, audioDialogueMix isn't mentioned here, so the receipt in the earlier data
  // survives the spread below.
  const own = { audioDialogueDraft, ...(!hasSound && { audioDialogueMix: AWAITED_SOUND }) };
  if (before) return { ...before, data: { ...before.data, ...own } };
  // This geometry is made just for its size, which then replaces the one that soundNode gives.
  const { size } = newNodeGeometry('audio', undefined, { status: 'ready' });
  return { ...soundNode(id, { title: DIALOGUE_TITLE, text: '', ...own }, undefined, undefined), size };
}

function soundNode(
  id: string,
  data: JsonObject,
  sound: ClipSound | undefined,
  before: CanvasNode | undefined,
): CanvasNode {
  // A node without an earlier one has no place of its own yet; withDialogueGroup places those that
  // it adds.
  const node = newNodeGeometry('audio', before?.position, data, { id });
  const { assetId } = sound?.asset ?? {};
  return {
    ...node,
    ...(before?.positionsByMode && { positionsByMode: before.positionsByMode }),
    ...(assetId && { assetId, isEmpty: false, meta: { webAssetKey: assetId, sourceAssetId: assetId } }),
  };
}

function soundData({ durationMs, asset }: ClipSound): JsonObject {
  const { assetId, artifactPath, url } = asset;
  // Milliseconds become seconds: 2500 gives 2.5.
  return {
    assetId,
    assetSourceId: assetId,
    path: artifactPath,
    artifactPath,
    url,
    audioUrl: url,
    available: true,
    status: 'ready',
    progress: 100,
    duration: durationMs / 1000,
  };
}
