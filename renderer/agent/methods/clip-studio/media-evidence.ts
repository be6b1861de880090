// Which files a timeline needs, and what the host has seen of them.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isBoolean,
  isNonBlank,
  isNonEmptyText,
  isPositiveWhole,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { ReadabilityObservation } from '../../../../config/contracts/media/desktop-media.ts';
import { allClips, workingCopy } from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { hasExactKeys, isDenseList } from '../../../../config/contracts/values/plain-data.ts';
import { isPlainObject } from '../../../../config/contracts/values/plain-json.ts';
import { CLIP_NODE } from './timeline-edit.ts';

/**
 * Works out which file each clip of a timeline rests on and checks that a list of observations
 * covers just those files. `clipInputs` resolves clips through the media library and the cards,
 * `clipMediaInputs` gathers the distinct inputs of one clip card or of all, and
 * `checkMediaObservations` accepts an answer only if it matches that set one to one. The resulting
 * map is keyed by input, so the same strings must be used for asking and for looking up.
 */
export type MediaObservations = ReadonlyMap<string, ReadabilityObservation>;

const ASSET = 'asset:';
const CARD = 'node:';
const OBSERVATION = ['input', 'readable', 'path', 'bytes', 'reason'];

const isAsset = (value: unknown): value is string => isText(value) && value.startsWith(ASSET);

function mediaInput(entry: JsonObject, cards: ReadonlyMap<string, CanvasNode>): unknown {
  const { assetId, path } = entry;
  // An asset id goes before any path, first the entry's own and then, below, that of the card it
  // points to.
  if (isAsset(assetId)) return assetId;
  // `node:abc` leads to the card `abc`. Any other id, or a card that is gone, leaves only the
  // entry's own values to choose from.
  const card =
    isText(assetId) && assetId.startsWith(CARD) ? cards.get(assetId.slice(CARD.length)) : undefined;
  const { assetId: shown, finalVideoUrl, videoUrl, audioUrl, url } = objectOf(card?.data);
  if (isAsset(shown)) return shown;
  // The entry's id comes last, as a name for the media when there is no path or address at all.
  return [path, finalVideoUrl, videoUrl, audioUrl, url, assetId].find(isNonEmptyText);
}

/** What each clip of a timeline shows or sounds like. Captions and shapes need nothing. */
export function clipInputs(document: CanvasDocument, node: CanvasNode): ReadonlyMap<JsonObject, string> {
  const timeline = workingCopy(objectOf(node.data));
  const cards = nodesById(document);
  const inputs = new Map(timeline.mediaLibrary.map((entry) => [entry.id, mediaInput(entry, cards)]));
  // The keys are the clip objects themselves: a lookup needs the same object, not an equal one or
  // its id.
  return new Map(
    allClips(timeline).flatMap(({ clip }) => {
      const { mediaId, videoUrl, audioUrl } = clip;
      // The clip's own addresses count only where the library gives nothing. A clip with none of
      // the three is left out.
      const input = [inputs.get(mediaId), videoUrl, audioUrl].find(isNonBlank);
      return input === undefined ? [] : [[clip, input] as const];
    }),
  );
}

export function clipMediaInputs(document: CanvasDocument, nodeId?: string): string[] {
  const timelines = document.nodes.filter(
    ({ id, type }) => type === CLIP_NODE && (nodeId === undefined || id === nodeId),
  );
  // Clips that share a file, even across cards, ask for it once.
  return [...new Set(timelines.flatMap((node) => [...clipInputs(document, node).values()]))];
}

/** An answer about other files, or about some of them only, says nothing of a timeline. */
export function checkMediaObservations(
  document: CanvasDocument,
  nodeId: string | undefined,
  observations: unknown,
): MediaObservations {
  const require = (isSound: boolean, text: string) => {
    if (!isSound) {
      throw failure('INVALID_MEDIA_AUTHORITY_ACK', { text: `INVALID_MEDIA_AUTHORITY_ACK: ${text}` });
    }
  };
  const inputs = new Set(clipMediaInputs(document, nodeId));
  // Compared with the number of distinct files, not of clips: three clips of one file need one
  // observation.
  const isWhole = isDenseList(observations) && observations.length === inputs.size;
  require(isWhole, 'observation count mismatch');
  const found = new Map<string, ReadabilityObservation>();
  for (const [index, observation] of listOf(observations).entries()) {
    const name = `observations[${index}]`;
    require(isPlainObject(observation), name);
    const { input, readable, bytes } = objectOf(observation);
    // Each observation must be about a file that was asked for and not yet answered. Together with
    // the equal count, a repeated entry cannot hide a missing one.
    const isOwn =
      hasExactKeys(observation, OBSERVATION) &&
      isText(input) &&
      inputs.has(input) &&
      !found.has(input) &&
      isBoolean(readable);
    require(isOwn, `${name} identity`);
    // A file called readable must come with a positive size; one that is not readable needs none.
    require(readable !== true || isPositiveWhole(bytes), `${name} has no byte evidence`);
    found.set(String(input), observation as unknown as ReadabilityObservation);
  }
  require([...inputs].every((input) => found.has(input)), 'missing observation');
  return found;
}
