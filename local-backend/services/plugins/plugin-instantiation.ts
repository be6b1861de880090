// Puts a plug-in on a canvas as a card, linked to the cards it was made from. Media for the clip editor go into the one that
// the canvas has already, unless they are to have their own.
import { randomUUID } from 'node:crypto';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, isText, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { defaultClipState } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { localizedName } from '../../../config/contracts/plugins/plugin-packages.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { isPlace } from '../../../config/contracts/values/place.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { isClipStudioNode } from '../../repositories/plugins/clip-state.ts';
import {
  CLIP_IMPORT_AUDIT_GUARD,
  pluginImportRevisionMatches,
} from '../../repositories/writes/host-write-guards.ts';
import type { CanvasService } from '../projects/canvas-service.ts';
import { attachClipMedia, type ClipAttachResult, derivationEdge } from './clip-media.ts';
import { clipMediaEntries } from './clip-media-entries.ts';
import type { PluginPackageRecord } from './package-repository.ts';

/**
 * Both services may be absent: the function can still be made, and throws only once somebody calls
 * it.
 */
interface Host {
  projects: ProjectStoreManager;
  canvasService: CanvasService | undefined;
  fileStorage: Pick<ProjectFileStorage, 'resolveAsset' | 'hashFile' | 'readText'> | undefined;
}

const CLIP_STUDIO = 'clip-studio';
/**
 * The save writes under this action, and the revision check is given the same one, so the two have
 * to stay equal.
 */
const IMPORT = 'plugin.clip-studio.attach-media';
const PLACE: Point = { x: 120, y: 120 };

/**
 * Goes one of two ways. A plain card is added with `addNode`; media for the clip editor are worked
 * into a copy of the document, which is then saved whole. The checks before that write nothing, so
 * a refusal leaves the canvas as it was.
 */
export function createPluginInstantiation({ projects, canvasService, fileStorage }: Host) {
  return async (plugin: PluginPackageRecord, payload: JsonObject) => {
    if (!canvasService || !fileStorage) throw new Error('PLUGIN_SERVICE_UNAVAILABLE');
    const { id: pluginId, version } = plugin;
    const { canvasId, expectedRevision, expectedDocumentHash, trim, actionId } = payload;
    const projectId = projectIdFrom(payload);
    const snapshot: ProjectSnapshot = await openCanvas(projects, projectId, canvasId);
    const { document } = snapshot;
    // A clip editor without any source is no import: it goes the plain way and gets a card without
    // a clip state.
    const isImport =
      pluginId === CLIP_STUDIO &&
      (listOf(payload.sourceNodeIds).length > 0 || isNonEmptyText(payload.sourceNodeId));
    const isCurrent = pluginImportRevisionMatches(
      projectId,
      snapshot,
      expectedRevision,
      expectedDocumentHash,
      isImport ? IMPORT : undefined,
      CLIP_IMPORT_AUDIT_GUARD,
    );
    // A stale revision is an answer and no exception: the caller gets the current snapshot to
    // start again from. What is wrong with the payload or the plug-in throws instead.
    if (!isCurrent) return { ok: false as const, error: 'revision_conflict' as const, current: snapshot };
    const { enabled } = await projects.pluginState(projectId, `plugin:${pluginId}`);
    if (!enabled) throw new Error('plugin_disabled');
    const position = positionFrom(payload.position);
    const sources = sourcesFrom(payload, document);
    // The sources are already free of duplicates here, so the same card named twice counts as one
    // and may be trimmed. With two different cards it would be open which of them the trim is for.
    if (trim !== undefined && (pluginId !== CLIP_STUDIO || sources.length !== 1)) {
      throw new Error('plugin_trim_source_invalid');
    }
    // `canvasId` is left out when the payload names none, rather than passed on as undefined.
    const place = { projectId, ...(canvasId !== undefined && { canvasId }), expectedRevision };
    // By which an agent can take its own step back.
    const byAgent = isText(actionId) && { actionId };

    if (!isImport) {
      // The id is made here, before anything is written, because the edges and the audit entry
      // refer to the card by it.
      const node = createPluginNode(plugin, position, randomUUID());
      const written = await canvasService.addNode({
        ...place,
        node,
        edges: sources.map((id) => derivationEdge(id, node.id)),
        summary: `添加插件 ${pluginId}`,
        audit: { pluginId, nodeId: node.id, sourceNodeIds: sources, ...byAgent },
      });
      // A refused write goes back as it came, without a `nodeId`, since no such card is on the
      // canvas.
      return written.ok ? { ...written, pluginId, version, nodeId: node.id } : written;
    }

    const entries = await clipMediaEntries(projectId, document, sources, projects, trim, fileStorage);
    const target = clipNodeIn(document, payload);
    // Only a new editor starts with the default clip state. One that is already there is handed on
    // with what it holds, and `position` then has no effect.
    const node = target ?? createPluginNode(plugin, position, randomUUID(), defaultClipState());
    // A new card has to be among the nodes before the media are attached, since the document that
    // comes back is the one that is saved. The loaded document itself is not changed.
    const nodes = target ? document.nodes : [...document.nodes, node];
    const attached = attachClipMedia({ ...document, nodes }, node, entries, sources);
    const { addedMedia, addedClips, addedDependencies, idempotent } = attached;
    const counts = { addedMedia, addedClips, addedDependencies, idempotent };
    // Because the whole document is replaced, the expected hash goes along with the revision, and
    // the same guard as in the check above.
    const written = await canvasService.save(
      {
        ...place,
        expectedDocumentHash,
        document: attached.document,
        action: IMPORT,
        summary: summaryOf(attached),
        payload: {
          pluginId,
          nodeId: node.id,
          sourceNodeIds: sources,
          ...(trim !== undefined && { trim }),
          ...counts,
          ...byAgent,
        },
      },
      CLIP_IMPORT_AUDIT_GUARD,
    );
    if (!written.ok) return written;
    // `reused` tells whether the media went into an editor that was there before. The counts are
    // the same ones that the audit payload holds.
    return { ...written, pluginId, version, nodeId: node.id, reused: target !== undefined, ...counts };
  };
}

/**
 * Builds the card without writing it. `legacyState` is passed for a new clip editor that receives
 * media; without it both legacy fields are missing, not empty.
 */
export function createPluginNode(
  { id, name, version, entry, displayMode, width, height }: PluginPackageRecord,
  position: Point,
  nodeId: string,
  legacyState?: JsonObject,
): CanvasNode {
  return {
    id: nodeId,
    type: 'file',
    position,
    size: { width, height },
    data: {
      name: localizedName(name, id),
      path: entry,
      mimeType: 'text/html',
      status: 'ready',
      pluginId: id,
      pluginVersion: version,
      pluginEntry: entry,
      ...(displayMode && { pluginDisplayMode: displayMode }),
      viewMode: 'preview',
      model: 'plugin',
      ...(legacyState && { legacyPluginNodeType: 'clip_studio', legacyPluginState: legacyState }),
      ...(id === 'comfyui' && { comfyuiBackendReady: false }),
    },
    meta: { pluginContract: 'orvex-file-plugin-v1' },
  };
}

/**
 * Only a missing position gets the default; a malformed one is an error. Just `x` and `y` are
 * taken over, so other fields of the payload do not reach the document.
 */
function positionFrom(value: unknown): Point {
  if (value === undefined) return PLACE;
  if (!isPlace(value)) throw new Error('plugin_position_invalid');
  return { x: value.x, y: value.y };
}

function sourcesFrom({ sourceNodeIds, sourceNodeId }: JsonObject, document: CanvasDocument): string[] {
  const nodes = nodesById(document);
  // Both ways of naming sources are joined, in order and without duplicates: `['a', 'b']` together
  // with `'a'` gives `['a', 'b']`.
  const named = [
    ...new Set([...listOf(sourceNodeIds), ...(isNonEmptyText(sourceNodeId) ? [sourceNodeId] : [])]),
  ];
  // One unknown id refuses them all, so that no edge starts from a card that is not there. This
  // check also bears the cast below.
  if (!named.every((id) => isText(id) && nodes.has(id))) throw new Error('plugin_source_node_not_found');
  return named as string[];
}

/** The clip editor that media go into: the one that is named, none for a film of its own, else the first of the canvas. */
function clipNodeIn(
  { nodes }: CanvasDocument,
  { targetNodeId: wanted, isOwnFilm }: JsonObject,
): CanvasNode | undefined {
  // A named card wins over `isOwnFilm`, which counts only when it is exactly `true`.
  if (!isText(wanted)) return isOwnFilm === true ? undefined : nodes.find(isClipStudioNode);
  const node = nodes.find(({ id }) => id === wanted);
  // A wrong name is an error and does not fall back to another editor, or the media would land in
  // a film that nobody meant.
  if (!isClipStudioNode(node)) throw new Error('plugin_target_node_not_found');
  return node;
}

/**
 * The order matters: `idempotent` is asked first. After that, one new medium and no clip gives 1
 * and the text for added material, while a sum of 0 means that only links were new.
 */
function summaryOf({ idempotent, addedMedia, addedClips }: ClipAttachResult): string {
  if (idempotent) return '素材已在剪辑台';
  return addedMedia + addedClips > 0 ? '添加素材到剪辑台' : '连接上游节点到剪辑台';
}
