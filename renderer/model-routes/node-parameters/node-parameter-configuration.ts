// Settings of nodes for those who don't know the node's model: they read the values with their schema, and write them back as
// long as the node is still the one that they read.
import { computeCanvasAuthorityHash } from '../../../config/canvas-model/document/authority-hash.ts';
import { validateArguments } from '../../../config/contracts/agents/tool-arguments.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { isPaidRoute, type MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import {
  type Ask,
  configurableKindOfNode,
  nodeGenerationConfiguration,
  post,
  readVoiceLibrary,
} from './node-configuration.ts';
import type { NodeParameterConfiguration } from './node-parameters.ts';
import { schemaFor } from './parameter-schema.ts';
import type { AskRoute } from './platform-request.ts';
import { changedValues, writtenNodeData } from './written-values.ts';

/**
 * Where to look, narrowed step by step: with no `projectId`, `list` returns projects instead of
 * nodes; with no `canvasId`, the project's current canvas is taken; and reading a single node
 * fails unless `nodeId` matches one on that canvas.
 */
export interface ConfigurationPlace {
  readonly projectId?: string;
  readonly canvasId?: string;
  readonly nodeId?: string;
}

/**
 * What `load` remembers so that `apply` can tell whether the node is still the one whose values
 * were handed out. The caller gets only the key of this record, not its contents.
 */
interface ConfigurationSnapshot {
  /** In milliseconds. */
  readonly createdAt: number;
  /**
   * Compared on `apply`, so a snapshot can't be used with another base than the one it was read
   * from.
   */
  readonly base: string;
  /**
   * The canvas is already resolved here. If `load` fell back to the project's current canvas,
   * `apply` still goes to that one, even when another has become current since.
   */
  readonly context: { readonly projectId: string; readonly canvasId: string; readonly nodeId: string };
  readonly revision: number;
  readonly canvasRevision: number;
  /**
   * Taken from the canvas answer if it tells a hash, otherwise computed from the document and the
   * project's id.
   */
  readonly canvasDocumentHash: string;
  readonly fingerprint: string;
  readonly modelIdentity: string;
  readonly info: { readonly value: JsonObject; readonly authorityDigest: string };
}

interface OpenCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  readonly canvasName: string;
  readonly document: CanvasDocument;
  readonly revision: number;
  /**
   * The whole answer is kept because `load` also reads the optional `canvasRevision` and
   * `canonicalDocumentHash` from it.
   */
  readonly answer: JsonObject;
}

const KIND_LABELS: Readonly<Record<CloudMediaKind, string>> = {
  image: '图片',
  video: '视频',
  audio: '声音',
  '3d': '三维模型',
};
const SNAPSHOT_MS = 15 * 60_000;
const MAX_SNAPSHOTS = 64;
const NODE_GONE = '节点已删除，请重新选择';
const CHANGED = 'node_parameters_changed';

/**
 * An empty string rather than undefined, so that callers can go on to the next name with `||`,
 * which also passes over a title that was left empty.
 */
const titleOf = (node: CanvasNode): string => dataOf(node).title ?? '';

/**
 * Snapshots live in this closure, in memory, so an id from `load` works only with the `apply` of
 * the same instance. `now` can be replaced, which lets the age of snapshots be controlled.
 */
export function createNodeParameterConfiguration({
  request,
  now = Date.now,
}: {
  request: AskRoute;
  now?: () => number;
}) {
  const snapshots = new Map<string, ConfigurationSnapshot>();
  // Binds the base once, so the helpers that take an `Ask` need only a path and a request.
  const askAt =
    (base: string): Ask =>
    (path, sent) =>
      request(base, path, sent);

  async function readNode(base: string, place: ConfigurationPlace) {
    const ask = askAt(base);
    const canvas = await readConfigurationCanvas(ask, place);
    // A `place` without a `nodeId` finds nothing either and fails with the same message as a
    // deleted node.
    const node = canvas.document.nodes.find(({ id }) => id === place.nodeId);
    if (!node) throw new Error(NODE_GONE);
    return {
      ask,
      canvas,
      node,
      configuration: await nodeGenerationConfiguration(ask, canvas.document, node),
    };
  }

  return Object.freeze({
    schemaFor,

    async list(base: string, place: ConfigurationPlace) {
      const ask = askAt(base);
      if (!place.projectId) return { projects: projectsOf(await ask('/api/projects')) };
      const { projectId, canvasId, canvasName, revision, document } = await readConfigurationCanvas(
        ask,
        place,
      );
      // Nodes that have no configurable kind give an empty array, which `flatMap` drops. The
      // others are called by their title, then their name, then the label of their kind.
      const nodes = document.nodes.flatMap((node) => {
        const kind = configurableKindOfNode(node);
        if (!kind) return [];
        return [{ id: node.id, label: titleOf(node) || dataOf(node).name || KIND_LABELS[kind], kind }];
      });
      return { projectId, canvasId, canvasName, revision, nodes };
    },

    async load(base: string, place: ConfigurationPlace) {
      const { canvas, node, configuration } = await readNode(base, place);
      const { projectId, canvasId, canvasName, document, revision, answer } = canvas;
      const { value, authorityDigest, modelLabel, modeLabel } = configuration;
      const context = { projectId, canvasId, nodeId: node.id };
      const id = randomUUID();
      // The value is cloned because the same object is returned to the caller, whose changes to it
      // must not reach the snapshot. `createdAt` is taken before any hash is awaited, so the time
      // spent on hashing counts towards the age.
      snapshots.set(id, {
        createdAt: now(),
        base,
        context,
        revision,
        canvasRevision: isWholeNumber(answer.canvasRevision) ? answer.canvasRevision : revision,
        canvasDocumentHash:
          textOf(answer.canonicalDocumentHash) || (await computeCanvasAuthorityHash(document, projectId)),
        fingerprint: fingerprintOf(node),
        modelIdentity: configurationModelIdentity(configuration),
        info: { value: structuredClone(value), authorityDigest },
      });
      // Done after the new snapshot is added, so that it counts towards the limit. As the last one
      // in, it isn't among those cut off for number.
      dropOldSnapshots(snapshots, now());
      const nodeName = titleOf(node) || KIND_LABELS[configurableKindOfNode(node) ?? 'image'];
      return {
        value,
        schema: schemaFor(configuration),
        snapshot: id,
        context: withoutAbsent({ ...context, canvasName, nodeName, modelLabel, modeLabel }),
        message: '已读取节点当前参数',
        isPaid: isPaidRoute(configuration.route as MediaRoute),
      };
    },

    /** Values that are left out stay. `payload` goes into the project's record of the change. */
    async apply(base: string, values: JsonObject, snapshotId: string, preview = false, payload?: JsonObject) {
      const snapshot = snapshots.get(snapshotId);
      // An id that is unknown, already used, pushed out by newer ones or from another base fails
      // just like one that is too old. A snapshot made at 0 still works at 899,999 ms and fails at
      // 900,000.
      if (!snapshot || now() - snapshot.createdAt >= SNAPSHOT_MS || snapshot.base !== base) {
        throw failure('node_parameters_expired');
      }
      const { ask, node, configuration } = await readNode(base, snapshot.context);
      // All three must hold: the node is unchanged, it still resolves to the same model, product
      // and mode, and the digest of what its settings follow from is the same. The values were
      // chosen against that schema, so a difference in any of them means reading again.
      const isSame =
        fingerprintOf(node) === snapshot.fingerprint &&
        configurationModelIdentity(configuration) === snapshot.modelIdentity &&
        configuration.authorityDigest === snapshot.info.authorityDigest;
      if (!isSame) throw failure(CHANGED);
      const nodeData = await nodeDataWith(ask, node, configuration, values);
      // A preview goes through the same checks and validation as a real change, but sends nothing
      // and leaves the snapshot usable for the real one.
      if (preview) return { nodeData };

      // These come from the time of `load`, not from the canvas just read again. Sending the newer
      // revision would hide that the canvas has moved on since the caller saw it.
      const { revision: expectedRevision, canvasDocumentHash: expectedCanvasDocumentHash } = snapshot;
      const answer = objectOf(
        await ask(
          '/api/canvas/update-node',
          post({
            ...snapshot.context,
            patch: { data: nodeData },
            payload,
            expectedRevision,
            expectedCanvasDocumentHash,
          }),
        ),
      );
      // A conflict of revisions is reported with the same code as a changed node, since the caller
      // has to load again in both cases. The snapshot stays after a failure.
      if (answer.ok !== true)
        throw answer.error === 'revision_conflict' ? failure(CHANGED) : new Error(textOf(answer.error));
      // The saved node no longer matches the fingerprint, so a further change needs a new `load`.
      snapshots.delete(snapshotId);
      return { nodeData, revision: answer.revision };
    },
  });
}

/** The data of a node with other settings; fails for those that its model doesn't have. */
export async function nodeDataWith(
  ask: Ask,
  node: CanvasNode,
  configuration: NodeParameterConfiguration,
  values: JsonObject,
): Promise<CanvasNode['data']> {
  const changed = changedValues(configuration, values, node.data);
  const schema = schemaFor(configuration);
  // Required settings are filled in from the current values, so a caller may leave them out. Only
  // these and the changed ones are validated; an outdated value in some other setting doesn't
  // block an unrelated change.
  const required = pick(configuration.value, listOf(schema.required).map(textOf));
  validateArguments(schema, { ...required, ...changed }, 'parameters');
  // The library is needed only to look up a chosen recording. An empty id, which clears it, causes
  // no request.
  const voices = changed.referenceVoiceId ? await readVoiceLibrary(ask) : [];
  return writtenNodeData(node.data, configuration, changed, voices);
}

function projectsOf(answer: unknown) {
  // Takes both a bare array and an object with `projects`.
  const projects = Array.isArray(answer) ? answer : listOf(objectOf(answer).projects);
  return projects
    .map(objectOf)
    .filter(({ unavailable }) => !unavailable)
    .map(({ projectId, displayName, title, name }) => ({
      id: textOf(projectId),
      label: textOf(displayName) || textOf(title) || textOf(name) || textOf(projectId),
    }));
}

async function readConfigurationCanvas(ask: Ask, place: ConfigurationPlace): Promise<OpenCanvas> {
  const { projectId } = place;
  if (!projectId) throw failure('node_project_missing');
  const list = objectOf(await ask(`/api/projects/${encodeURIComponent(projectId)}/canvases`));
  // The list is asked for first because it names the current canvas. If it names none, the
  // project's own id serves as the canvas id.
  const canvasId = place.canvasId || textOf(list.currentCanvasId) || projectId;
  const query = `projectId=${encodeURIComponent(projectId)}&canvasId=${encodeURIComponent(canvasId)}`;
  const answer = objectOf(await ask(`/api/canvas?${query}`));
  const { document, revision } = answer;
  if (!isObject(document) || !isWholeNumber(revision)) throw failure('node_canvas_not_ready');
  const { canonicalCanvasId } = document;
  // A document that names another canvas than the one asked for is refused, so that its nodes
  // aren't read or written under the wrong id. One that names none is accepted.
  if (canonicalCanvasId && canonicalCanvasId !== canvasId) throw failure('node_canvas_switched');
  const listed = listOf(list.canvases)
    .map(objectOf)
    .find((canvas) => canvas.canvasId === canvasId);
  const canvasName = textOf(listed?.displayName) || canvasId;
  return {
    projectId,
    canvasId,
    canvasName,
    document: document as unknown as CanvasDocument,
    revision,
    answer,
  };
}

/**
 * Covers the whole node, not just its settings, so a change in any serialized field counts. The
 * order of keys matters too, as `JSON.stringify` keeps it.
 */
const fingerprintOf = (node: CanvasNode): string => sha256Hex(JSON.stringify(node));

export function configurationModelIdentity({ route, product, mode }: NodeParameterConfiguration): string {
  const { source, providerId, modelId, productId, workflowId } = route;
  // Absent parts become null in the array and keep their position: a local route with only a
  // provider and a model gives `["local","local-adapter","speaker",null,null,null,null]`.
  return JSON.stringify([source, providerId, modelId, productId, workflowId, product?.id, mode?.id]);
}

function dropOldSnapshots(snapshots: Map<string, ConfigurationSnapshot>, now: number): void {
  for (const [id, { createdAt }] of snapshots) if (now - createdAt >= SNAPSHOT_MS) snapshots.delete(id);
  // A Map keeps the order of insertion, so the first ids are the oldest: of 66, the first two go.
  const [...ids] = snapshots.keys();
  // Without `Math.max`, 40 snapshots would give `slice(0, -24)` and delete 16 that are still
  // valid.
  for (const id of ids.slice(0, Math.max(0, ids.length - MAX_SNAPSHOTS))) snapshots.delete(id);
}
