// Which of a run's results is the one that was asked for.
import type { PromotedOutput } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyOutputsPromoted } from '../../../config/contracts/comfy/run-requests.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { MediaGenerationResult } from '../generation-request.ts';

/**
 * Other kinds of output are left out before results are matched by position.
 */
const MEDIA: readonly string[] = ['video', 'audio', 'image', '3d'];

/**
 * Takes the first output of the kind that was asked for and turns it into the result of the
 * generation. It throws when none fits, or when the one that fits lacks its asset, its URL or its
 * path.
 */
export function promotedResult(
  {
    outputs,
    run,
  }: Pick<ComfyOutputsPromoted, 'outputs'> & {
    run: { outputs: readonly { mediaType: string }[] };
  },
  kind: string,
  { runId, promptId }: { runId: string; promptId?: string },
): MediaGenerationResult {
  const made = run.outputs.filter(({ mediaType }) => MEDIA.includes(mediaType));
  // An output's own type wins; without one, the run's media output at the same place decides. If
  // the run lists text, image and video, the second untyped output counts as video, since the text
  // is filtered out first.
  const typeOf = ({ mediaType }: PromotedOutput, index: number) => mediaType ?? made[index]?.mediaType;
  const isUntyped = made.length === 0 && outputs.every(({ mediaType }) => mediaType === undefined);
  // With no type known anywhere, a single output is taken for what was asked; of two, neither is.
  const only = outputs.length === 1 && isUntyped ? outputs[0] : undefined;
  const chosen = outputs.find((output, index) => typeOf(output, index) === kind) ?? only;
  if (!chosen?.assetId || !chosen.mediaUrl || !chosen.outputPath) {
    throw failure('MEDIA_PROJECT_OUTPUT_KIND_MISSING');
  }
  const { assetId, nodeId, sha256, size, mediaUrl, outputPath, duration } = chosen;
  // The revision and the ledger entry are those of the last output, even where an earlier one was
  // chosen.
  const last = outputs.at(-1);
  return {
    backend: 'comfyui-workflow',
    status: 'succeeded',
    runId,
    ...(promptId && { promptId, comfyHistoryRef: `comfy-prompt:${promptId}` }),
    assetId,
    nodeId,
    sha256,
    size,
    mediaUrl,
    outputPath,
    ...(isFiniteNumber(duration) && duration > 0 && { duration }),
    ...withoutAbsent({
      canonicalRevision: last?.revision,
      ledgerId: last?.ledgerId,
      historyRef: last?.historyRef,
    }),
    outputs: outputs.map(({ ledgerId, historyRef, mediaType }) => ({ ledgerId, historyRef, mediaType })),
  };
}
