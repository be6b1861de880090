// The editor of a stage without its looks: the scene of its card, what is done to it, and the methods by which agents do the same.

import { createStore, type StoreApi } from 'zustand/vanilla';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  defaultPluginNodeData,
  readPluginNodeState,
} from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { type DirectorScene, timelineLength } from '../../../config/contracts/plugins/director/scene.ts';
import { soundScene } from '../../../config/contracts/plugins/director/scene-data.ts';
import {
  historyAt,
  type SceneDocument,
  STAGE_NODE,
} from '../../../config/contracts/plugins/director/scene-edit.ts';
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { commitPluginSurfaceState } from '../editing/commit-plugin-state.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createQueue } from '../editing/queue.ts';
import type { EditorSurfaceHost } from '../editor-surface-host.ts';
import {
  commitSceneEdit,
  type SceneCommit,
  type SceneCommitContext,
  type SceneCommitted,
} from './director-commits.ts';
import { recordStage } from './record-stage.ts';
import type { DirectorView, DirectorViewport, GizmoMode } from './stage/director-viewport.ts';
import type { DirectorResourceCache } from './stage/resource-cache.ts';
import { createStageAnswers } from './stage-answers.ts';
import { putFilmBesideStage, putPicturesBesideStage } from './stage-results.ts';
import type { StageSessions } from './stage-sessions.ts';

/**
 * `scene` is what the editor shows, which may be behind the canvas while a write is under way. The
 * other fields belong to this editor and are not stored with the card.
 */
export interface DirectorEditorState {
  readonly scene: DirectorScene;
  readonly status: Said;
  readonly selectedId: string | null;
  readonly view: DirectorView;
  readonly gizmo: GizmoMode;
  readonly timeMs: number;
  readonly playing: boolean;
  /** A film is being recorded: nobody moves the stage meanwhile. */
  readonly isRecording: boolean;
}

/** What depends on how the stage is now is said once it is its turn: the edit before it may still be on its way. */
export type SceneOperations = readonly JsonObject[] | ((scene: DirectorScene) => readonly JsonObject[]);

/**
 * `sessions` is handed in and not made here, so the history of a stage can outlast the editor that
 * wrote it.
 */
interface DirectorEditorHost {
  canvas: EditorCanvas;
  backend: LocalBackend;
  nodeId: string;
  surfaces: EditorSurfaceHost;
  resources: DirectorResourceCache;
  sessions: StageSessions;
  editSessionId: string;
}

export type DirectorEditor = ReturnType<typeof createDirectorEditor>;

const PLUGIN = '3d-director-stage';
/**
 * The surface host knows the stage by this prefixed name, while the node's stored state is read
 * and written under the bare one.
 */
const SURFACE = `plugin:${PLUGIN}`;
const BUSY = 'plugin_editor_busy';
const CAPTURE_MS = 60_000;
const METHOD_MS = 15_000;
/**
 * Its controller isn't kept, so this signal can't be aborted: an edit by the user runs to its end.
 */
const NEVER = new AbortController().signal;
const FAILED = '操作失败';

/**
 * Keeps one scene in step with its card. Changes by hand and by agents pass through one queue and
 * one `commit`; the viewport is optional and only told what to draw.
 */
export function createDirectorEditor(host: DirectorEditorHost) {
  const { canvas, backend, nodeId, surfaces, resources, sessions, editSessionId } = host;
  const { projectId, canvasId } = canvas;
  const place = { projectId, canvasId, nodeId, pluginId: SURFACE };
  // Looked up anew on each call, because the canvas replaces its document when something changes.
  const node = () => nodesById(canvas.getDocument()).get(nodeId);
  // A card without stored state starts from the defaults, and either is put in order before it is
  // shown.
  const storedScene = () => soundScene(readPluginNodeState(node(), PLUGIN) ?? defaultPluginNodeData(PLUGIN));
  const state: StoreApi<DirectorEditorState> = createStore<DirectorEditorState>(() => ({
    scene: storedScene(),
    status: '已连接本地项目',
    selectedId: null,
    view: 'director',
    gizmo: 'select',
    timeMs: 0,
    playing: false,
    isRecording: false,
  }));
  // The zero character keeps the ids apart in the key: without it, `a` with `bc` and `ab` with `c`
  // would share one history.
  const session = sessions.open([projectId, canvasId, nodeId].join('\0'), state.getState().scene);
  const queue = createQueue();
  let viewport: DirectorViewport | null = null;
  let playback = 0;
  let isDisposed = false;

  const card = { canvas, backend, nodeId };
  const title = (): string => textOf(node()?.data.title) || state.getState().scene.title || '导演台';
  const tell = (status: Said) => {
    if (!isDisposed) state.setState({ status });
  };
  const isLocked = () => isCanvasLocked(canvas.getDocument().canvasLocked);
  // The scene operations work on documents, so the shown scene is wrapped as one with a single
  // node. It gets the stage's node type here, whatever type the card has on the canvas.
  const surfaceDocument = (): SceneDocument => ({
    nodes: [{ id: nodeId, type: STAGE_NODE, data: state.getState().scene }],
    lastModified: canvas.getRevision(),
  });

  // Compares by identity only. The viewport gets the view, time and selection along with the
  // scene, so that new data doesn't reset them.
  function showScene(scene: DirectorScene): void {
    if (scene === state.getState().scene) return;
    state.setState({ scene });
    const { view, timeMs: atMs, selectedId, gizmo } = state.getState();
    viewport?.setData(scene, { view, atMs, selectedId, gizmo });
  }

  /** Others have changed the card, or what was written here has come back. */
  let followed = readPluginNodeState(node(), PLUGIN);
  // Takes over what the canvas holds. `followed` is the stored state last dealt with, as the very
  // object the canvas gave.
  function follow(): void {
    const stored = readPluginNodeState(node(), PLUGIN);
    // While work is queued nothing is taken over and `followed` stays put, so the edit under way
    // keeps its basis. `inTurn` calls this again afterwards.
    if (isDisposed || stored === followed || !stored || !queue.isIdle()) return;
    // Moves on even if the content turns out equal, so that the next write is based on the object
    // that is stored now.
    followed = stored;
    if (JSON.stringify(stored) === JSON.stringify(state.getState().scene)) return;
    showScene(storedScene());
    // No step may take back what came from elsewhere.
    session.history = historyAt(session.history, state.getState().scene);
  }
  const unfollow = canvas.subscribe(follow);
  /** Why the last edit was not stored. What an edit answers holds its code alone. */
  let refusal: Failure | undefined;
  // An edit's answer holds the bare code. If the last refusal has the same code, it is said
  // instead, with the values that belong to it.
  const inFull = (reason: string): Said => (refusal?.code === reason ? refusal : reason);

  /** What others did meanwhile is shown once nothing is on its way. */
  const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> =>
    queue.enqueue(work).finally(follow);

  /** What else happens in the project sends the write again; only a scene that has changed refuses it. */
  async function commit({ data, summary, payload, action }: SceneCommit): Promise<SceneCommitted> {
    const answer = await commitPluginSurfaceState({
      canvas,
      backend,
      nodeId,
      pluginId: PLUGIN,
      // The scene that the edit was made on, whatever has come since.
      based: followed,
      state: data as unknown as JsonObject,
      summary,
      payload: {
        ...payload,
        action,
        nodeId,
        pluginId: SURFACE,
        // What an agent does is proved by its own step.
        ...(payload.actionId === undefined && { editSession: editSessionId }),
      },
    });
    if (answer.ok) {
      const { revision, ledgerId } = answer;
      // Keeps the raw stored state, not the tidied scene, because the next write is compared with
      // what is really stored.
      followed = answer.data;
      return { ok: true, data: soundScene(answer.data), revision, ledgerId };
    }
    const { error, current, failure } = answer;
    // Set on each refusal, even to nothing, so that an older failure isn't told for a newer one.
    refusal = failure;
    // The refused edit is lost, but the next one starts from what stands now and can go through.
    if (current?.data) followed = current.data;
    return {
      ok: false,
      error,
      ...(current && {
        current: { revision: current.revision, data: current.data && soundScene(current.data) },
      }),
    };
  }

  // Reads scene and revision at the moment of the call, so it has to be called within the turn. A
  // context made earlier would speak of the state before the previous edit.
  const context = (signal: AbortSignal): SceneCommitContext => ({
    document: surfaceDocument(),
    nodeId,
    currentRevision: canvas.getRevision(),
    signal,
    session,
    commit,
    acceptCommitted: showScene,
  });

  /** While it lasts, the editor stays open and the application doesn't quit. */
  async function manual(work: () => Promise<void>): Promise<void> {
    let release: () => void;
    try {
      // Registering can fail. Then the work isn't started at all and the reason becomes the
      // status.
      release = registerExitGuard(BUSY);
    } catch (error) {
      tell(failureOf(error));
      return;
    }
    const endActivity = surfaces.beginActivity(place);
    try {
      await work();
    } catch (error) {
      // Failures end here as a status and the promise still resolves, which is why callers such as
      // the viewport need not catch.
      tell(failureOf(error));
    } finally {
      endActivity();
      release();
    }
  }

  // Answers with the ids that were changed; an empty list stands for a locked canvas, a refusal or
  // an error.
  const edit = (wanted: SceneOperations, description: string): Promise<string[]> => {
    let changed: string[] = [];
    return manual(() =>
      inTurn(async () => {
        // Asked within the turn, since the canvas may have been locked while the edit waited. The
        // viewport may already show the dragged position, so the stored one is drawn again.
        if (isLocked()) {
          tell(canvasLockedMessage('edit-stage'));
          showStored();
          return;
        }
        tell({ code: 'stage_working', values: { work: description } });
        // Read in the same stretch as the context, with no waiting in between, so both name the
        // same revision.
        const expectedRevision = canvas.getRevision();
        const operations = typeof wanted === 'function' ? wanted(state.getState().scene) : wanted;
        const { execution, canonicalData } = await commitSceneEdit({
          ...context(NEVER),
          params: { operations, description, expectedRevision },
        });
        const { ok, note = FAILED, results, affectedIds } = execution.result;
        if (ok) {
          changed = [...affectedIds];
          tell({ code: 'stage_done', values: { work: description } });
          return;
        }
        const madeElsewhere = { code: 'stage_changed_elsewhere', values: {} };
        // A scene that came with the refusal means that others changed the stage. Otherwise the
        // last operation's detail is told, which for a store error is its code.
        tell(canonicalData ? madeElsewhere : inFull(results.at(-1)?.detail ?? note));
        // The others' scene is shown if there is one; if not, the viewport goes back to the scene
        // in the state.
        if (canonicalData) showScene(canonicalData);
        else showStored();
      }),
    ).then(() => changed);
  };

  /** What the mouse has moved goes back to where the store has it. */
  function showStored(): void {
    const { scene, view, timeMs: atMs, selectedId, gizmo } = state.getState();
    viewport?.setData(scene, { view, atMs, selectedId, gizmo });
  }

  // Goes through the surface host, as calls by agents do, instead of calling `execute` directly.
  async function runSurface(method: string, params: JsonObject, label: string): Promise<void> {
    await manual(async () => {
      tell({ code: 'stage_working', values: { work: label } });
      // Captures may take a minute, other methods fifteen seconds.
      const timeout = method === 'model.capture' ? CAPTURE_MS : METHOD_MS;
      const call = [SURFACE, method, params, nodeId, timeout, projectId, undefined, canvasId] as const;
      const answer = await surfaces.executeAsync(...call);
      if (!answer.ok) {
        tell(`${answer.error.code}: ${answer.error.message}`);
        return;
      }
      const { clean, issues, staged, results, contentItems } = objectOf(answer.data);
      const pictures = listOf(contentItems).map((item) => textOf(objectOf(item).imageUrl));
      // A locked canvas gets no new pictures beside the stage, yet the outcome is still told.
      if (!isLocked()) await putPicturesBesideStage(card, pictures, title());
      if (method === 'scene.diagnostics') {
        const count = listOf(issues).length;
        tell(clean ? '机械诊断通过' : { code: 'stage_issues', values: { count } });
      } else if (method === 'scene.snapshot') {
        // An answer without a list still counts as one picture, so the status doesn't speak of
        // zero after a success.
        tell({ code: 'stage_snapshots', values: { count: Math.max(1, listOf(staged).length) } });
      } else tell({ code: 'stage_sheets', values: { count: Math.max(1, listOf(results).length) } });
    });
  }

  // Gets functions instead of values for state and viewport, because the viewport is attached only
  // later and can be replaced.
  const execute = createStageAnswers({
    canvas,
    backend,
    resources,
    shown: state.getState,
    viewport: () => viewport,
    context,
    inTurn,
  });

  function setTime(timeMs: number): void {
    state.setState({ timeMs });
    viewport?.setTime(timeMs);
  }

  // Ends the playback but leaves the time where it is, so `play` goes on from there.
  function stop(): void {
    cancelAnimationFrame(playback);
    state.setState({ playing: false });
  }

  function play(): void {
    // A second `play` would otherwise leave two loops running, both setting the time.
    cancelAnimationFrame(playback);
    const length = timelineLength(state.getState().scene);
    // Shifts the start back by the time already shown: at clock 10000 with 2000 ms shown it is
    // 8000, so the first frame goes on at about 2000.
    const start = performance.now() - state.getState().timeMs;
    state.setState({ playing: true });
    const step = () => {
      const at = performance.now() - start;
      // The last frame rarely hits the end exactly. With a length of 5000, a frame at 5008 shows
      // 5000 and then stops.
      setTime(Math.min(at, length));
      if (at >= length) stop();
      else playback = requestAnimationFrame(step);
    };
    playback = requestAnimationFrame(step);
  }

  function setView(view: DirectorView): void {
    state.setState({ view });
    viewport?.setView(view);
  }

  return Object.freeze({
    state,
    edit,
    runSurface,
    execute,
    setTime,
    play,
    stop,
    setView,
    flush: queue.flush,

    // Sends no action id, so the step counts as the user's and may also take back what an agent
    // did.
    async step(action: 'undo' | 'redo'): Promise<void> {
      await manual(async () => {
        const call = [SURFACE, 'scene.history', { action, steps: 1 }, nodeId, METHOD_MS, projectId] as const;
        const answer = await surfaces.executeAsync(...call, undefined, canvasId);
        // There are two ways to fail: the call itself, or a call that went well and whose data
        // carries an `error`, such as a refused write. Both end up in one `error`.
        const { error, stepsTaken } = answer.ok
          ? objectOf(answer.data)
          : { error: answer.error.message, stepsTaken: 0 };
        const word = action === 'undo' ? '撤销' : '重做';
        if (error !== undefined) tell(inFull(String(error)) || '历史操作失败');
        else
          tell(
            stepsTaken === 0
              ? { code: 'stage_no_step', values: { word } }
              : { code: 'stage_done', values: { work: word } },
          );
      });
    },

    select(selectedId: string | null): void {
      state.setState({ selectedId });
      viewport?.setSelection(selectedId);
    },
    setGizmo(gizmo: GizmoMode): void {
      state.setState({ gizmo });
      viewport?.setGizmo(gizmo);
    },

    // Draws the present scene at once, since whatever was shown before had no viewport to go to.
    attachViewport(created: DirectorViewport | null): void {
      viewport = created;
      showStored();
    },
    tell,

    exportVideo: () =>
      manual(async () => {
        if (state.getState().isRecording) return;
        // What was written until now is filmed too.
        await queue.flush();
        // Set only after the flush, when the edits that were waiting have been dealt with.
        state.setState({ isRecording: true });
        try {
          const { told, outputPath, probe } = await recordStage({
            viewport,
            backend,
            place,
            lengthMs: timelineLength(state.getState().scene),
            // Starts the film from a known state: no playback, the camera's view and time zero.
            prepare() {
              stop();
              setView('camera');
              setTime(0);
              tell('正在按相机时间线导出 WebM…');
            },
            showAt: setTime,
          });
          // With a locked canvas the film isn't put beside the stage; its message is told all the
          // same.
          if (!isLocked()) {
            await putFilmBesideStage(card, { sourcePath: outputPath, label: `${title()}.mp4`, probe });
          }
          tell(told);
        } finally {
          // Runs after a failed recording too, so that the stage doesn't stay marked as recording.
          stop();
          if (!isDisposed) state.setState({ isRecording: false });
        }
      }),

    // Doesn't wait for queued work; `flush` is there for that. Afterwards no status is set and no
    // change of the canvas is followed.
    dispose(): void {
      isDisposed = true;
      cancelAnimationFrame(playback);
      unfollow();
    },
  });
}
