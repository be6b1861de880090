// Notes in the node what its recording says, so that a sound made from it can be told from one made before.
import {
  audioGenerationRecipe,
  audioGenerationRecipeMatches,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { hasOnly, isObject, objectOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { createNodeParameterConfiguration } from '../../model-routes/node-parameters/node-parameter-configuration.ts';
import { createNodeParameterPlatformRequest } from '../../model-routes/node-parameters/platform-request.ts';
import { applyVoiceReferenceSource, voiceReferenceSource } from '../../voices/voice-reference-source.ts';
import { isVoiceText } from './voice-reference-text.ts';

/** Stands for the request of an agent; no canvas has it. */
const AGENT_REQUEST = 'agent_audio_generation_request';

/**
 * Returns the node with the words in it, which the caller has to use from then on. Stored nodes
 * are compared before the write and after it, so a node that changed meanwhile stops the work with
 * an error.
 */
export async function writeBackReferenceTranscript(
  backend: LocalBackend,
  projectId: string,
  node: CanvasNode,
  canvasId: string | undefined,
  fields: { readonly speakerVoiceText: string } | undefined,
): Promise<CanvasNode> {
  // There are no fields when the node already holds the right words, so nothing is opened or
  // written.
  if (!fields) return node;
  // Nothing but the transcript may be written on this road; a further key or a text that is blank
  // or too long is refused.
  if (!hasOnly(fields, ['speakerVoiceText']) || !isVoiceText(fields.speakerVoiceText)) {
    throw new Error('MEDIA_AUDIO_REFERENCE_FIELDS_INVALID');
  }
  const data = dataOf(node);
  // The patch is worked out from the node's present source together with the new words, and laid
  // over the old data in a copy; the node passed in stays as it is.
  const patch = applyVoiceReferenceSource(data, voiceReferenceSource(data), fields);
  const updated = { ...node, data: { ...node.data, ...patch } };
  // This node can't be looked up in a project, so the updated copy is returned without storing it.
  if (node.id === AGENT_REQUEST) return updated;
  const { projectOpen } = backend;

  // Opens the project anew at each call and compares the recipe of the expected node with the
  // stored one. A missing node, another project or another canvas counts as not stored.
  const isStored = async (expected: CanvasNode): Promise<boolean> => {
    const opened = await projectOpen({ projectId, ...(canvasId && { canvasId }) });
    const { canonicalCanvasId } = opened.document;
    if (opened.projectId !== projectId) return false;
    // Compared only where both ids are known; a document without a canonical id isn't refused for
    // that.
    if (canvasId && canonicalCanvasId && canonicalCanvasId !== canvasId) return false;
    const stored = opened.document.nodes.find(({ id }) => id === expected.id);
    return stored !== undefined && audioGenerationRecipeMatches(audioGenerationRecipe(expected), stored);
  };
  const requireSource = async () => {
    if (!(await isStored(node))) throw new Error('MEDIA_AUDIO_GENERATION_SOURCE_CHANGED');
  };

  await requireSource();
  const configuration = createNodeParameterConfiguration({
    request: createNodeParameterPlatformRequest(backend),
  });
  const loaded = await configuration.load('', { projectId, canvasId, nodeId: node.id });
  // Asked a second time because the node may have changed while its parameters were loading; the
  // values to be written come from that loading.
  await requireSource();
  if (!isObject(objectOf(loaded.schema.properties).speakerVoiceText)) {
    throw new Error('MEDIA_AUDIO_REFERENCE_TRANSCRIPT_UNSUPPORTED');
  }
  // The loaded values go along, so the other parameters keep their state. The snapshot tells
  // `apply` on which state the change is based.
  await configuration.apply('', { ...loaded.value, ...fields }, loaded.snapshot);
  // The write counts only once the project, opened again, holds a node that matches the updated
  // recipe.
  if (!(await isStored(updated))) throw new Error('MEDIA_AUDIO_REFERENCE_WRITEBACK_UNCONFIRMED');
  return updated;
}
