// A dialogue as nodes of the canvas: one for each line, with its words and its sound, and one for all of them together.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { AudioDialogueTake } from '../../../config/contracts/media/audio-dialogue.ts';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { isScriptLine } from '../draft/monitor-text.ts';

export interface StoredSound {
  readonly durationMs: number;
  /** As the project has it. */
  readonly asset: JsonObject & { readonly assetId: string };
}

export interface ClipSound extends StoredSound {
  readonly key: string;
}

export interface WholeSound extends StoredSound {
  /** Where each line lies in it. */
  readonly takes: readonly AudioDialogueTake[];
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
  if (before && sound && currentProjectMediaAssetId(before) === sound.asset.assetId) {
    return { ...before, data: { ...before.data, ...words, audioDialogueTake } };
  }
  const role = roles.find((each) => each.id === line.roleId)?.name;
  const title = [role, line.text.trim()].filter(Boolean).join('：').slice(0, LONGEST_TITLE);
  const data = { title, ...words, audioDialogueTake, ...(sound && soundData(sound)) };
  return soundNode(id, data, sound, before);
}

/** All lines as they are heard together. */
export function wholeNode(
  { takes, ...sound }: WholeSound,
  id: string,
  before: CanvasNode | undefined,
): CanvasNode {
  const { assetId } = sound.asset;
  if (before && currentProjectMediaAssetId(before) === assetId) return before;
  const title = textOf(before?.data.title) || '多人配音';
  const data = { title, audioDialogueMix: { takes, assetId }, ...soundData(sound) };
  return soundNode(id, data, sound, before);
}

function soundNode(
  id: string,
  data: JsonObject,
  sound: StoredSound | undefined,
  before: CanvasNode | undefined,
): CanvasNode {
  const node = newNodeGeometry('audio', before?.position, data, { id });
  const { assetId } = sound?.asset ?? {};
  return {
    ...node,
    ...(before?.positionsByMode && { positionsByMode: before.positionsByMode }),
    ...(assetId && { assetId, isEmpty: false, meta: { webAssetKey: assetId, sourceAssetId: assetId } }),
  };
}

function soundData({ durationMs, asset }: StoredSound): JsonObject {
  const { assetId, artifactPath, url } = asset;
  return {
    ...{ assetId, assetSourceId: assetId, path: artifactPath, artifactPath, url, audioUrl: url },
    ...{ available: true, status: 'ready', progress: 100, duration: durationMs / 1000 },
  };
}
