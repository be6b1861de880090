// The one sound of a finished dialogue: an audio node in its group, which keeps the script that it was made of.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { AudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

/** Without an asset it awaits its sound: what it shows until then is that of an earlier script. */
export const AWAITED_SOUND = Object.freeze({ takes: Object.freeze([]) });
export const DIALOGUE_TITLE = '多人配音';

const idsOf = (list: unknown): string[] => listOf(list).map((each) => textOf(objectOf(each).id));

/** Not that of another dialogue that was put into the group, and none in which somebody put another sound. */
export function wholeSoundOf(
  members: readonly CanvasNode[],
  scripts: readonly (AudioDialogueDraft | undefined)[],
): CanvasNode | undefined {
  const lines = new Set(scripts.flatMap((script) => idsOf(script?.lines)));
  const sounds = members.filter((node) => {
    const { audioDialogueMix, audioDialogueDraft } = dataOf(node);
    if (node.type !== 'audio' || !audioDialogueMix) return false;
    const { assetId, takes } = audioDialogueMix;
    const isUntouched = assetId === undefined || assetId === currentProjectMediaAssetId(node);
    const spoken = [...idsOf(takes), ...idsOf(objectOf(audioDialogueDraft).lines)];
    return isUntouched && spoken.some((id) => lines.has(id));
  });
  // A copy says the same of itself, and others are linked to the original.
  const isCopy = ({ meta }: CanvasNode) => sounds.some(({ id }) => id === meta?.cloneOf);
  return sounds.find((node) => !isCopy(node)) ?? sounds[0];
}

export const awaitsSound = (node: CanvasNode): boolean =>
  dataOf(node).audioDialogueMix?.assetId === undefined;

/** Whether the whole sound, where there is one, is that of the script. */
export function isWholeSoundOf(
  members: readonly CanvasNode[],
  script: AudioDialogueDraft | undefined,
): boolean {
  const whole = wholeSoundOf(members, [script]);
  if (!whole) return true;
  return !awaitsSound(whole) && equalJson(dataOf(whole).audioDialogueDraft, script);
}
