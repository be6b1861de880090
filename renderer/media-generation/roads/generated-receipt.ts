// What the services answer once they have written a result, or could not write it.
import { type Failure, failure } from '../../../config/contracts/failure.ts';
import { withoutAbsent } from '../../../config/contracts/json-values.ts';
import type {
  GeneratedMediaReceipt,
  GeneratedMediaRefusal,
} from '../../../config/contracts/models/adapter-requests.ts';
import { mediaGenerationSettlementError } from '../failures/generation-errors.ts';
import type { MediaGenerationResult } from '../generation-request.ts';

/** Some services name the entry of the history themselves. */
type Receipt = Partial<Omit<GeneratedMediaReceipt, 'ok'>> & { historyRef?: string };

export function receiptResult(backend: string, receipt: Receipt): MediaGenerationResult {
  const { assetId, nodeId, outputPath, sha256, revision, ledgerId, metadata, writebackTiming } = receipt;
  const ofLedger = ledgerId === undefined ? undefined : `project-ledger:${ledgerId}`;
  return {
    backend,
    status: 'succeeded',
    ...withoutAbsent({ assetId, nodeId, outputPath, sha256, canonicalRevision: revision, ledgerId }),
    ...withoutAbsent({ historyRef: receipt.historyRef ?? ofLedger, metadata, writebackTiming }),
  };
}

/** A result that exists is named, so that the next attempt brings it in and makes nothing. */
export function refusalError(refusal: GeneratedMediaRefusal): Error & Failure {
  const { errorCode, code, error, message, recoverableOutputPath, values } = refusal;
  const name = errorCode ?? code ?? error ?? 'GENERATED_MEDIA_SETTLEMENT_FAILED';
  if (recoverableOutputPath) return mediaGenerationSettlementError(name, recoverableOutputPath);
  return failure(name, { ...values, ...(message && message !== name && { text: message }) });
}
