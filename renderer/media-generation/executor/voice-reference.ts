// Before a text is spoken in the voice of a recording, that recording becomes part of the project and its words part of the
// node: the sound is then made from what the node says.
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { isVoiceWeight } from '../../voices/voice-catalog-view.ts';
import { connectedReferenceAudio } from '../../voices/voice-selection.ts';
import { prepareVoiceReferenceConditioning } from '../voices/voice-conditioning.ts';
import type { ConnectedReference, VoiceWorkflow } from '../voices/voice-reference-text.ts';
import { writeBackReferenceTranscript } from '../voices/write-back-transcript.ts';
import { type PreparedGenerationRequest, placeBeside } from './generation-run.ts';

/**
 * Gives the request back as it came unless a local voice model speaks from a recording. Otherwise
 * the answer holds the prepared voice and the node with the words written to it, so the caller
 * must go on with that and not with its own copy.
 */
export async function withVoiceReference(
  backend: LocalBackend,
  request: PreparedGenerationRequest,
): Promise<PreparedGenerationRequest> {
  const { projectId, canvasId, node, route, operation, workflowVoicePreview } = request;
  const data = dataOf(node);
  const { speakerVoicePath: path = '', speakerVoice, conditioning = [] } = data;
  // A voice set on the node wins over a connected recording.
  const connectedReference = path || speakerVoice ? undefined : referenceOf(data);
  // A weight file is no recording to imitate. A chosen speakerVoice without a path also ends here.
  // Past this line `speaks` has proved that there is a route, on which the `route!` below relies.
  if (!speaks(request) || isVoiceWeight(path) || !(path || connectedReference)) return request;
  const voice = await prepareVoiceReferenceConditioning(
    backend,
    projectId,
    route!.modelId,
    { ...data, operation },
    placeBeside(request),
    await voiceWorkflowOf(backend, route!),
    { connectedReference, canvasId },
  );
  if (!voice) return request;
  const { nodeFields } = voice;
  // A preview leaves the node's text alone.
  const noted = workflowVoicePreview
    ? node
    : await writeBackReferenceTranscript(backend, projectId, node, canvasId, nodeFields);
  // Of several that are connected, the binding has placed each already.
  const isBound = connectedReference && conditioning.length > 0;
  // Here the voice's own conditioning is dropped, or the recording would be given twice; its other
  // fields stay. With an empty list on the node it is kept.
  return { ...request, node: noted, voice: isBound ? { ...voice, conditioning: undefined } : voice };
}

/** Products and services take their references over edges. */
const speaks = ({ kind, operation, route }: PreparedGenerationRequest): boolean =>
  kind === 'audio' &&
  (operation === 'generate' || operation === 'voice-change') &&
  route?.source === 'local' &&
  !route.productId &&
  (route.providerId === 'local-adapter' || route.modelId.startsWith('workflow:'));

function referenceOf({ connectedInputAssets: references = [] }: NodeData): ConnectedReference | undefined {
  const found = connectedReferenceAudio({ references });
  // A recording that no node holds can't serve as a connected reference.
  return found?.nodeId ? { nodeId: found.nodeId, assetId: found.assetId } : undefined;
}

async function voiceWorkflowOf(
  backend: LocalBackend,
  { modelId }: MediaRoute,
): Promise<VoiceWorkflow | undefined> {
  // `workflow:abc` gives the id `abc`, and its digest is read from the backend. Other local models
  // have no workflow to describe.
  if (!modelId.startsWith('workflow:')) return undefined;
  const workflowId = modelId.slice('workflow:'.length);
  const { source_sha256: digest } = objectOf(await backend.workflowDetail({ id: workflowId }));
  return { workflowId, sourceSha256: textOf(digest) };
}
