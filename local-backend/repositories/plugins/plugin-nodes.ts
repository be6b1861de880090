// The values and the editor draft that a plug-in keeps with one of its nodes. Every change is a project revision.

import { NODE_ID, PLUGIN_ID } from '../../../config/contracts/identifiers.ts';
import { isDigest, isObject } from '../../../config/contracts/json-values.ts';
import type {
  InPluginProject,
  PluginDraftAnswer,
  PluginDraftRecord,
  PluginStorageAnswer,
  PluginStorageRecord,
} from '../../../config/contracts/plugin-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import { Unchanged } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { expandClipDraft } from './clip-state.ts';
import {
  COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY,
  PLUGIN_EDITOR_DRAFT_STORAGE_KEY,
  type PluginStorageChange,
  readPluginStorage as readScope,
  writePluginStorage as writeScope,
} from './plugin-node-storage.ts';

/** Marks a stored draft that carries the digest of its source beside it. */
const DRAFT_ENVELOPE = 'legacy-plugin-draft.v1';

/** `pluginId` is "plugin:<id>" in all requests and answers here. */
interface PluginNodeRequest {
  /**
   * Both ids arrive unchecked; requirePluginNode tests their form before they are used in a
   * lookup.
   */
  nodeId: unknown;
  pluginId: unknown;
}

export interface PluginDraftWrite extends PluginNodeRequest {
  draft?: unknown;
  baseSourceSha256?: unknown;
  expectedRevision: unknown;
  /**
   * The revision of the node's whole storage scope, not a counter of the draft alone: writing
   * another key raises it too.
   */
  expectedDraftRevision: unknown;
}

/** The node on the addressed canvas, if it belongs to the plug-in; the id it answers has no "plugin:". */
export function requirePluginNode(
  store: ProjectStore,
  nodeId: unknown,
  pluginId: unknown,
): { snapshot: StoredSnapshot; nodeId: string; pluginId: string } {
  const isIdentity =
    typeof nodeId === 'string' &&
    NODE_ID.test(nodeId) &&
    typeof pluginId === 'string' &&
    PLUGIN_ID.test(pluginId);
  if (!isIdentity) throw new Error('plugin_storage_identity_invalid');
  const snapshot = requireSnapshot(store);
  // Nodes and storage scopes hold the id without its prefix, so it is cut once here for both.
  const bareId = pluginId.slice('plugin:'.length);
  const node = snapshot.stored.document.nodes.find(({ id }) => id === nodeId);
  // A missing node, a node of another kind and a node of another plug-in all give the same error.
  if (node?.type !== 'file' || node.data.model !== 'plugin' || node.data.pluginId !== bareId) {
    throw new Error('plugin_storage_node_mismatch');
  }
  return { snapshot, nodeId, pluginId: bareId };
}

export function readPluginStorage(
  store: ProjectStore,
  { key, ...request }: PluginNodeRequest & { key?: unknown },
): PluginStorageRecord & InPluginProject {
  const { snapshot, nodeId, pluginId } = requirePluginNode(store, request.nodeId, request.pluginId);
  // The scope's record has the bare id, so the requested form is put over it after the spread.
  return {
    ...readScope(store.image.db, { nodeId, pluginId, key }),
    pluginId: String(request.pluginId),
    projectId: store.projectId,
    projectRevision: snapshot.revision,
  };
}

export function writePluginStorage(
  store: ProjectStore,
  request: PluginNodeRequest & PluginStorageChange & { expectedRevision: unknown },
): PluginStorageAnswer {
  const target = requirePluginNode(store, request.nodeId, request.pluginId);
  const answer = revisionedWrite(store, request.expectedRevision, ({ current, revision }) => {
    // The target comes last so that the checked node id and the bare plug-in id replace the raw
    // ones of the request.
    const result = writeScope(store.image.db, { ...request, ...target });
    // The project revision depends on the outcome: the current one if nothing was written, the new
    // one otherwise.
    const inProject = (projectRevision: number) => ({
      projectId: store.projectId,
      projectRevision,
      pluginId: String(request.pluginId),
    });
    // Conflicts and unchanged values return from writeScope before its first change to the tables,
    // so there is nothing to save as a new revision.
    if (!result.ok) {
      const stored = { ...result.current, ...inProject(current.revision) };
      return new Unchanged<PluginStorageAnswer>({ ...result, current: stored });
    }
    if (!result.changed) {
      return new Unchanged<PluginStorageAnswer>({ ...result, ...inProject(current.revision) });
    }
    const { nodeId, key, revision: storageRevision } = result;
    // writeScope has thrown by now for a deleteKey that is neither boolean nor absent, so its
    // truth is enough here.
    const [action, verb] = request.deleteKey
      ? ['plugin.storage.delete', '删除']
      : ['plugin.storage.write', '保存'];
    // The ledger names the key and its storage revision but leaves out the value, which can be
    // megabytes long.
    return {
      ledger: {
        action: action!,
        summary: `${verb}插件节点存储 ${request.pluginId}/${nodeId}/${key}`,
        payload: { pluginId: request.pluginId, nodeId, key, storageRevision },
      },
      detail: { ...result, ...inProject(revision) },
    };
  });
  if (!('document' in answer)) return answer;
  // The canvas did not change, and a draft is large enough without it.
  const { document: _document, ...written } = answer;
  return written;
}

/** Null when the node has none. */
export function readPluginDraft(store: ProjectStore, request: PluginNodeRequest): PluginDraftRecord | null {
  const key = draftKey(request.pluginId);
  const record = namingDrafts(() => readPluginStorage(store, { ...request, key }));
  const { value, projectId, nodeId, pluginId, projectRevision, revision, updatedAt } = record;
  // Undefined means that the key is not stored. A stored plain null is a draft and comes back as
  // one.
  if (value === undefined) return null;
  // A value without the marker is taken as the draft itself, without a source digest: a stored [5]
  // is read as the draft [5].
  const isEnvelope = isObject(value) && value.$schema === DRAFT_ENVELOPE;
  const { draft, baseSourceSha256 } = isEnvelope ? value : { draft: value };
  return {
    projectId,
    nodeId,
    pluginId,
    projectRevision,
    draftRevision: revision,
    ...(typeof baseSourceSha256 === 'string' && { baseSourceSha256 }),
    draft,
    updatedAt,
  };
}

export function writePluginDraft(store: ProjectStore, payload: PluginDraftWrite): PluginDraftAnswer {
  const { request, refused } = expandClipDraft(store, payload);
  // A refusal ends the write before anything is stored. From here on the expanded request counts,
  // not the payload.
  if (refused) return refused;
  const { nodeId, pluginId, draft, baseSourceSha256, expectedRevision, expectedDraftRevision } = request;
  if (baseSourceSha256 !== undefined && !isDigest(baseSourceSha256)) {
    throw new Error('plugin_draft_source_hash_invalid');
  }
  // Stored without a draft, the envelope could not be read back.
  if (draft === undefined) throw new Error('plugin_draft_json_invalid');
  // The read and the write share one wrapper, so an error of either reaches the caller under its
  // draft name.
  const answer = namingDrafts(() => {
    const key = draftKey(pluginId);
    const stored = readPluginStorage(store, { nodeId, pluginId, key });
    // The other values of the card count in the same revision: whoever knows of no draft is right while there is none.
    const isFirst = expectedDraftRevision === 0 && stored.value === undefined;
    // An example: the node has only "camera", at storage revision 3. A writer expecting draft
    // revision 0 is passed on with 3 and succeeds. Once a draft exists, 0 goes through as it is
    // and conflicts. An absent source digest disappears when the envelope is serialized.
    return writePluginStorage(store, {
      nodeId,
      pluginId,
      key,
      value: { $schema: DRAFT_ENVELOPE, draft, baseSourceSha256 },
      expectedRevision,
      expectedStorageRevision: isFirst ? stored.revision : expectedDraftRevision,
    });
  });
  if (!answer.ok) {
    // A stale project revision keeps its own error and record. Only a storage conflict is turned
    // into a draft conflict, and its `current` is null if the node has no draft.
    if (answer.error !== 'storage_revision_conflict') return answer;
    return { ok: false, error: 'draft_revision_conflict', current: readPluginDraft(store, request) };
  }
  // For drafts `revision` means the project's; the storage revision is in draftRevision.
  const { projectRevision: revision, ledgerId, idempotent } = answer;
  // The draft is read back so that the answer has it as stored. It cannot be null, since the
  // successful write left a value under this key.
  return {
    ...readPluginDraft(store, request)!,
    ok: true,
    revision,
    ...(ledgerId !== undefined && { ledgerId }),
    ...(idempotent && { idempotent }),
  };
}

function draftKey(pluginId: unknown): string {
  return pluginId === 'plugin:comfyui' ? COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY : PLUGIN_EDITOR_DRAFT_STORAGE_KEY;
}

/**
 * Storage errors not listed here, such as plugin_storage_value_too_large, reach draft writers
 * under their own names.
 */
const DRAFT_CODES: Readonly<Record<string, string>> = {
  plugin_storage_identity_invalid: 'plugin_draft_identity_invalid',
  plugin_storage_node_mismatch: 'plugin_draft_node_mismatch',
  plugin_storage_value_invalid: 'plugin_draft_json_invalid',
};

/** Failures of the storage under the names that writers of drafts know. */
function namingDrafts<Answer>(work: () => Answer): Answer {
  try {
    return work();
  } catch (error) {
    // The lookup goes by the exact message. An error without an entry is thrown on as the same
    // object, and a renamed one keeps the first as its cause.
    const code = error instanceof Error ? DRAFT_CODES[error.message] : undefined;
    throw code ? new Error(code, { cause: error }) : error;
  }
}
