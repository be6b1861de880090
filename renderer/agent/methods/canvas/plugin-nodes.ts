// An agent puts a plug-in on the canvas, linked with the cards that it is to work with; the clip editor takes their media in.

import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { besideAllNodes, placeDerived } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { findBuiltinPluginManifest } from '../../../../config/canvas-model/kinds/builtin-plugins.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { readPluginNodeState } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument, Point } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { type JsonObject, listOf } from '../../../../config/contracts/json-values.ts';
import {
  type PluginClipTrim,
  validPluginClipTrim,
} from '../../../../config/contracts/media/plugin-clip-trim.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import { allClips, workingCopy } from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import {
  closed,
  described,
  list,
  number,
  optional,
  type RecordOf,
  text,
} from '../../../../config/contracts/schema.ts';
import { type AgentMethod, invalidParam, type MethodCall } from '../agent-method.ts';
import {
  CLIP_PLUGIN,
  clipCardIn,
  clipCardsIn,
  readMethodAuthorityDocument,
} from '../clip-studio/clip-card.ts';
import { timelineView } from '../clip-studio/timeline-reads.ts';
import { cardRequired } from '../editor-calls.ts';
import { ownMethod } from '../method-rows.ts';
import { POSITION } from '../parameter-schemas.ts';
import { hashOf, openCanvas, requireUnlocked } from './canvas-write.ts';

/**
 * Sent to the backend as it is, with a position added where none was given. At most one of
 * `targetNodeId` and `isOwnFilm` is set; both are missing for other plug-ins and for a clip editor
 * without sources.
 */
interface PluginPlacement {
  pluginId: string;
  sourceNodeIds: string[];
  /** The clip editor whose film the sources go into. */
  targetNodeId?: string;
  /** They become one of their own: what has been cut already isn't touched. */
  isOwnFilm?: true;
  /**
   * Only there with the clip editor and a single source.
   */
  trim?: PluginClipTrim;
  position?: Point;
}

/**
 * Two to 81 letters, digits or hyphens, the first not a hyphen: "3d-director-stage" passes, "a"
 * doesn't.
 */
const PLUGIN_ID = /^[a-z0-9][a-z0-9-]{1,80}$/i;
const CLIP_EDITOR = 'clip-studio';
const MAX_SOURCES = 20;
const TRIM_RULE =
  'trim: it takes a part of a single source of "clip-studio", from start to a later end; leave it out for several, and trim their clips afterwards';
const TARGET_RULE = 'surfaceNodeId: it names a clip editor that sourceNodeIds are added to';
/**
 * For plug-ins whose size no built-in manifest tells.
 */
const SIZE = { width: 350, height: 400 };

const PARAMETERS = {
  pluginId: text,
  sourceNodeIds: optional(list(text, 0, MAX_SOURCES)),
  trim: optional(closed({ start: number, end: number })),
  position: optional(POSITION),
  surfaceNodeId: described(
    optional(text),
    'The clip editor that is there already whose film the sources are added to, where the user means that film. Without it they become a film of their own.',
  ),
};
/**
 * Derived from the schema, so a parameter added there shows up here by itself.
 */
type Wanted = RecordOf<typeof PARAMETERS>;

/**
 * Writes nothing and reads only the document it gets, so the preview and the real call refuse the
 * same things. What it throws names the parameter to change.
 */
export function checkPluginInstantiateParams(document: CanvasDocument, params: Wanted): PluginPlacement {
  const { sourceNodeIds = [], position, trim, surfaceNodeId } = params;
  // Both "plugin:clip-studio" and "clip-studio" are taken.
  const pluginId = params.pluginId.replace(/^plugin:/, '');
  if (!PLUGIN_ID.test(pluginId)) throw invalidParam('pluginId');
  const known = nodesById(document);
  const strange = sourceNodeIds.filter((id) => !known.has(id));
  if (strange.length > 0) throw invalidParam(`sourceNodeIds: there is no card ${strange.join(', ')}`);
  // Each source once, in the order of its first mention: fox, owl, fox becomes fox, owl. Fox named
  // twice counts as a single source, so it may still have a trim.
  const sources = [...new Set(sourceNodeIds)];
  const isTrim = pluginId === CLIP_EDITOR && validPluginClipTrim(trim, sources.length);
  if (trim !== undefined && !isTrim) throw invalidParam(TRIM_RULE);
  const isFilm = pluginId === CLIP_EDITOR && sources.length > 0;
  if (surfaceNodeId !== undefined && !isFilm) throw invalidParam(TARGET_RULE);
  // Keys without a value are left out rather than set to undefined. `instantiatePluginNode`
  // spreads this over a computed position, which an undefined one would wipe out.
  return {
    pluginId,
    sourceNodeIds: sources,
    ...(isFilm && filmFor(document, sources, surfaceNodeId)),
    ...(trim && { trim }),
    ...(position && { position }),
  };
}

/** An editor without a film is as good as another one. */
function filmFor(
  document: CanvasDocument,
  sources: readonly string[],
  surfaceNodeId: string | undefined,
): Pick<PluginPlacement, 'targetNodeId' | 'isOwnFilm'> {
  const known = nodesById(document);
  // Each id is known to be on the canvas here, as the caller has refused strange ones before.
  const empty = sources.filter((id) => !currentProjectMediaAssetId(known.get(id)!));
  if (empty.length > 0) {
    throw invalidParam(`sourceNodeIds: there is no picture, film or sound yet on ${empty.join(', ')}`);
  }
  const cards = clipCardsIn(document);
  if (surfaceNodeId === undefined) {
    // The first editor without media and clips is filled. If each one has a film already, the
    // sources get an editor of their own, and no finished film grows unasked.
    const free = cards.find((card) => isEmptyFilm(readPluginNodeState(card, CLIP_EDITOR) ?? {}));
    return free ? { targetNodeId: free.id } : { isOwnFilm: true };
  }
  // A named editor is taken even if it has a film. An id that isn't a clip editor is refused with
  // the editors that could be named.
  const card = clipCardIn(document, surfaceNodeId);
  if (!card) throw cardRequired(cards, CLIP_PLUGIN);
  return { targetNodeId: card.id };
}

/**
 * Both have to be empty: media gathered in the library are work begun, even with no clip on the
 * timeline yet.
 */
const isEmptyFilm = (state: JsonObject): boolean =>
  listOf(state.mediaLibrary).length === 0 && allClips(workingCopy(state)).length === 0;

/** Beside what it works with. */
function freePlace(document: CanvasDocument, { pluginId, sourceNodeIds }: PluginPlacement): Point {
  // The last source counts: for fox and owl the place is sought from owl. Without sources the card
  // goes beside everything on the canvas.
  const size = findBuiltinPluginManifest(pluginId)?.size ?? SIZE;
  const source = nodesById(document).get(sourceNodeIds.at(-1) ?? '');
  return source ? placeDerived(document, source, size) : besideAllNodes(document, size);
}

export async function instantiatePluginNode(params: Wanted, call: MethodCall) {
  const { projectId, canvasId } = call.place;
  const { pluginInstantiate } = call.backend;
  const open = () => openCanvas(call);
  const answer = await onNewest(
    open,
    async ({ document, revision: expectedRevision }) => {
      // Lock, parameters, place, revision and hash all come from the one document handed in.
      // Anything kept from an earlier reading could send a basis that doesn't fit what was
      // checked.
      requireUnlocked(document);
      const wanted = checkPluginInstantiateParams(document, params);
      // The order matters: a position that was given overrides the computed one.
      const placement = { position: freePlace(document, wanted), ...wanted };
      const basis = { expectedRevision, expectedDocumentHash: await hashOf(document, call) };
      const { actionId } = call;
      return pluginInstantiate({ projectId, canvasId, actionId, ...basis, ...placement });
    },
    call.signal,
  );
  // Turns a refusal that came back as an answer into a thrown failure with the same code, so
  // callers only go on with a success.
  if (!answer.ok) throw failure(failureOf(answer).code);
  return answer;
}

/** Whoever puts media onto a timeline is about to cut them. */
async function clipsIn(
  surfaceNodeId: unknown,
  { documentHash: _, ...call }: MethodCall,
): Promise<JsonObject> {
  // Reads the canvas again after the write, and without the `documentHash` of the call: a hash
  // from before the new card no longer fits this canvas.
  const { document } = await readMethodAuthorityDocument({ surfaceNodeId }, call);
  const { clips = [] } = timelineView(document, { view: 'clips' });
  return { clips };
}

export const PLUGIN_NODE_METHODS: readonly AgentMethod[] = [
  ownMethod({
    method: 'plugin.instantiate',
    description:
      'Put an editor on the canvas as a card, linked with the cards that it works with. pluginId: "clip-studio" cuts films and sounds, "3d-director-stage" sets 3D scenes, others are plug-ins of the user. Sources for "clip-studio" are put behind each other as a new film, and the answer names its clips and its nodeId, which project.edit and project.export take as surfaceNodeId; trim {start, end} in seconds takes a part of a single one.',
    parameters: closed(PARAMETERS),
    // Runs the same checks as the real call but sends nothing to the backend. A position shows up
    // only if one was given, as the free place is sought later.
    async preview(params, call) {
      const { document } = await openCanvas(call);
      requireUnlocked(document);
      const placement = checkPluginInstantiateParams(document, params);
      return {
        data: { status: 'validation_only', ...placement },
        documentHash: await hashOf(document, call),
      };
    },
    async execute(params, call) {
      // The document and the canvas update are dropped, so the agent gets the facts about its card
      // and not a whole canvas.
      const {
        document: _,
        canvasUpdate: __,
        ...answer
      }: JsonObject = { ...(await instantiatePluginNode(params, call)) };
      const { ledgerId, revision } = answer;
      const historyRef = `project-ledger:${ledgerId}`;
      const canonicalRevision = Number(revision);
      // Has to wait for the answer, since only that tells which card the clips are on: a new one,
      // an empty one or the one named.
      const clips = answer.pluginId === CLIP_EDITOR ? await clipsIn(answer.nodeId, call) : {};
      return { data: { ...answer, ...clips, canonicalRevision, historyRef } };
    },
  }),
];
