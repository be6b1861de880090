// The agent looks at media of the project, and reads how they are made: which models are chosen, which tools there are, and which
// files the project has.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { namedOn } from '../../../../config/canvas-model/document/words-of-others.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  type JsonObject,
  objectOf,
  pick,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { MEDIA_ACTIONS } from '../../../../config/contracts/media/media-actions.ts';
import { wholeInspection } from '../../../../config/contracts/media/media-inspection.ts';
import type { MediaRouteMap } from '../../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import {
  between,
  closed,
  list,
  optional,
  textUpTo,
  wholeBetween,
} from '../../../../config/contracts/schema.ts';
import {
  mediaKindOfNode,
  nodeOwnMediaRoute,
  resolveNodeMediaRoute,
} from '../../../model-routes/media-routes.ts';
import { currentMediaModelRoutes } from '../../../settings/chosen-media-routes.ts';
import { rememberMediaInspection } from '../../answers/inspection-memory.ts';
import { mediaKindOf } from '../../answers/media-links.ts';
import type { MethodCall } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { reading } from '../method-rows.ts';
import { refuse } from './planned-card.ts';

/**
 * Caps each of the two asset lists. The cards of the canvas are not capped.
 */
const MAX_LISTED = 120;
/**
 * Longest side asked for when a call of media.inspect names no maxDim.
 */
const SIDE = 1024;
const KINDS: readonly unknown[] = ['image', 'video', 'audio'];
/**
 * Undefined is among them, so a record that has no status isn't held back for that.
 */
const USABLE: readonly unknown[] = [undefined, 'ready', 'saved', 'succeeded', 'completed'];
const SHAPE = ['width', 'height', 'duration'] as const;

type Assets = Readonly<Record<string, JsonObject>>;
type IsNamed = ReturnType<typeof namedOn>;

/**
 * A record without updatedAt counts as 0 and goes to the end; equal ones keep their order, as the
 * sort is stable.
 */
const newestFirst = (one: JsonObject, other: JsonObject) =>
  Number(other.updatedAt ?? 0) - Number(one.updatedAt ?? 0);
/**
 * Data of a card may hold anything under these names, so a width kept as text or as NaN is left
 * out rather than told.
 */
const numbersIn = (record: object): JsonObject =>
  Object.fromEntries(
    Object.entries(pick(record as JsonObject, SHAPE)).filter(([, value]) => isFiniteNumber(value)),
  );

/** What the project has to show, the newest first. */
function registeredArtifactSummary(
  assets: Assets,
  hidden: ReadonlySet<string>,
  isNamed: IsNamed,
): JsonObject[] {
  return Object.entries(assets)
    .filter(([id, asset]) => {
      // The key stands in for a missing assetId, so only a record that names a different one
      // counts as somebody else's below.
      const {
        assetId = id,
        artifactPath,
        available,
        tombstoned,
        hidden: isHidden,
        deletedAt,
        status,
      } = asset;
      const isOwn = id.startsWith('asset:') && assetId === id && !hidden.has(id);
      // Availability has to be stated: undefined is not enough here, though registeredAssets lists
      // such a record.
      const isThere = isNonEmptyText(artifactPath) && available === true && !deletedAt;
      return isOwn && isThere && !tombstoned && !isHidden && USABLE.includes(status);
    })
    .sort(([, one], [, other]) => newestFirst(one, other))
    .flatMap(([assetId, asset]) => {
      const { label, name, filename, mimeType, kind: own } = asset;
      const named = [label, name, filename].find(isNonEmptyText) ?? '';
      const type = /^(image|video|audio)\//.exec(String(mimeType))?.[1];
      // The file name decides first, then the MIME type, then the record's own kind. A record of
      // kind "file" named "song.mp3" thus counts as audio.
      const kind = mediaKindOf(named) ?? type ?? (KINDS.includes(own) ? own : undefined);
      // The name helps to find the kind in any case, but it is told only where isNamed allows it,
      // since others may have chosen its words.
      const told = { ...(isNamed(asset) && { name: named }), mimeType, kind };
      // All accepted states are told as "ready", and a record whose kind can't be found is
      // dropped.
      return kind ? [{ assetId, ...told, available: true, status: 'ready' }] : [];
    });
}

/**
 * Wider than the summary above: it also lists what is running, not available or hidden on the
 * canvas, and says which cards use it. It goes by the recorded kind alone, so a sound recorded as
 * "file" is missing here.
 */
function registeredAssets(assets: Assets, { nodes }: CanvasDocument, isNamed: IsNamed): JsonObject[] {
  const linked = new Map<unknown, string[]>();
  for (const { id, data } of nodes) {
    const { assetId } = data;
    // Cards that share one asset are gathered under it: with cards "a" and "b" on the same
    // picture, its entry is ["a", "b"].
    if (assetId) linked.set(assetId, [...(linked.get(assetId) ?? []), id]);
  }
  // A card's own number may be anybody's words as well, and on other canvases it is of no use.
  const isToldHere = ([id, asset]: [string, JsonObject]) => id.startsWith('asset:') || isNamed(asset);
  return Object.entries(assets)
    .filter(([, { kind, tombstoned, hidden }]) => KINDS.includes(kind) && !tombstoned && !hidden)
    .filter(isToldHere)
    .sort(([, one], [, other]) => newestFirst(one, other))
    .map(([assetId, asset]) => ({
      assetId,
      ...pick(asset, ['kind', 'available', ...SHAPE, ...(isNamed(asset) ? ['label', 'provenance'] : [])]),
      linkedNodeIds: linked.get(assetId) ?? [],
    }));
}

/**
 * Reads nothing by itself: everything comes in as arguments, so the same input gives the same
 * snapshot. One isNamed, made from the document, serves both lists, so that an asset's name is
 * never told in one and held back in the other.
 */
export function mediaStatusSnapshot(
  document: CanvasDocument,
  assets: Assets | undefined,
  projectId?: string,
  lastUsed: MediaRouteMap = {},
): JsonObject {
  const settings = objectOf(document.settings);
  const routes = objectOf(settings.mediaRoutes);
  const hidden = new Set((document.hiddenAssetIds ?? []) as readonly string[]);
  const isNamed = namedOn(document);
  const artifacts = registeredArtifactSummary(assets ?? {}, hidden, isNamed);
  const registered = registeredAssets(assets ?? {}, document, isNamed);
  // Counts are taken before the lists are cut: 121 artifacts give a count of 121, the truncated
  // flag and 120 entries. assetAuthority keeps an empty project apart from one whose records
  // couldn't be had, as both have empty lists.
  return {
    ...(projectId && { projectId }),
    routes,
    defaultRoutes: routes,
    nodeDefaultRoutes: lastUsed,
    actions: MEDIA_ACTIONS.map(({ id, kind, operation, label }) => ({ id, kind, operation, label })),
    assetAuthority: assets ? 'project-read-models' : 'unavailable',
    registeredArtifactCount: artifacts.length,
    registeredArtifactsTruncated: artifacts.length > MAX_LISTED,
    registeredArtifacts: artifacts.slice(0, MAX_LISTED),
    registeredAssetCount: registered.length,
    registeredAssetsTruncated: registered.length > MAX_LISTED,
    registeredAssets: registered.slice(0, MAX_LISTED),
    nodes: document.nodes
      .filter((node) => mediaKindOfNode(node))
      .map((node) => {
        const { status = 'idle', assetId, provenance } = dataOf(node);
        const effectiveRoute = resolveNodeMediaRoute(node, settings, undefined, lastUsed);
        // A card's own route comes first. "inherited" means that one was found elsewhere, in the
        // document's settings or among those last used; "unconfigured" means that nothing was
        // found.
        const routeSource = nodeOwnMediaRoute(node) ? 'node' : effectiveRoute ? 'inherited' : 'unconfigured';
        const { id, type } = node;
        const facts = { id, type, status, assetId, effectiveRoute, routeSource, provenance };
        // Absent members are removed and not told as undefined, so a card without a route has no
        // effectiveRoute key.
        return { ...withoutAbsent(facts), ...numbersIn(node.data) };
      }),
  };
}

/**
 * When the backend gives no read models, assets stay undefined and the snapshot says "unavailable"
 * instead of failing.
 */
async function status({ place: { projectId }, backend }: MethodCall, document: CanvasDocument) {
  const models = await backend.projectReadModels({ projectId });
  return mediaStatusSnapshot(document, models?.assets, projectId, currentMediaModelRoutes()?.lastUsed);
}

/** What a card shows. */
async function shownAsset(nodeId: string, call: MethodCall): Promise<string | undefined> {
  // Looks at the canvas as it is now. A card that is missing throws, while one that shows nothing
  // gives undefined, which the caller turns into a refusal of its own.
  const node = nodesById((await openCanvas(call)).document).get(nodeId);
  if (!node) throw failure('MEDIA_SOURCE_NODE_NOT_FOUND');
  return currentProjectMediaAssetId(node);
}

const PERCENT = between(0, 100);

export const MEDIA_READS = [
  reading({
    method: 'media.inspect',
    description:
      'Look at a picture, or at frames of a film, of the project: you get to see their pixels. Name the card by nodeId, or the assetId. times are seconds of a film; region is a part in percent, shown larger. Use it to check what was made before you say what it shows.',
    parameters: {
      nodeId: optional(textUpTo(240, 1)),
      assetId: optional(textUpTo(240, 1)),
      times: optional(list(between(0, 86_400), 1, 8)),
      region: optional(closed({ x: PERCENT, y: PERCENT, width: PERCENT, height: PERCENT })),
      maxDim: optional(wholeBetween(128, 1536)),
    },
    async read({ nodeId, assetId: named, ...look }, call) {
      // nodeId wins if both are named. When that card shows nothing, the assetId is not tried in
      // its place, so the agent can't take another picture for the one on the card.
      const assetId = nodeId === undefined ? named : await shownAsset(nodeId, call);
      if (!assetId) throw refuse('name a nodeId that shows media, or an assetId');
      const { projectId } = call.place;
      // Later members win: a maxDim in the call replaces the default, while the project and the
      // asset settled here can't be replaced by anything in the call.
      const report: unknown = await call.backend.mediaInspect({ maxDim: SIDE, ...look, projectId, assetId });
      return rememberMediaInspection(wholeInspection(report, assetId));
    },
  }),
  reading({
    method: 'media.status',
    description:
      'Read how media are made here: the chosen models, the tools, the media of the project, and the model of each card.',
    // Takes no parameters into account; the canvas is opened first, and the records of the project
    // are read after it.
    read: async (_, call) => status(call, (await openCanvas(call)).document),
  }),
];
