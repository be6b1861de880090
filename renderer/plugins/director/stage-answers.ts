// What agents, and the buttons of the inspector, may ask of an open stage.
import { Box3 } from 'three';
import { agentPictures } from '../../../config/contracts/agents/media-content.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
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
import { type DirectorScene, summaryOf } from '../../../config/contracts/plugins/director/scene.ts';
import { sceneStateProjection } from '../../../config/contracts/plugins/director/scene-data.ts';
import { DIRECTOR_STAGE_METHODS } from '../../../config/contracts/plugins/director-stage-methods.ts';
import { isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import type { SurfaceCall } from '../editor-surface-host.ts';
import { refused, type SurfaceAcknowledgement } from '../surface-acknowledgement.ts';
import {
  commitSceneEdit,
  commitSceneHistory,
  generateCodeModel,
  type SceneCommitContext,
} from './director-commits.ts';
import { composeModelContactSheets, renderCodeModelViews } from './stage/captures.ts';
import { buildCodeModelObject } from './stage/code-model-object.ts';
import type { DirectorViewport } from './stage/director-viewport.ts';
import type { DirectorResourceCache } from './stage/resource-cache.ts';
import { disposeSceneRoot } from './stage/shared-resources.ts';
import { takeSnapshots } from './stage/snapshots.ts';

/**
 * The scene, the selection and the viewport come from functions, so each answer reads them as they
 * are when it is asked for. The viewport may be null.
 */
interface AskedStage {
  readonly canvas: EditorCanvas;
  readonly backend: LocalBackend;
  readonly resources: DirectorResourceCache;
  shown(): { readonly scene: DirectorScene; readonly selectedId: string | null };
  viewport(): DirectorViewport | null;
  context(signal: AbortSignal): SceneCommitContext;
  /** One edit after the other, and those of others once nothing is on its way. */
  inTurn<Result>(work: () => Promise<Result>): Promise<Result>;
}

/**
 * Returns one function that finds a method by its name, runs it and turns its data or its error
 * into an acknowledgement. Edits, history steps and model generation wait for their turn through
 * inTurn; the methods that only read go ahead without it.
 */
export function createStageAnswers(stage: AskedStage) {
  const { canvas, backend, resources, shown, viewport, context, inTurn } = stage;
  const { projectId } = canvas;

  // Undefined when the backend doesn't offer staging. The capture functions then run without an
  // authority.
  const staging = (): StagingAuthority | undefined =>
    backend.offers('stageDirectorSnapshotBatch')
      ? { stage: ({ captures }) => backend.stageDirectorSnapshotBatch({ projectId, captures }) as never }
      : undefined;

  // The human base mesh is awaited first because takeSnapshots returns its pictures synchronously
  // and can't wait for it. The same pictures are staged and also handed to the agent as content
  // items.
  async function snapshot(params: JsonObject, signal: AbortSignal): Promise<JsonObject> {
    const { maxDim, surfaceNodeId: _, ...asked } = params;
    const wanted = normalizeSnapshotParams(asked);
    const revision = canvas.getRevision();
    await resources.preloadHumanBasemesh();
    const { scene } = shown();
    const captures: SnapshotCapture[] = takeSnapshots({
      scene,
      resources,
      viewport: viewport(),
      wanted,
      signal,
      maxDim,
    });
    // An abort during the preload ends the call here at the latest, before anything is staged.
    signal.throwIfAborted();
    const staged = await stageSnapshotCaptures(captures, revision, staging());
    return { ...staged, contentItems: agentPictures(captures.map(({ dataUrl }) => dataUrl)) };
  }

  /** Whoever asks gets to see what was put into the files. */
  async function capture(params: JsonObject, signal: AbortSignal): Promise<JsonObject> {
    const authority = staging();
    const taken: string[] = [];
    const answer = await captureCodeModels({
      data: shown().scene,
      params,
      capture: renderCodeModelViews,
      composeSheets: composeModelContactSheets,
      currentRevision: canvas.getRevision(),
      authority: authority && {
        // Notes each picture on its way to the real authority, since the content items are built
        // from this list. Without an authority the list stays empty.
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
  // Takes surfaceNodeId out, so that the functions which get these parameters don't see it.
  const own = ({ params }: SurfaceCall): JsonObject => {
    const { surfaceNodeId: _, ...given } = params;
    return given;
  };
  // For ledger entry 42 the historyRef is project-ledger:42. The execute function below looks for
  // these fields in the data and repeats them on the acknowledgement.
  const proofOf = (revision: number | undefined, ledgerId: number | undefined): JsonObject => ({
    revision,
    canonicalRevision: revision,
    ledgerId,
    historyRef: `project-ledger:${ledgerId}`,
  });
  const METHODS: Readonly<Record<string, Method>> = {
    'scene.get': () => {
      const { scene, selectedId } = shown();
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
      // Every list starts as undefined and is then overwritten by what the projection holds, so
      // all these keys exist in the answer even when the scene has no such list.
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
      // Without committed data the spread adds nothing, and the answer carries no proof of a
      // write.
      return { ...result, ...(edited.committedData && proofOf(edited.revision, edited.ledgerId)) };
    },
    'scene.history': async (call) => {
      const { action, steps, __agentActionId: actionId } = own(call);
      // Anything other than 'redo' counts as an undo, a missing action too.
      const asked = { action: action === 'redo' ? 'redo' : 'undo', steps, actionId } as const;
      const stepped = await inTurn(() => commitSceneHistory({ ...context(call.signal), ...asked }));
      // The scene data and the step history stay out of the answer; only the rest is told.
      const { data: _data, history: _history, ...told } = stepped;
      return { ...told, ...(stepped.committed && proofOf(stepped.revision, stepped.ledgerId)) };
    },
    'scene.snapshot': (call) => snapshot(own(call), call.signal),
    'scene.diagnostics': () => {
      const issues = diagnoseDirectorScene(shown().scene);
      const missing = (viewport()?.missing() ?? []).map(({ id, code, message: detail }) => ({
        code,
        severity: 'error',
        detail,
        ids: [id],
      }));
      const known = new Set(issues.flatMap(({ ids = [] }) => ids));
      // A model the viewport misses is added only if no issue of the scene names its id already.
      // With an issue for ids a and b, missing entries for b and c add just the one for c.
      const all = [...issues, ...missing.filter(({ ids }) => !known.has(ids[0]!))];
      return { clean: all.length === 0, issues: all, revision: canvas.getRevision() };
    },
    'model.generate': async (call) => {
      const answer = await inTurn(() =>
        generateCodeModel({
          ...context(call.signal),
          params: own(call),
          // The generator gets the measuring from here, as the bounds come from the built three.js
          // object.
          measure: ({ model }) => boundsOfModel(model),
        }),
      );
      const { ok, error, output, data, revision, ledgerId } = answer as JsonObject;
      // A failed generation comes back as a value. Thrown with its code, it reaches the catch in
      // execute and becomes a refusal with that same code.
      if (!ok) throw Object.assign(new Error(String(error)), { code: error });
      // Only a result with both an output and a ledger entry counts as written. Otherwise the
      // answer has no historyRef, and the acknowledgement gets no proof either.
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
        compare: backend.directorModelCompare,
        cancel: backend.cancelDirectorModelCompare,
      } as Parameters<typeof compareModelCapture>[2]);
      return { ...compared };
    },
    'motion.read': (call) => readMotion(shown().scene, own(call)),
    'campath.read': (call) => readCampath(shown().scene, own(call)),
  };

  return async function execute(call: SurfaceCall): Promise<SurfaceAcknowledgement> {
    const { method } = call;
    // The own-property check keeps a name such as toString from finding a function that the object
    // inherits.
    const answer = Object.hasOwn(METHODS, method) ? METHODS[method] : undefined;
    if (!answer) return refused('METHOD_NOT_SUPPORTED', method);
    const mutates = DIRECTOR_STAGE_METHODS.some((each) => each.name === method && each.mutates);
    // On a locked canvas a changing method still runs if validateOnly is exactly true; the text
    // 'true' isn't enough. Methods that don't change anything pass regardless of the lock.
    if (mutates && isCanvasLocked(canvas.getDocument().canvasLocked) && call.params.validateOnly !== true) {
      return refused('canvas_locked', 'the canvas is locked');
    }
    try {
      const data = await answer(call);
      const { historyRef, revision, ledgerId } = data;
      // False when there is no historyRef, and spreading false adds no fields.
      const proof = historyRef !== undefined && { historyRef, revision, ledgerId };
      return { ok: true, data, ...proof };
    } catch (error) {
      // An error without a code is answered as ACTION_FAILED, and one with an empty message
      // repeats its code as the message.
      const { code = 'ACTION_FAILED', message } = error as Error & { code?: string };
      return refused(String(code), message || String(code));
    }
  };
}

/**
 * Builds the model just to measure it and disposes of it again, so nothing of it stays in the
 * scene. The corners are returned as plain arrays. A model without any geometry would leave the
 * box empty, with min at Infinity and max at -Infinity.
 */
function boundsOfModel(model: Parameters<typeof buildCodeModelObject>[0]) {
  const root = buildCodeModelObject(model);
  root.updateMatrixWorld(true);
  const { min, max } = new Box3().setFromObject(root);
  disposeSceneRoot(root);
  return { min: min.toArray(), max: max.toArray() };
}
