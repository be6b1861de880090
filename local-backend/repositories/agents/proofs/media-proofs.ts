// Proofs of media: that what was made is in the project. Who makes media in another way adds his proof here.
import { isObject, isText, listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { type ActionClaim, assetOf, isDerived, nodeOf, placementOf, sameNumber } from './action-claim.ts';
import { generatedMediaActionEvidence } from './generated-media.ts';
import { isContinuedInPlace, isPanoramaContinued } from './panorama-proofs.ts';
import { audioTranscriptionEvidence } from './transcript-proof.ts';

const PROMPT = /^comfy-prompt:([A-Za-z0-9][A-Za-z0-9_-]{0,127})(:cancel)?$/;

/** By ComfyUI, or by another model. */
export const isFilmMade = (claim: ActionClaim): boolean =>
  isComfyFilmMade(claim) || generatedMediaActionEvidence(claim);

/** A ComfyUI run that has put its films into the project. */
function isComfyFilmMade(claim: ActionClaim): boolean {
  const { action, result, ledgerId } = claim;
  const { payload } = claim.ledger() ?? {};
  const { backend, runId, promptId, comfyHistoryRef, outputs } = result;
  const isComfy =
    backend === 'comfyui-workflow' ||
    (backend === undefined && ['plugin:comfyui', 'comfyui'].includes(action.pluginId));
  return (
    isComfy &&
    payload !== undefined &&
    isText(runId) &&
    payload.runId === runId &&
    payload.promptId === promptId &&
    PROMPT.exec(textOf(comfyHistoryRef))?.[1] === promptId &&
    listOf(outputs)
      .filter(isObject)
      .some((output) => output.historyRef === action.surfaceHistoryRef && output.ledgerId === ledgerId)
  );
}

export function isMediaMade(claim: ActionClaim): boolean {
  // A transcript has a proof of its own, and no other counts for it.
  if ((claim.params.actionId ?? claim.result.actionId) === 'audio.transcribe')
    return audioTranscriptionEvidence(claim);
  if (!claim.ledger()) return false;
  const isRepair = isContinuedInPlace(claim) && isPanoramaContinued(claim);
  return isRepair || isComfyMediaMade(claim) || isTransformed(claim) || generatedMediaActionEvidence(claim);
}

function isComfyMediaMade(claim: ActionClaim): boolean {
  const { backend, runId, assetId, outputPath } = claim.result;
  return (
    backend === 'comfyui-workflow' &&
    [runId, assetId, outputPath].every(isText) &&
    claim.ledger()?.payload?.runId === runId
  );
}

/** Made by the program itself from what another card shows. */
function isTransformed(claim: ActionClaim): boolean {
  const { params, result, ledgerId } = claim;
  if (result.backend !== 'native-runtime') return false;
  const answered = listOf(objectOf(result.response).outputs).filter(isObject);
  const output = (answered.length > 0 ? answered : [result]).find((each) =>
    sameNumber(each.ledgerId, ledgerId),
  );
  if (!output) return false;
  const { assetId, nodeId, outputPath } = output;
  const sourceNodeId = String(result.sourceNodeId ?? params.sourceNodeId ?? '');
  const source = nodeOf(claim, sourceNodeId);
  const sourceAssetId = objectOf(source?.data).assetId ?? source?.assetId;
  const provenance = objectOf(assetOf(claim, assetId)?.provenance);
  // The very same bytes were there before: their origin tells of another time.
  const isShared = !listOf(claim.ledger()?.payload?.assets).includes(assetId);
  return (
    [assetId, nodeId, outputPath].every(isText) &&
    placementOf(claim.ledger(), assetId, nodeId) !== undefined &&
    source !== undefined &&
    isDerived(claim.document(), sourceNodeId, nodeId) &&
    // What the call has left open, the user's words or the card have said.
    (params.actionId === undefined || params.actionId === result.actionId) &&
    (params.sourceNodeId === undefined || params.sourceNodeId === sourceNodeId) &&
    (isShared ||
      (provenance.source === 'local-media-transform' &&
        provenance.actionId === result.actionId &&
        provenance.sourceAssetId === sourceAssetId))
  );
}

/** A prompt that was given to ComfyUI, or taken back. */
export function isPromptKnown({ action, result }: ActionClaim): boolean {
  const [, prompt, cancel] = PROMPT.exec(textOf(action.surfaceHistoryRef)) ?? [];
  const isCancelled = cancel !== undefined;
  return (
    prompt === (result.promptId ?? result.prompt_id) &&
    isCancelled === (action.method === 'workflow.interrupt')
  );
}
