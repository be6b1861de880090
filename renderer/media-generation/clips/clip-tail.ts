// The last frame of a clip's film: a picture of its own, which the next clip begins with.
import { isTailFrame } from '../../../config/contracts/comfy/comfy-clip-run-identity.ts';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';

export interface ClipTailFrame {
  readonly runId: string;
  /** The picture on the canvas. */
  readonly nodeId: string;
  readonly assetId: string;
}

export interface ClipOutputs {
  /** Something has come of the run. */
  readonly isMade: boolean;
  readonly tailFrame?: ClipTailFrame;
}

/** Of a run whose results are on the canvas. */
export function clipOutputsOf({
  runId,
  outputs,
  materializedOutputs: settled = [],
}: ComfyRunReceipt): ClipOutputs {
  const media = outputs.filter(({ mediaType }) => mediaType !== 'file');
  const at = media.findIndex((output, index) => settled[index]?.assetId && isTailFrame(output));
  const tail = settled[at];
  return {
    isMade: media.length > 0,
    ...(tail && { tailFrame: { runId, nodeId: tail.nodeId, assetId: tail.assetId } }),
  };
}

export const tailReference = ({ nodeId, assetId }: ClipTailFrame): ConnectedMediaReference => ({
  nodeId,
  assetId,
  title: '',
  kind: 'image',
  role: 'first-frame',
});
