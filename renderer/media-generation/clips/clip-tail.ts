// The last frame of a clip's film: a picture of its own, which the next clip begins with.
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import type { ComfyOutputAsset } from '../comfy-client/comfy-outputs.ts';

export interface ClipTailFrame extends ComfyOutputAsset {
  readonly runId: string;
  /** The picture on the canvas. */
  readonly nodeId: string;
  readonly assetId: string;
}

/** ComfyUI writes last frames into a folder of this name. */
const FOLDER = 'tails';

export interface ClipOutputs {
  readonly assets: readonly ComfyOutputAsset[];
  readonly tailFrame?: ClipTailFrame;
}

/** Of a run whose results are on the canvas. */
export function clipOutputsOf({ runId, outputs, materializedOutputs }: ComfyRunReceipt): ClipOutputs {
  const settled = listOf(materializedOutputs).map(objectOf);
  const made = outputs
    .filter(({ mediaType }) => mediaType !== 'file')
    .map((output, index) => {
      const { filename, subfolder, type, mediaType } = output;
      const { nodeId, assetId, mediaUrl } = settled[index] ?? {};
      const place = { nodeId: textOf(nodeId), assetId: textOf(assetId) };
      return { filename, subfolder, type, mediaType, url: textOf(mediaUrl), ...place, runId };
    });
  const tail = made.find(
    ({ mediaType, subfolder, filename, assetId }) =>
      mediaType === 'image' && assetId && `${subfolder}/${filename}`.split(/[\\/]/).includes(FOLDER),
  );
  const asset = ({ filename, subfolder, type, url }: ComfyOutputAsset) => ({
    filename,
    subfolder,
    type,
    url,
  });
  return {
    assets: made.map(asset),
    ...(tail && {
      tailFrame: { ...asset(tail), runId, nodeId: tail.nodeId, assetId: tail.assetId },
    }),
  };
}

export const tailReference = ({ nodeId, assetId }: ClipTailFrame): ConnectedMediaReference => ({
  nodeId,
  assetId,
  title: '',
  kind: 'image',
  role: 'first-frame',
});
