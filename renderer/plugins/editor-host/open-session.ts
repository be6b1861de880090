// One open editor: reads the draft that was left of it, and writes, clones and brings back its state.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { readPluginNodeState } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import { failure, failureOf, finding, thrown } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { isOvertaken, onNewest } from '../../../config/contracts/on-newest.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { newestRevision } from '../../backend/on-newest-revision.ts';
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import { pause } from '../../persistence/pause.ts';
import { commitPluginSurfaceState } from '../editing/commit-plugin-state.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import {
  draftContent,
  isDraftRecoverable,
  markPluginSessionSaved,
  PLUGIN_DRAFT_SCHEMA,
  type PluginEditorSession,
  pluginSessionKey,
  samePluginEditorState,
} from './session-rules.ts';

export interface OpenSession {
  readonly state: StoreApi<PluginEditorSession>;
  /** What the card holds now. */
  nodeState(): JsonObject | undefined;
  /** Something differs from what was saved last. */
  isDirty(): boolean;
  /**
   * Records the saved state and looks for a draft. Does nothing once that has succeeded, unless
   * the last step failed.
   */
  open(): Promise<void>;
  /** What the card holds now counts as saved. */
  adopt(): void;
  /**
   * False when the step failed, and also when another was still running.
   */
  save(): Promise<boolean>;
  /**
   * Clones the card under a new id; this session stays with its own card.
   */
  saveAs(): Promise<void>;
  /**
   * Writes the offered draft into the card; without one it does nothing.
   */
  recover(): Promise<void>;
}

interface SessionHost {
  canvas: EditorCanvas;
  backend: LocalBackend;
  nodeId: string;
  pluginId: string;
  /**
   * Replaces the real delay between two samples; pause is used when it is left out.
   */
  wait?: (ms: number) => Promise<void>;
}

/**
 * Sampling takes at least 3 × 160 = 480 ms and gives up waiting after 20 × 160 = 3200 ms, not
 * counting the time the reads take.
 */
const SAMPLE_MS = 160;
const MOST_SAMPLES = 20;
const STEADY_SAMPLES = 3;
/**
 * How many times a draft is written while the card keeps changing, before the save counts as
 * failed.
 */
const DRAFT_WRITES = 3;
const SHOWN_ID = 12;

export function createOpenSession(host: SessionHost): OpenSession {
  const { canvas, backend, nodeId, pluginId } = host;
  const wait = host.wait ?? pause;
  const { projectId, canvasId } = canvas;
  const address = { projectId, canvasId, nodeId, pluginId: `plugin:${pluginId}` };
  const state = createStore<PluginEditorSession>(() => ({
    key: pluginSessionKey(projectId, canvasId, nodeId),
    pluginId,
    nodeId,
    editSessionId: randomUUID(),
    status: 'opening',
    error: undefined,
    hasSavedState: false,
    savedState: undefined,
    draftRevision: 0,
    recoveryDraft: undefined,
    recoveryAvailable: false,
  }));
  const session = state.getState;
  const node = () => nodesById(canvas.getDocument()).get(nodeId);
  const nodeState = () => readPluginNodeState(node(), pluginId);
  const isLocked = () => isCanvasLocked(canvas.getDocument().canvasLocked);

  /** One step after the other; a failure stays in sight until the next succeeds. */
  async function step(work: () => Promise<void>): Promise<boolean> {
    // A step asked for while another runs is dropped, not queued. The status changes before the
    // first await, so two calls in a row can't both get through.
    if (session().status === 'saving') return false;
    state.setState({ status: 'saving', error: undefined });
    try {
      await work();
      return true;
    } catch (error) {
      state.setState({ status: 'error', error: failureOf(error) });
      return false;
    }
  }

  /** The state once the editor leaves it alone for a moment. */
  async function sample(): Promise<JsonObject | undefined> {
    const read = () => {
      // Without this check a card deleted during the save would be read as undefined and stored as
      // an empty state.
      if (node()?.type !== 'file') throw failure('plugin_node_gone');
      return nodeState();
    };
    let last = read();
    let steady = 0;
    // Three equal comparisons in a row end the loop. If only the third reading differs, steady
    // runs 1, 2, 0, 1, 2, 3 and it stops after six. A card that never settles yields its last
    // reading after twenty.
    for (let count = 0; count < MOST_SAMPLES && steady < STEADY_SAMPLES; count += 1) {
      await wait(SAMPLE_MS);
      const next = read();
      steady = samePluginEditorState(last, next) ? steady + 1 : 0;
      last = next;
    }
    return last;
  }

  async function newestDraft() {
    const kept = await backend.projectPluginDraftRead(address);
    const expectedRevision = await newestRevision(backend, projectId);
    // Both revisions are read together as the basis of a write; 0 stands for a draft that doesn't
    // exist yet.
    return { expectedRevision, expectedDraftRevision: kept?.draftRevision ?? 0 };
  }

  // Writes the draft, then samples the card again to see whether it still holds what was written.
  // If 4 steps were written and the card now holds 5, the next round writes 5; a mismatch after
  // the third write ends in an error.
  async function writeDraft(): Promise<void> {
    if (!backend.offers('projectPluginDraftWrite')) throw failure('plugin_drafts_unavailable');
    let written = await sample();
    for (let count = 0; count < DRAFT_WRITES; count += 1) {
      const draft = {
        schema: PLUGIN_DRAFT_SCHEMA,
        editSessionId: session().editSessionId,
        savedAt: Date.now(),
        state: written ?? {},
      };
      const answer = await onNewest(newestDraft, (basis) =>
        backend.projectPluginDraftWrite({ ...address, draft, ...basis }),
      );
      if (!answer.ok) throw thrown(answer);
      const now = await sample();
      if (samePluginEditorState(now, written)) {
        // Reached only when the card and the written draft agree, so savedState matches what the
        // backend took. This also withdraws an older recovery offer.
        state.setState(markPluginSessionSaved(session(), now, answer.draftRevision));
        return;
      }
      written = now;
    }
    throw failure('plugin_editor_restless');
  }

  return Object.freeze<OpenSession>({
    state,
    nodeState,
    isDirty() {
      const { hasSavedState, savedState } = session();
      const held = nodeState();
      // Nothing counts as changed before open() has recorded a saved state, or while the card's
      // state can't be read.
      return hasSavedState && held !== undefined && !samePluginEditorState(held, savedState);
    },

    async open() {
      const { hasSavedState, status } = session();
      if (hasSavedState && status !== 'error') return;
      // Taken before the draft is read, so an edit made while the backend answers already counts
      // as a change.
      const held = nodeState();
      // A retry after an error keeps the earlier saved state: taking the card's present one would
      // make edits since then look saved.
      const savedState = hasSavedState ? session().savedState : held;
      if (!hasSavedState) state.setState({ status: 'loading' });
      try {
        if (!backend.offers('projectPluginDraftRead')) throw failure('plugin_drafts_unavailable');
        const answer = await backend.projectPluginDraftRead(address);
        const draft = draftContent(answer?.draft);
        // A draft equal to the card is not offered, as recovering it would change nothing.
        const isOffered = isDraftRecoverable(draft, held);
        state.setState({
          status: 'ready',
          error: undefined,
          hasSavedState: true,
          savedState,
          draftRevision: answer?.draftRevision ?? 0,
          recoveryDraft: isOffered ? draft : undefined,
          recoveryAvailable: isOffered,
        });
      } catch (error) {
        // The saved state is recorded even though reading failed, so isDirty() works and the
        // editor can still be used. The error status lets the next open() try again.
        state.setState({
          status: 'error',
          error: failureOf(error),
          hasSavedState: true,
          savedState,
          draftRevision: 0,
        });
      }
    },

    adopt() {
      // Before open() has finished there is no saved state to replace, and open() records one
      // itself.
      if (session().hasSavedState) state.setState({ savedState: nodeState() });
    },

    save: () => step(writeDraft),

    async saveAs() {
      await step(async () => {
        if (!backend.offers('projectCloneNode')) throw failure('plugin_clone_unavailable');
        if (isLocked()) throw thrown(canvasLockedMessage('clone-plugin-node'));
        // Runs of other characters become one underscore: "3d-director-stage" gives
        // "3d_director_stage_" followed by a UUID.
        const cloneNodeId = `${pluginId.replaceAll(/[^a-z0-9]+/gi, '_')}_${randomUUID()}`;
        await canvas.writeInStore(
          async (basis) =>
            (await backend.projectCloneNode({
              ...basis,
              sourceNodeId: nodeId,
              cloneNodeId,
            })) as StoredWrite,
        );
        // The card may have been removed while the clone was written, and then there is nothing to
        // mark as saved.
        if (node()?.type !== 'file') throw failure('plugin_node_gone_cloning');
        const { draftRevision } = session();
        // The notice travels in the error field with status "ready", which the view shows as a
        // status and not as an alert. It has to come after the spread, which clears error. For
        // comfyui the 12 characters shown are "comfyui_" and four of the UUID.
        state.setState({
          ...markPluginSessionSaved(session(), nodeState(), draftRevision),
          error: finding('plugin_node_cloned', { id: cloneNodeId.slice(0, SHOWN_ID) }),
        });
      });
    },

    async recover() {
      // Taken before the step starts; a successful step clears the draft from the session.
      const { recoveryDraft: draft, draftRevision } = session();
      if (!draft) return;
      await step(async () => {
        if (!backend.offers('canvasUpdateNode')) throw failure('plugin_canvas_unavailable');
        if (isLocked()) throw thrown(canvasLockedMessage('recover-plugin-draft'));
        // The user asked for the draft, whatever the card holds.
        const answer = await onNewest(nodeState, (based) =>
          commitPluginSurfaceState({
            canvas,
            backend,
            nodeId,
            pluginId,
            based,
            state: draft,
            summary: '恢复插件编辑器草稿',
          }),
        );
        // An accepted write isn't enough: the returned state must equal the draft before the offer
        // is withdrawn. Otherwise the step fails and the draft stays on offer.
        if (answer.ok && samePluginEditorState(answer.data, draft)) {
          state.setState(markPluginSessionSaved(session(), draft, draftRevision));
          return;
        }
        // Any other refusal is passed on with its own reason; one that was overtaken ends in the
        // general message below.
        if (!answer.ok && !isOvertaken(answer)) throw thrown(answer.failure);
        throw failure('plugin_draft_not_recovered');
      });
    },
  });
}
