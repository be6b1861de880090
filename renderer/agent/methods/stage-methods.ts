// The agent sets scenes on a 3D stage, in the editor of its card.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  pluginStateHash,
  readPluginNodeState,
} from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import { validateAgentMediaContentItems } from '../../../config/contracts/agents/media-content.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import { removedBy } from '../../../config/contracts/plugins/director/entities.ts';
import type { DirectorScene } from '../../../config/contracts/plugins/director/scene.ts';
import { DIRECTOR_LANGUAGES } from '../../../config/contracts/plugins/director/scene-language.ts';
import { DIRECTOR_STAGE_METHODS } from '../../../config/contracts/plugins/director-stage-methods.ts';
import type { AgentMethod, MethodCall } from './agent-method.ts';
import { openCanvas, requireUnlocked } from './canvas/canvas-write.ts';
import { createEditorCalls, type EditorHost, NO_EDITORS } from './editor-calls.ts';
import { ownMethod } from './method-rows.ts';

const PLUGIN = 'plugin:3d-director-stage';
/** For who has said already what the call does. */
const SAID = { description: 'Edit the scene' };

/**
 * Throws unless the answer is free of both signs of failure: an ok of false, and an error, which
 * counts even beside an ok of true. An answer without ok passes if it has no error.
 */
function requireDone(data: JsonObject): void {
  // A step back that was refused says only why.
  if (data.ok !== false && data.error === undefined) return;
  // Only the failed operations are told, joined by semicolons. Index 2, type remove, code
  // unknown_id, detail her and candidates hero and heroine give "operations[2] remove: unknown_id
  // her, it may be hero or heroine", which the agent can correct by itself.
  const faults = listOf(data.results)
    .filter(isObject)
    .filter(({ ok }) => ok === false)
    .map(({ index, type, code, detail, candidates }) => {
      const meant = listOf(candidates).length > 0 ? `, it may be ${listOf(candidates).join(' or ')}` : '';
      return `operations[${index}] ${type}: ${code} ${detail}${meant}`;
    });
  // Without failed operations the text is the first of note, detail and error that is there.
  const text = faults.join('; ') || String(data.note ?? data.detail ?? data.error);
  throw failure('SURFACE_EDIT_REJECTED', { text });
}

const PICTURES: readonly string[] = ['scene.snapshot', 'model.capture'];

/** The project keeps them, so that the conversation can show them for good. */
async function keptPictures(staged: unknown, seen: unknown, { place, backend, signal }: MethodCall) {
  const { projectId, canvasId } = place;
  const pictures = listOf(staged).map(objectOf);
  const kept: JsonObject[] = [];
  // One after the other, because each write names the revision that was opened for it, and writes
  // at the same time could name the same one.
  for (const [at, picture] of pictures.entries()) {
    // The two lists are matched by position: the first picture told belongs to the first content
    // item.
    const { imageUrl: dataUrl } = objectOf(listOf(seen)[at]);
    // The id is the last part of the path without its ending: "shots/view_1.jpg" gives view_1. A
    // path that doesn't end in .jpg gives none, and the picture is then not written.
    const [, id] = /(?<![^/])([^/]+)\.jpg$/.exec(textOf(picture.path)) ?? [];
    const answer =
      id && isText(dataUrl)
        ? await onNewest(
            () => backend.projectOpen({ projectId, canvasId }),
            ({ revision: expectedRevision }) =>
              backend.projectWriteDirectorCapture({
                projectId,
                canvasId,
                assetId: id,
                dataUrl,
                expectedRevision,
              }),
            signal,
          )
        : undefined;
    const { ok, assetId } = objectOf(answer);
    // A picture that wasn't kept stays in the list without an assetId, so the result has the
    // length and order of what was staged.
    kept.push({ ...picture, ...(ok === true && { assetId }) });
  }
  return kept;
}

export function createStageMethods(host: EditorHost = NO_EDITORS): readonly AgentMethod[] {
  const editor = createEditorCalls(host, PLUGIN);

  /** As it is stored. A call is allowed for the stage as it stood then. */
  async function stageOf(params: JsonObject, call: MethodCall) {
    // This hash covers the state of the stage alone, not the whole canvas, so it is compared below
    // and not handed to openCanvas.
    const { documentHash, ...anyCanvas } = call;
    const nodeId = await editor.openedCard(params, call);
    const { document } = await openCanvas(anyCanvas);
    requireUnlocked(document);
    // A card without any state counts as an empty scene, which has a hash like any other.
    const scene = readPluginNodeState(nodesById(document).get(nodeId), '3d-director-stage') ?? {};
    const hash = await pluginStateHash(scene);
    // Without a hash there is nothing to compare, as for a call that had no preview. With one, any
    // change of the stage since then refuses the call.
    if (documentHash !== undefined && documentHash !== hash) throw failure('STALE_PROJECT_AUTHORITY');
    return { scene: scene as unknown as DirectorScene, hash };
  }

  // One method for each row of the contract. Only scene.edit gets a preview, which has the editor
  // validate the operations without carrying them out.
  return DIRECTOR_STAGE_METHODS.map(({ name: method, description, mutates, parameters }) =>
    ownMethod({
      method,
      description,
      parameters,
      nodeOf: editor.cardOf,
      ...(method === 'scene.edit' && {
        async preview(params, call) {
          const { scene, hash } = await stageOf(params, call);
          // params come after SAID, so a description by the agent wins. Faulty operations throw
          // here, before any targets are worked out.
          requireDone(await editor.ask(method, { ...SAID, ...params, validateOnly: true }, call));
          // Each operation is looked up in the scene as stored, not as the operations before it
          // would leave it. Those that remove nothing add no target.
          const gone = listOf(params.operations)
            .filter(isObject)
            .flatMap((operation) => removedBy(scene, operation) ?? []);
          const targets = gone.map(({ id, label }) => ({ id, title: label || id }));
          return { data: { status: 'validation_only' }, targets, documentHash: hash };
        },
      }),
      async execute(params, call) {
        // Called for its checks alone: a locked canvas or a stage that has changed stops the call
        // before the editor is asked to change anything.
        if (mutates) await stageOf(params, call);
        // Ties a change to the revision it was based on and to the action it belongs to. Methods
        // that only read pass no basis.
        const basisOf = (expectedRevision: number) => ({
          expectedRevision,
          __agentActionId: call.actionId,
        });
        const asked = method === 'scene.edit' ? { ...SAID, ...params } : params;
        const answer = await editor.ask(method, asked, call, mutates ? basisOf : undefined);
        // The pictures themselves are taken out of the data, and go back beside it once they are
        // validated.
        const { contentItems, ...data } = answer;
        requireDone(data);
        const { projectId } = call.place;
        // Comes after requireDone, so nothing of a refused call is written to the project.
        const pictures = PICTURES.includes(method) && (await keptPictures(data.staged, contentItems, call));
        // Whoever reads the scene is about to change it.
        const guide = method === 'scene.get' && { languages: DIRECTOR_LANGUAGES };
        // Later entries win: the kept pictures replace the staged ones of the answer. A part that
        // is false adds no field.
        return {
          data: {
            ...guide,
            ...data,
            ...(pictures && { staged: pictures }),
            ...(data.historyRef !== undefined && { projectId }),
          },
          ...(contentItems !== undefined && { contentItems: validateAgentMediaContentItems(contentItems) }),
        };
      },
    }),
  );
}
