// The agent writes a script that draws each frame, keeps it with a drawing of the canvas, and has the desktop film it.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import {
  DRAWING_ANIMATION_PRESET,
  isDrawingAnimationNode,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonBlank, isText, isWholeNumber } from '../../../../config/contracts/json-values.ts';
import { renderGeometry } from '../../../../config/contracts/motion/render-geometry.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import {
  between,
  closed,
  oneOf,
  optional,
  type RecordOf,
  textUpTo,
  where,
  wholeBetween,
} from '../../../../config/contracts/schema.ts';
import { newNodeId } from '../../../canvas-engine/edits/node-factory.ts';
import type { MotionRuntime } from '../../../drawing/motion/new-motion-project.ts';
import { flushPersistenceScope, registerExitGuard } from '../../../persistence/persistence-registry.ts';
import type { AgentMethod, MethodCall } from '../agent-method.ts';
import { applyCanvasOperations } from '../canvas/apply-operations.ts';
import { openCanvas, writeCanvas } from '../canvas/canvas-write.ts';
import { ownMethod } from '../method-rows.ts';

const MAX_TITLE = 100;
/**
 * The check refuses odd sides, and multipleOf states the same rule for whoever reads the schema:
 * 64 and 66 pass, 65 doesn't.
 */
const even = (least: number, most: number) =>
  where(wholeBetween(least, most), (side) => side % 2 === 0, { multipleOf: 2 });
const PARAMETERS = {
  sourceNodeId: optional(textUpTo(120, 1)),
  runtime: oneOf<MotionRuntime>('script', 'remotion', 'three'),
  title: textUpTo(MAX_TITLE, 1),
  source: where(textUpTo(60_000, 1), isNonBlank),
  expectedMotionProjectAssetId: optional(textUpTo(120, 1)),
  width: even(64, 1920),
  height: even(64, 1080),
  fps: wholeBetween(1, 60),
  duration: between(0.1, 60),
};
const LOCKED = 'CANVAS_LOCKED: 当前画布已锁定，不能保存动效';
const AT_WORK = '正在保存并导出 Agent 动效工程。';

/** As a file can be called on every system. */
export function motionTitle(given: unknown): string {
  // Trimming comes first, so that a line break at the end vanishes and doesn't turn into an
  // underscore. What isn't text becomes '' and is refused with the blank titles.
  const title = isText(given) ? given.trim().replaceAll(/[<>:"/\\|?*\p{Cc}]/gu, '_') : '';
  if (title === '' || title.length > MAX_TITLE) throw failure('MOTION_RENDER_INPUT_INVALID');
  return title;
}

/** A drawing is a card like others: who has none yet gets one. */
function drawingRequired({ nodes }: CanvasDocument): Error {
  const ids = nodes.filter(isDrawingAnimationNode).map(({ id }) => id);
  // At most 20 ids are named, which keeps the message short on a canvas full of drawings.
  const known = ids.length > 0 ? ` There are ${ids.slice(0, 20).join(', ')}.` : '';
  const text = `MOTION_RENDER_DRAWING_NODE_REQUIRED: sourceNodeId has to name a drawing.${known} Leave it out, and a new one is added.`;
  return failure('MOTION_RENDER_DRAWING_NODE_REQUIRED', { text });
}

/** Nothing is written over a script that the caller doesn't know of. */
function otherScript(bound: string | undefined): Error {
  // Without a bound script the caller must have passed an id, since two missing values would have
  // matched. That also holds for a call without sourceNodeId, whose drawing is still to be made.
  const how = bound
    ? `The drawing has a script: pass expectedMotionProjectAssetId "${bound}" to put this one in its place.`
    : 'The drawing has no script: leave out expectedMotionProjectAssetId.';
  return failure('MOTION_RENDER_BINDING_CHANGED', { text: `MOTION_RENDER_BINDING_CHANGED: ${how}` });
}

/** The script is kept with it, so that it can be changed. */
async function addDrawing(title: string, { documentHash: _, ...call }: MethodCall): Promise<string> {
  // The id is made here and not taken from the write, so it can be returned without looking for
  // the node afterwards.
  const id = newNodeId();
  const data = { customNodeTypeId: DRAWING_ANIMATION_PRESET.id };
  const operations = [{ op: 'addNode', node: { id, type: 'file', title, data } }];
  const change = {
    action: 'agent.canvas.edit',
    summary: 'Agent 编辑画布',
    // Works on the document that it is handed, not on the one that renderAgentMotion has looked at
    // before.
    apply: (document: CanvasDocument) => applyCanvasOperations(document, operations),
    resultOf: () => ({}),
  };
  await writeCanvas(change, call);
  return id;
}

/**
 * Goes from checks that write nothing, through packing the script, to the writes: the drawing if
 * there is none, the script, and then the film. Nothing here takes back an earlier step. If
 * filming fails, the drawing and its script stay, and a further call has to name both.
 */
async function renderAgentMotion(params: RecordOf<typeof PARAMETERS>, call: MethodCall) {
  const { place, actionId, backend, signal } = call;
  const { projectId, canvasId } = place;
  const { runtime, source, expectedMotionProjectAssetId: expected } = params;
  // Empty strings are refused here like missing ids.
  if (!projectId || !canvasId || !actionId) throw failure('MOTION_RENDER_PROJECT_AUTHORITY_REQUIRED');
  const { document } = await openCanvas(call);
  if (document.canvasLocked) throw failure('CANVAS_LOCKED', { text: LOCKED });
  const named = params.sourceNodeId === undefined ? undefined : nodesById(document).get(params.sourceNodeId);
  // named is undefined both when no id was given and when the id isn't on the canvas. The first
  // leads to a new drawing, the second is an error, and this flag tells them apart.
  const isNamed = params.sourceNodeId !== undefined;
  if (isNamed && !(named && isDrawingAnimationNode(named))) throw drawingRequired(document);
  // Asked before the writes, so that no drawing or script is left behind where nothing could film
  // it.
  if (!backend.offers('renderMotionScript')) throw failure('MOTION_RENDER_DESKTOP_REQUIRED');
  const title = motionTitle(params.title);
  const bound = named && dataOf(named).motionProject?.assetId;
  // Both missing is a drawing without a script, and 'old' on both sides is a replacement that the
  // caller knows of. Any other pair is refused.
  if (bound !== expected) throw otherScript(bound);
  const geometry = renderGeometry(params);
  // Packing and sending aren't needed before.
  const [{ packMotionProjectArchive }, { createMotionProjectFromScript }, { saveMotionProject }] =
    await Promise.all([
      import('../../../drawing/motion/motion-project.ts'),
      import('../../../drawing/motion/new-motion-project.ts'),
      import('../../../drawing/motion/save-motion-project.ts'),
    ]);
  // Packed before the first write, so a script that can't be packed leaves the project as it was.
  const archive = await packMotionProjectArchive(
    createMotionProjectFromScript(title, runtime, source, geometry),
  );
  // Held from before the first write until the film is done or has failed.
  const release = registerExitGuard(AT_WORK);
  try {
    // Changes of the canvas that still wait to be saved go first, ahead of what this method
    // writes.
    await flushPersistenceScope({ projectId, resource: 'canvas' });
    // The last point at which a stop leaves neither a new drawing nor a new script.
    signal.throwIfAborted();
    // A new drawing is added this late because every refusal above would otherwise leave an empty
    // one on the canvas.
    const sourceNodeId = named?.id ?? (await addDrawing(title, call));
    // The save is told which script was bound when the canvas was opened; an empty object stands
    // for none. canSave looks at the signal when it is called, so a stop during the save still
    // counts.
    const { assetId: motionProjectAssetId } = await saveMotionProject(
      { projectId, canvasId, nodeId: sourceNodeId },
      archive,
      { canSave: () => !signal.aborted, expectedBinding: bound ? { assetId: bound } : {}, actionId },
    );
    // A stop while saving ends the call before filming starts; the saved script stays with the
    // drawing.
    signal.throwIfAborted();
    // Ids alone are sent, not the script itself. So the drawing and the script have to be stored
    // before this call.
    const { ok, assetId, nodeId, revision, ledgerId } = await backend.renderMotionScript({
      projectId,
      canvasId,
      sourceNodeId,
      motionProjectAssetId,
      agentActionId: actionId,
    });
    // An answer that says ok but lacks the asset or a ledger number isn't taken as success: the
    // result names both, and ledgerId 7 becomes the historyRef 'project-ledger:7'.
    if (!ok || !assetId || !isWholeNumber(ledgerId)) {
      throw failure('MOTION_RENDER_SETTLEMENT_UNAVAILABLE');
    }
    return {
      data: {
        status: 'succeeded',
        placedOnCanvas: true,
        backend: 'motion-script-render',
        runtime,
        projectId,
        sourceNodeId,
        motionProjectAssetId,
        assetId,
        nodeId,
        name: title,
        canonicalRevision: revision,
        ledgerId,
        historyRef: `project-ledger:${ledgerId}`,
      },
    };
  } finally {
    // Released after an error or a stop too; otherwise the guard would stay registered after the
    // work has ended.
    release();
  }
}

/**
 * Tells the agent how a script for each runtime has to look. The runtimes named here are those of
 * PARAMETERS, so a change to one needs a change to the other.
 */
const DESCRIPTION = [
  'Film a script that draws moving graphics, such as words that move. sourceNodeId names the drawing that keeps it; without one a new one is added. Nothing of it reaches the network. Where the drawing has a script already, pass its id as expectedMotionProjectAssetId.',
  'runtime script: a module with export default function ({ root }) { …; return { prepareFrame(time) { … }, dispose() { … } }; }. The time is in seconds; it draws with the elements that it adds to root.',
  "runtime remotion: a composition of React components in TSX, export default defineComposition({ width, height, fps, duration, component }) with the geometry of this call. What is drawn depends on the time alone. import { defineComposition, defineComponent, field, basicTransformParameters, Instance, ControlPanel, EffectStack, Canvas, GpuCanvas, Image, Video, useTime, evaluateEasing } from '@zolvar/sdk'; import { AbsoluteFill, Easing, Freeze, interpolate, interpolateColors, random, Sequence, Series, spring, useCurrentFrame, useVideoConfig } from 'remotion'.",
  "runtime three: the same, with import { ThreeCanvas } from '@zolvar/sdk/three' around the elements of a scene of three.js, such as <mesh>, moved by useTime().",
].join('\n');

/**
 * renderAgentMotion counts on these parameters for sizes, times and a source that isn't blank; the
 * title is the one that it checks again, by motionTitle.
 */
export const MOTION_METHODS: readonly AgentMethod[] = [
  ownMethod({
    method: 'video.render_motion',
    description: DESCRIPTION,
    parameters: closed(PARAMETERS),
    execute: renderAgentMotion,
  }),
];
