// The nodes that an import puts on the canvas or fills, and the edges that say what their media was made from.
import { randomUUID } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import {
  findPlaceOfResult,
  placeInGroupOf,
  rectsInMode,
} from '../../../config/canvas-model/geometry/node-placement.ts';
import { computeNodeSize } from '../../../config/canvas-model/geometry/node-sizing.ts';
import {
  AUDIO_RECIPE_FIELDS,
  audioGenerationRecipeData,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { isNamedByWords } from '../../../config/canvas-model/kinds/result-name.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { inferAssetKind } from '../../assets/media-types.ts';
import type { CheckedItem } from './import-items.ts';
import { mediaNodeData } from './media-node-data.ts';
import { isPreservedOutput } from './recovered-audio.ts';

const AUDIO_SIZE: Size = { width: 360, height: 260 };
const OTHER_SIZE: Size = { width: 340, height: 280 };

/** In the order of the items; what only attaches has no node. What is made from a member of a group joins it. */
export function importedNodes(document: CanvasDocument, items: readonly CheckedItem[]): CanvasNode[] {
  // Grows by each new node while document stays as it was passed, so a later result of the same
  // import is placed among the earlier ones and not on top of them.
  let sofar = document;
  const mode = canvasModeOf(document);
  return items
    .filter(({ item }) => !item.attachOnly)
    .map((checked) => {
      // A filled node keeps the id, position and size it has on the canvas, so it skips the
      // placing below and is not added to sofar.
      if (checked.replaced) return filledNode(checked, checked.replaced);
      const size = sizeOf(checked);
      const { position: anchor = { x: 0, y: 0 }, sourceNodeId } = checked.item;
      // Looked up in the canvas as it was before the import. A source that is itself made by this
      // import isn't found here: its result still gets a place of its own, but joins no group.
      const source = sourceNodeId === undefined ? undefined : nodesById(document).get(sourceNodeId);
      const inGroup = source && placeInGroupOf(sofar, source, size);
      // Without a source the anchor is taken as it is, even where another node lies, and a missing
      // position means 0, 0. With a source the anchor is only where the search for a place begins.
      const position =
        sourceNodeId === undefined ? anchor : findPlaceOfResult(anchor, size, rectsInMode(sofar, mode));
      // The fields for the group come last, so they win over those of the new node. Without a
      // group nothing is spread.
      const node = { ...newNode(checked, position, size), ...inGroup };
      sofar = { ...sofar, nodes: [...sofar.nodes, node] };
      return node;
    });
}

/**
 * An item gives one edge or none: a file that only attaches has no node to point to, and a node
 * that is its own source would get a loop. Of three items, a made from s, b without a source and c
 * made from c, only the edge from s to a comes out.
 */
export function derivationEdges(items: readonly CheckedItem[]): CanvasEdge[] {
  return items.flatMap(({ item: { attachOnly, sourceNodeId, nodeId } }) =>
    attachOnly || sourceNodeId === undefined || sourceNodeId === nodeId
      ? []
      : {
          id: randomUUID(),
          sourceNodeId,
          sourcePortId: 'canvas-source',
          targetNodeId: nodeId,
          targetPortId: 'canvas-target',
          dataType: 'asset',
          semanticType: 'derivation',
          purpose: 'provenance' as const,
          animated: false,
        },
  );
}

export const kindOfContent = ({ item, mimeType, target }: CheckedItem): string =>
  inferAssetKind(item.kind, mimeType, target);

function sizeOf({ item, metadata }: CheckedItem): Size {
  // A given size counts only with both numbers: { width: 300 } alone falls through to the rules
  // below.
  if (isObject(item.size) && isFiniteNumber(item.size.width) && isFiniteNumber(item.size.height))
    return item.size;
  const isPicture = item.kind === 'image' || item.kind === 'video';
  // Only a picture or film that was made from another node takes its size from its measurements.
  // An image without a source gets 340 by 280, whatever its pixels.
  const ofMedia =
    item.sourceNodeId !== undefined && isPicture && computeNodeSize(metadata.width, metadata.height);
  return ofMedia || (item.kind === 'audio' ? AUDIO_SIZE : OTHER_SIZE);
}

function newNode(checked: CheckedItem, position: Point, size: Size): CanvasNode {
  const { item, assetId } = checked;
  // Position and size are copied number by number, because several nodes may be given the same
  // AUDIO_SIZE or OTHER_SIZE object.
  return {
    id: item.nodeId,
    type: item.kind,
    assetId,
    isEmpty: false,
    position: { x: position.x, y: position.y },
    positionsByMode: {},
    size: { width: size.width, height: size.height },
    data: contentData(checked, {}),
    meta: metaOf(checked, {}),
  };
}

/** A name that somebody gave the node stays. */
function filledNode(checked: CheckedItem, node: CanvasNode): CanvasNode {
  // What had gone wrong is over: the media is there.
  const { generationFailure: _, errorMessage: __, errorReason: ___, ...before } = objectOf(node.data);
  // A bound clip keeps its former title and takes the metadata in one nested member. Other content
  // spreads its metadata over the former data, title included, which is why the old title has to
  // be put back last. An empty title, or one for which isNamedByWords holds, gives way to the new
  // one.
  const data = checked.item.bindGeneratedClip
    ? clipData(checked, before)
    : {
        ...before,
        ...contentData(checked, before),
        ...(textOf(before.title) && !isNamedByWords(node) && { title: before.title }),
      };
  return {
    ...node,
    assetId: checked.assetId,
    isEmpty: false,
    data,
    meta: metaOf(checked, objectOf(node.meta)),
  };
}

function metaOf({ assetId, cloneOf, isNew, metadata }: CheckedItem, before: JsonObject): JsonObject {
  // What the node's meta held before survives unless it is named here: an import without
  // provenance leaves the former one in place, and cloneOf is written only for an asset that is
  // not new.
  return {
    ...before,
    webAssetKey: assetId,
    sourceAssetId: assetId,
    ...(!isNew && cloneOf !== undefined && { cloneOf }),
    ...(metadata.provenance !== undefined && { provenance: metadata.provenance }),
  };
}

function contentData(checked: CheckedItem, before: JsonObject): JsonObject {
  const { assetId, target, label } = checked;
  const url = pathToFileURL(target).href;
  // A copy of its own, since the recipe fields may be deleted from it below and the checked item
  // must keep its metadata.
  const extra = structuredClone(checked.metadata);
  if (checked.item.kind === 'audio' && isPreservedOutput(extra))
    for (const field of AUDIO_RECIPE_FIELDS) delete extra[field];
  const recipe = checked.item.kind === 'audio' ? audioGenerationRecipeData(extra.generationRecipe) : {};
  const { width, height, duration } = extra;
  // Inferred from the declared kind, the MIME type and the path, and it picks the media fields.
  // The recipe above goes by the declared kind alone.
  const kind = kindOfContent(checked);
  // Later members win: metadata over the fixed fields, the recipe over the metadata, then the
  // media fields, and for audio the spoken text over all of them.
  return {
    title: label,
    path: target,
    artifactPath: target,
    assetId,
    assetSourceId: assetId,
    url,
    available: true,
    ...extra,
    ...recipe,
    ...mediaNodeData(kind, { assetId, url, width, height, duration }, before),
    ...(kind === 'audio' && spokenText(extra, recipe, before)),
  };
}

function spokenText(extra: JsonObject, recipe: JsonObject, before: JsonObject): JsonObject {
  // Matters only when neither the recipe nor the node names a voice. Any of these signs then
  // leaves the voice empty, where plain imported audio would get the default narrator.
  const isVoiceUnknown = recipe.sourceNodeId || extra.generationParametersUnknown || before.speakerVoicePath;
  // The recipe comes first, then the node's former data, then a default. Only null and undefined
  // fall through, so a recipe pitch of 0 wins over a former pitch of 2.
  return {
    text: recipe.text ?? before.text ?? '',
    speakerVoice: recipe.speakerVoice ?? before.speakerVoice ?? (isVoiceUnknown ? '' : 'female_narrator'),
    speed: recipe.speed ?? before.speed ?? 1,
    pitch: recipe.pitch ?? before.pitch ?? 0,
  };
}

function clipData({ assetId, target, metadata }: CheckedItem, before: JsonObject): JsonObject {
  const url = pathToFileURL(target).href;
  // Lineage and provenance are set even when the metadata has none, so those of an earlier clip
  // don't remain. The duration is different: without a finite number the former one stays.
  return {
    ...before,
    assetId,
    assetSourceId: assetId,
    path: target,
    artifactPath: target,
    url,
    videoUrl: url,
    available: true,
    // A card that nobody looks at doesn't measure its film.
    ...(isFiniteNumber(metadata.duration) && { duration: metadata.duration }),
    generatedMediaMetadata: structuredClone(metadata),
    lineage: metadata.lineage,
    provenance: metadata.provenance,
    status: 'completed',
    progress: 100,
  };
}
