// The editor of a stage without its looks: the scene of its card, what is done to it, and the methods by which agents do the same.

import { Box3 } from 'three';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { agentPictures } from '../../../config/contracts/agents/media-content.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { readCampath } from '../../../config/contracts/plugins/director/camera-paths.ts';
import {
  captureCodeModels,
  normalizeSnapshotParams,
  type SnapshotCapture,
  type StagingAuthority,
  stageSnapshotCaptures,
} from '../../../config/contracts/plugins/director/captures.ts';
import { compareModelCapture } from '../../../config/contracts/plugins/director/comparison.ts';
import { diagnoseDirectorScene } from '../../../config/contracts/plugins/director/diagnostics.ts';
import { readMotion } from '../../../config/contracts/plugins/director/motions.ts';
import {
  type DirectorScene,
  summaryOf,
  timelineLength,
} from '../../../config/contracts/plugins/director/scene.ts';
import {
  sceneStateProjection,
  validateSceneData,
} from '../../../config/contracts/plugins/director/scene-data.ts';
import { type SceneDocument, STAGE_NODE } from '../../../config/contracts/plugins/director/scene-edit.ts';
import { DIRECTOR_STAGE_METHODS } from '../../../config/contracts/plugins/director-stage-methods.ts';
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { commitPluginSurfaceState } from '../editing/commit-plugin-state.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { defaultPluginNodeData, readPluginNodeState } from '../editing/plugin-node-state.ts';
import { createQueue } from '../editing/queue.ts';
import type { EditorSurfaceHost, SurfaceCall } from '../editor-surface-host.ts';
import { refused, type SurfaceAcknowledgement } from '../surface-acknowledgement.ts';
import {
  commitSceneEdit,
  commitSceneHistory,
  createDirectorSession,
  generateCodeModel,
  type SceneCommit,
  type SceneCommitContext,
  type SceneCommitted,
} from './director-commits.ts';
import { recordStage } from './record-stage.ts';
import { composeModelContactSheets, renderCodeModelViews } from './stage/captures.ts';
import { buildCodeModelObject } from './stage/code-model-object.ts';
import type { DirectorView, DirectorViewport, GizmoMode } from './stage/director-viewport.ts';
import type { DirectorResourceCache } from './stage/resource-cache.ts';
import { disposeSceneRoot } from './stage/shared-resources.ts';
import { takeSnapshots } from './stage/snapshots.ts';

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

interface DirectorEditorHost {
  canvas: EditorCanvas;
  backend: LocalBackend | undefined;
  nodeId: string;
  surfaces: EditorSurfaceHost;
  resources: DirectorResourceCache;
}

export type DirectorEditor = ReturnType<typeof createDirectorEditor>;

const PLUGIN = '3d-director-stage';
const SURFACE = `plugin:${PLUGIN}`;
const BUSY = 'plugin_editor_busy';
const CAPTURE_MS = 60_000;
const METHOD_MS = 15_000;
const NEVER = new AbortController().signal;
const FAILED = '操作失败';

export function createDirectorEditor(host: DirectorEditorHost) {
  const { canvas, backend, nodeId, surfaces, resources } = host;
  const { projectId, canvasId } = canvas;
  const place = { projectId, canvasId, nodeId, pluginId: SURFACE };
  const node = () => nodesById(canvas.getDocument()).get(nodeId);
  const storedScene = () => {
    const scene = readPluginNodeState(node(), PLUGIN) ?? defaultPluginNodeData(PLUGIN);
    return { ...scene, actors: listOf(scene.actors), props: listOf(scene.props) } as unknown as DirectorScene;
  };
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
  const session = createDirectorSession();
  const queue = createQueue();
  let viewport: DirectorViewport | null = null;
  let playback = 0;
  let isDisposed = false;

  const tell = (status: Said) => {
    if (!isDisposed) state.setState({ status });
  };
  const isLocked = () => isCanvasLocked(canvas.getDocument().canvasLocked);
  const surfaceDocument = (): SceneDocument => ({
    nodes: [{ id: nodeId, type: STAGE_NODE, data: state.getState().scene }],
    lastModified: canvas.getRevision(),
  });

  function showScene(scene: DirectorScene): void {
    if (scene === state.getState().scene) return;
    state.setState({ scene });
    const { view, timeMs: atMs, selectedId, gizmo } = state.getState();
    viewport?.setData(scene, { view, atMs, selectedId, gizmo });
  }

  /** Others have changed the card, or what was written here has come back. */
  let followed = readPluginNodeState(node(), PLUGIN);
  function follow(): void {
    const stored = readPluginNodeState(node(), PLUGIN);
    if (isDisposed || stored === followed || !stored || !queue.isIdle()) return;
    followed = stored;
    if (JSON.stringify(stored) !== JSON.stringify(state.getState().scene)) showScene(storedScene());
  }
  const unfollow = canvas.subscribe(follow);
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
      payload: { ...payload, action, nodeId, pluginId: SURFACE },
    });
    if (answer.ok) {
      const { revision, ledgerId } = answer;
      followed = answer.data;
      return { ok: true, data: answer.data as unknown as DirectorScene, revision, ledgerId };
    }
    const { error, current } = answer;
    if (current?.data) followed = current.data;
    return {
      ok: false,
      error,
      ...(current && {
        current: { revision: current.revision, data: current.data as unknown as DirectorScene },
      }),
    };
  }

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
      release = registerExitGuard(BUSY);
    } catch (error) {
      tell(failureOf(error));
      return;
    }
    const endActivity = surfaces.beginActivity(place);
    try {
      await work();
    } catch (error) {
      tell(failureOf(error));
    } finally {
      endActivity();
      release();
    }
  }

  const edit = (operations: readonly JsonObject[], description: string): Promise<string[]> => {
    let changed: string[] = [];
    return manual(() =>
      inTurn(async () => {
        if (isLocked()) {
          tell(canvasLockedMessage('edit-stage'));
          showStored();
          return;
        }
        tell({ code: 'stage_working', values: { work: description } });
        const expectedRevision = canvas.getRevision();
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
        tell(
          canonicalData ? { code: 'stage_changed_elsewhere', values: {} } : (results.at(-1)?.detail ?? note),
        );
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

  async function runSurface(method: string, params: JsonObject, label: string): Promise<void> {
    await manual(async () => {
      tell({ code: 'stage_working', values: { work: label } });
      const timeout = method === 'model.capture' ? CAPTURE_MS : METHOD_MS;
      const call = [SURFACE, method, params, nodeId, timeout, projectId, undefined, canvasId] as const;
      const answer = await surfaces.executeAsync(...call);
      if (!answer.ok) {
        tell(`${answer.error.code}: ${answer.error.message}`);
        return;
      }
      const { clean, issues, staged, results } = objectOf(answer.data);
      if (method === 'scene.diagnostics') {
        const count = listOf(issues).length;
        tell(clean ? '机械诊断通过' : { code: 'stage_issues', values: { count } });
      } else if (method === 'scene.snapshot') {
        tell({ code: 'stage_snapshots', values: { count: Math.max(1, listOf(staged).length) } });
      } else tell({ code: 'stage_sheets', values: { count: Math.max(1, listOf(results).length) } });
    });
  }

  const staging = (): StagingAuthority | undefined =>
    backend?.stageDirectorSnapshotBatch && {
      stage: ({ captures }) => backend.stageDirectorSnapshotBatch!({ projectId, captures }) as never,
    };

  async function snapshot(params: JsonObject, signal: AbortSignal): Promise<JsonObject> {
    const { maxDim, surfaceNodeId: _, ...asked } = params;
    const wanted = normalizeSnapshotParams(asked);
    const revision = canvas.getRevision();
    await resources.preloadHumanBasemesh();
    const { scene } = state.getState();
    const captures: SnapshotCapture[] = takeSnapshots({ scene, resources, viewport, wanted, signal, maxDim });
    signal.throwIfAborted();
    const staged = await stageSnapshotCaptures(captures, revision, staging());
    return { ...staged, contentItems: agentPictures(captures.map(({ dataUrl }) => dataUrl)) };
  }

  /** Whoever asks gets to see what was put into the files. */
  async function capture(params: JsonObject, signal: AbortSignal): Promise<JsonObject> {
    const authority = staging();
    const taken: string[] = [];
    const answer = await captureCodeModels({
      data: state.getState().scene,
      params,
      capture: renderCodeModelViews,
      composeSheets: composeModelContactSheets,
      currentRevision: canvas.getRevision(),
      authority: authority && {
        stage(batch) {
          taken.push(...batch.captures.map(({ dataUrl }) => dataUrl));
          return authority.stage(batch);
        },
      },
      signal,
    });
    return { ...answer, contentItems: agentPictures(taken) };
  }

  type Method = (call: SurfaceCall) => Promise<JsonObject> | JsonObject;
  const own = ({ params }: SurfaceCall): JsonObject => {
    const { surfaceNodeId: _, ...given } = params;
    return given;
  };
  const proofOf = (revision: number | undefined, ledgerId: number | undefined): JsonObject => ({
    revision,
    canonicalRevision: revision,
    ledgerId,
    historyRef: `project-ledger:${ledgerId}`,
  });
  const METHODS: Readonly<Record<string, Method>> = {
    'scene.get': () => {
      const { scene, selectedId } = state.getState();
      const lists = [
        'environment',
        'models',
        'codeModels',
        'cameras',
        'camPaths',
        'customMotions',
        'camTimeline',
        'characterGroups',
      ];
      const absent = Object.fromEntries(lists.map((name) => [name, undefined]));
      return {
        scene: { ...absent, ...sceneStateProjection(scene) },
        selection: selectedId,
        summary: summaryOf(scene),
        revision: canvas.getRevision(),
      };
    },
    'scene.edit': async (call) => {
      const params = own(call);
      const edited = await inTurn(() => commitSceneEdit({ ...context(call.signal), params }));
      const { result } = edited.execution;
      return { ...result, ...(edited.committedData && proofOf(edited.revision, edited.ledgerId)) };
    },
    'scene.history': async (call) => {
      const { action, steps, __agentActionId: actionId } = own(call);
      const asked = { action: action === 'redo' ? 'redo' : 'undo', steps, actionId } as const;
      const stepped = await inTurn(() => commitSceneHistory({ ...context(call.signal), ...asked }));
      const { data: _data, history: _history, ...told } = stepped;
      return { ...told, ...(stepped.committed && proofOf(stepped.revision, stepped.ledgerId)) };
    },
    'scene.snapshot': (call) => snapshot(own(call), call.signal),
    'scene.diagnostics': () => {
      const issues = diagnoseDirectorScene(state.getState().scene);
      const missing = (viewport?.missing() ?? []).map(({ id, code, message: detail }) => ({
        code,
        severity: 'error',
        detail,
        ids: [id],
      }));
      const known = new Set(issues.flatMap(({ ids = [] }) => ids));
      const all = [...issues, ...missing.filter(({ ids }) => !known.has(ids[0]!))];
      return { clean: all.length === 0, issues: all, revision: canvas.getRevision() };
    },
    'model.generate': async (call) => {
      const answer = await inTurn(() =>
        generateCodeModel({
          ...context(call.signal),
          params: own(call),
          measure: ({ model }) => boundsOfModel(model),
        }),
      );
      const { ok, error, output, data, revision, ledgerId } = answer as JsonObject;
      if (!ok) throw Object.assign(new Error(String(error)), { code: error });
      const isWritten = output !== undefined && ledgerId !== undefined;
      return {
        ...objectOf(output ?? data),
        revision,
        ...(isWritten && proofOf(revision as number, ledgerId as number)),
      };
    },
    'model.capture': (call) => capture(own(call), call.signal),
    'model.compare': async (call) => {
      const compared = await compareModelCapture({ ...own(call), projectId }, call.signal, {
        compare: backend?.directorModelCompare,
        cancel: backend?.cancelDirectorModelCompare,
      } as Parameters<typeof compareModelCapture>[2]);
      return { ...compared };
    },
    'motion.read': (call) => readMotion(state.getState().scene, own(call)),
    'campath.read': (call) => readCampath(state.getState().scene, own(call)),
  };

  async function execute(call: SurfaceCall): Promise<SurfaceAcknowledgement> {
    const { method } = call;
    const answer = Object.hasOwn(METHODS, method) ? METHODS[method] : undefined;
    if (!answer) return refused('METHOD_NOT_SUPPORTED', method);
    const mutates = DIRECTOR_STAGE_METHODS.some((each) => each.name === method && each.mutates);
    if (mutates && isLocked() && call.params.validateOnly !== true) {
      return refused('canvas_locked', 'the canvas is locked');
    }
    try {
      const data = await answer(call);
      const { historyRef, revision, ledgerId } = data;
      const proof = historyRef !== undefined && { historyRef, revision, ledgerId };
      return { ok: true, data, ...proof };
    } catch (error) {
      const { code = 'ACTION_FAILED', message } = error as Error & { code?: string };
      return refused(String(code), message || String(code));
    }
  }

  function setTime(timeMs: number): void {
    state.setState({ timeMs });
    viewport?.setTime(timeMs);
  }

  function stop(): void {
    cancelAnimationFrame(playback);
    state.setState({ playing: false });
  }

  function play(): void {
    cancelAnimationFrame(playback);
    const length = timelineLength(state.getState().scene);
    const start = performance.now() - state.getState().timeMs;
    state.setState({ playing: true });
    const step = () => {
      const at = performance.now() - start;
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

    async step(action: 'undo' | 'redo'): Promise<void> {
      await manual(async () => {
        const call = [SURFACE, 'scene.history', { action, steps: 1 }, nodeId, METHOD_MS, projectId] as const;
        const answer = await surfaces.executeAsync(...call, undefined, canvasId);
        const { error, stepsTaken } = answer.ok
          ? objectOf(answer.data)
          : { error: answer.error.message, stepsTaken: 0 };
        const word = action === 'undo' ? '撤销' : '重做';
        if (error !== undefined) tell(String(error) || '历史操作失败');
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

    attachViewport(created: DirectorViewport | null): void {
      viewport = created;
      showStored();
    },
    tell,

    exportVideo: () =>
      manual(async () => {
        if (state.getState().isRecording) return;
        state.setState({ isRecording: true });
        try {
          const told = await recordStage({
            viewport,
            backend,
            place,
            lengthMs: timelineLength(state.getState().scene),
            prepare() {
              stop();
              setView('camera');
              setTime(0);
              tell('正在按相机时间线导出 WebM…');
            },
            play,
          });
          tell(told);
        } finally {
          stop();
          if (!isDisposed) state.setState({ isRecording: false });
        }
      }),

    /** Whether the stored scene is sound. One that is not is shown as far as it goes. */
    fault(): Failure | null {
      try {
        const stored = readPluginNodeState(node(), PLUGIN);
        if (isObject(stored)) validateSceneData(stored);
        return null;
      } catch (error) {
        return failureOf(error);
      }
    },

    dispose(): void {
      isDisposed = true;
      cancelAnimationFrame(playback);
      unfollow();
    },
  });
}

function boundsOfModel(model: Parameters<typeof buildCodeModelObject>[0]) {
  const root = buildCodeModelObject(model);
  root.updateMatrixWorld(true);
  const { min, max } = new Box3().setFromObject(root);
  disposeSceneRoot(root);
  return { min: min.toArray(), max: max.toArray() };
}
