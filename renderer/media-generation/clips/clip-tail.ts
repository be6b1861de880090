// The last frame of a clip's film: a picture of its own, which the next clip begins with.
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

/** ComfyUI writes last frames into a folder of this name. */
const FOLDER = 'tails';

/** Of a run whose results are on the canvas. */
export function clipOutputsOf({
  runId,
  outputs,
  materializedOutputs: settled = [],
}: ComfyRunReceipt): ClipOutputs {
  const media = outputs.filter(({ mediaType }) => mediaType !== 'file');
  const at = media.findIndex(
    ({ mediaType, subfolder, filename }, index) =>
      mediaType === 'image' &&
      settled[index]?.assetId &&
      `${subfolder}/${filename}`.split(/[\\/]/).includes(FOLDER),
  );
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
