// The agent looks at the film that a timeline makes, and moves the preview of the open editor.
import { validateAgentMediaContentItems } from '../../../../config/contracts/agents/media-content.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { isImportedMedia } from '../../../../config/contracts/media/imported-media.ts';
import {
  checkViewParams,
  FRAME_SIDE,
  MOST_FRAMES,
} from '../../../../config/contracts/plugins/clip-preview.ts';
import { surfaceNodeId } from '../../../../config/contracts/plugins/method-table.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import {
  atLeast,
  closed,
  list,
  oneOf,
  optional,
  type Schema,
  wholeBetween,
} from '../../../../config/contracts/schema.ts';
import { flushPersistenceScope } from '../../../persistence/persistence-registry.ts';
import { snapshotTimeline } from '../../../plugins/clip-studio/timeline-snapshot.ts';
import type { AgentMethod, MethodCall, MethodResult } from '../agent-method.ts';
import { createEditorCalls, type EditorHost } from '../editor-calls.ts';
import { CLIP_PLUGIN, readMethodAuthorityDocument } from './clip-card.ts';
import { clipMediaInputs } from './media-evidence.ts';
import { timelineIn } from './timeline-edit.ts';

const seconds = optional(atLeast(0));

/** Editors may declare more: an agent is offered what is answered. Which of them go together is checked with each call. */
export const OFFERED: Readonly<Record<string, Schema<JsonObject>>> = Object.freeze({
  'project.diagnostics': closed({ surfaceNodeId }),
  'project.view': closed({
    action: oneOf('seek', 'play', 'pause'),
    fromSec: seconds,
    toSec: seconds,
    surfaceNodeId,
  }),
  'project.snapshot': closed({
    times: optional(list(atLeast(0), 1, MOST_FRAMES)),
    fromSec: seconds,
    toSec: seconds,
    count: optional(wholeBetween(1, MOST_FRAMES)),
    maxDim: optional(wholeBetween(FRAME_SIDE.least, FRAME_SIDE.most)),
    surfaceNodeId,
  }),
});

/** Whoever looks at a film has seen the pictures in it, as if he had looked at each of them. */
async function importedIn(
  document: CanvasDocument,
  nodeId: string,
  { backend, place: { projectId } }: MethodCall,
): Promise<{ isImported?: true }> {
  const { assets } = await backend.projectReadModels({ projectId });
  // An asset that the project does not list still becomes an object with its id, so the loop below
  // needs no case for it.
  const assetOf = (assetId: string): ProjectAsset => ({ ...assets[assetId], assetId });
  for (const asset of clipMediaInputs(document, nodeId).map(assetOf)) {
    // Frames show no sound, so audio in the timeline does not count as seen. An asset without a
    // kind does count.
    const isSeen = asset.kind !== 'audio';
    // Assets are asked one after another and the first imported one ends the search. The lookup
    // handed over reads from the same assets, so nothing is fetched again.
    if (isSeen && (await isImportedMedia(asset, async (id) => assetOf(id)))) return { isImported: true };
  }
  // An empty object adds no key when it is spread into the answer; isImported is either true or
  // absent.
  return {};
}

export function createPreviewMethods(
  editors: EditorHost,
): Readonly<Record<string, Pick<AgentMethod, 'execute'>>> {
  // Both methods reach the open editor through these same calls.
  const editor = createEditorCalls(editors, CLIP_PLUGIN);

  /** Of the timeline as it is stored. The editor's own preview stands still meanwhile, where it is open. */
  async function snapshot(params: JsonObject, call: MethodCall): Promise<MethodResult> {
    const { place, backend, signal } = call;
    const { projectId, canvasId } = place;
    // Has to come before the document is read: otherwise an edit still waiting to be written would
    // be missing from the film that is shown.
    await flushPersistenceScope({ projectId });
    const { nodeId, document } = await readMethodAuthorityDocument(params, call);
    // The id as given is taken out, since the node has been found by now. The editor gets the
    // found id instead, and snapshotTimeline gets it as part of the place.
    const { surfaceNodeId: _, ...wanted } = params;
    // An editor counts only if it shows this very node on the same canvas of the same project; one
    // open on another film does not answer for it.
    const isOpen = editors.list(CLIP_PLUGIN, projectId, canvasId).some((each) => each.nodeId === nodeId);
    const where = { projectId, canvasId, nodeId };
    // The two ways answer in the same form. contentItems is split off here because it is returned
    // beside the data, not within it.
    const { contentItems, ...data } = isOpen
      ? await editor.ask('project.snapshot', { ...wanted, surfaceNodeId: nodeId }, call)
      : await snapshotTimeline({
          backend,
          place: where,
          state: timelineIn(document),
          params: wanted,
          signal,
        });
    // Judged by the document read above and not by the frames, so one imported picture anywhere in
    // the film marks the snapshot, even when the times asked for do not show it.
    const imported = await importedIn(document, nodeId, call);
    // Pictures from the editor and from the stored timeline pass the same check before they leave.
    // The mark is spread last, so an answer cannot overwrite it.
    return { data: { ...data, ...imported }, contentItems: validateAgentMediaContentItems(contentItems) };
  }

  return {
    'project.view': {
      async execute({ surfaceNodeId: nodeId, ...wanted }, call) {
        // The node id is kept apart from the check of the view parameters and joined to them
        // afterwards. Where none was given the key is left out altogether, not sent as undefined.
        const asked = { ...checkViewParams(wanted), ...(nodeId !== undefined && { surfaceNodeId: nodeId }) };
        return { data: await editor.ask('project.view', asked, call) };
      },
    },
    'project.snapshot': { execute: snapshot },
  };
}
