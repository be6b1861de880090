// The one way in which an editor changes its card. Whatever else happens on the canvas meanwhile, the write is sent again; only
// when the card's own state has changed is it refused, and the editor learns what stands now.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  applyPluginNodeState,
  pluginStateHash,
  readPluginNodeState,
} from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, renamed } from '../../../config/contracts/failure.ts';
import { equalJson, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { createJSONDelta } from '../../../config/contracts/transfer/json-delta.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import type { ImportBasis } from '../../model/importing/imported-files.ts';
import type { EditorCanvas } from './editor-canvas.ts';

export interface PluginStateCommit {
  canvas: EditorCanvas;
  backend: LocalBackend;
  nodeId: string;
  /** Without "plugin:". */
  pluginId: string;
  /** The state that the edit was made on. */
  based: JsonObject | undefined;
  state: JsonObject;
  summary?: string;
  /** For the project's ledger. */
  payload?: JsonObject;
  /** An agent's edit holds for what it has read, and for nothing later. */
  expectedRevision?: number;
}

export type PluginStateCommitted =
  | {
      readonly ok: true;
      readonly revision: number;
      readonly ledgerId: number | undefined;
      readonly node: CanvasNode;
      readonly document: CanvasDocument;
      /** What the card holds now. */
      readonly data: JsonObject;
    }
  | {
      readonly ok: false;
      readonly error: string;
      readonly failure: Failure;
      readonly current?: { readonly revision: number; readonly data: JsonObject | undefined };
    };

const CONFLICT = 'revision_conflict';
const STATE_CHANGED = 'plugin_card_changed';

export async function commitPluginSurfaceState(commit: PluginStateCommit): Promise<PluginStateCommitted> {
  const { canvas, nodeId, pluginId, based, expectedRevision } = commit;
  const current = () => readPluginNodeState(nodesById(canvas.getDocument()).get(nodeId), pluginId);
  try {
    const write = pluginId === 'clip-studio' ? commitClipState : updateNode;
    const { revision, ledgerId, document } = await canvas.writeInStore(async (basis) => {
      if (expectedRevision !== undefined && expectedRevision !== basis.expectedRevision) throw stale();
      if (!equalJson(current() ?? {}, based ?? {})) throw stale();
      return write(commit, basis);
    });
    const node = nodesById(document).get(nodeId)!;
    const data = readPluginNodeState(node, pluginId) ?? {};
    return { ok: true, revision, ledgerId, node, document, data };
  } catch (error) {
    const failure = renamed(error, { [STATE_CHANGED]: CONFLICT });
    return {
      ok: false,
      error: failure.code,
      failure,
      ...(failure.code === CONFLICT && { current: { revision: canvas.getRevision(), data: current() } }),
    };
  }
}

/** No other try would help: the edit was made on another state. */
const stale = () => new Error(STATE_CHANGED);

async function updateNode(commit: PluginStateCommit, basis: ImportBasis): Promise<StoredWrite> {
  const { canvas, backend, nodeId, pluginId, state, summary, payload } = commit;
  // Built anew for every attempt: what others changed in the card stays.
  const node = nodesById(canvas.getDocument()).get(nodeId);
  if (!node) throw new Error('canvas_node_not_found');
  const data = applyPluginNodeState(node, pluginId, state);
  return (await backend.canvasUpdateNode({
    ...basis,
    nodeId,
    patch: { data },
    ...(summary !== undefined && { summary }),
    ...(payload && { payload }),
  })) as StoredWrite;
}

async function commitClipState(commit: PluginStateCommit, basis: ImportBasis): Promise<StoredWrite> {
  const { backend, nodeId, pluginId, based = {}, state, summary, payload } = commit;
  const { projectId, canvasId } = basis;
  const place = { projectId, canvasId, pluginId, nodeId };
  const baseline = await backend.pluginStateBaseline(place);
  // The store may know more than this window yet.
  if (baseline.pluginStateHash !== (await pluginStateHash(based))) throw stale();
  const operations = createJSONDelta(based, state);
  const answer = await backend.pluginCommitState({
    ...place,
    baseline,
    ...(operations ? { stateDelta: { version: 1, operations } } : { state }),
    ...(summary !== undefined && { summary }),
    ...(payload && { audit: payload }),
  });
  return answer as StoredWrite;
}
