// A result is the same asset, node, edge and file however often it is settled: all its names follow from its run.
import { extname } from 'node:path';
import type {
  ComfyRunOutput,
  ComfyRunReceipt,
  OutputMediaType,
} from '../../../../config/contracts/comfy/comfy-run.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';

export interface ComfyOutputDescriptor {
  kind: 'video' | 'audio' | 'image' | 'file';
  mimeType: string;
  /** Of an edge that leads to it. */
  dataType: string;
  /** When it isn't stored under its own. */
  materializedName?: string;
}

/**
 * Being a Record over `OutputMediaType`, the table must have a row for each media type, or it
 * doesn't compile.
 */
type Described = Record<
  OutputMediaType,
  { kind: ComfyOutputDescriptor['kind']; dataType: string; types: Record<string, string>; other: string }
>;

/**
 * Shared by `3d` and `file`: a `.glb` gets its model type under either, and an unlisted extension
 * becomes plain bytes.
 */
const asset = {
  kind: 'file' as const,
  dataType: 'asset',
  types: { '.glb': 'model/gltf-binary', '.gltf': 'model/gltf+json' },
  other: 'application/octet-stream',
};
const DESCRIBED: Described = {
  video: {
    kind: 'video',
    dataType: 'video',
    types: { '.webm': 'video/webm', '.mov': 'video/quicktime' },
    other: 'video/mp4',
  },
  audio: {
    kind: 'audio',
    dataType: 'audio',
    types: {
      '.wav': 'audio/wav',
      '.ogg': 'audio/ogg',
      '.opus': 'audio/ogg',
      '.m4a': 'audio/mp4',
      '.flac': 'audio/flac',
    },
    other: 'audio/mpeg',
  },
  image: {
    kind: 'image',
    dataType: 'image',
    types: { '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.webp': 'image/webp' },
    other: 'image/png',
  },
  '3d': asset,
  file: asset,
};

/**
 * The media type picks the row and the extension only refines it: a video `a.MOV` becomes
 * `video/quicktime`, while `a.mp4` isn't listed and falls to `other`, `video/mp4`.
 */
export function describeOutput({ mediaType, filename }: ComfyRunOutput): ComfyOutputDescriptor {
  const { kind, dataType, types, other } = DESCRIBED[mediaType];
  return { kind, dataType, mimeType: types[extname(filename).toLowerCase()] ?? other };
}

/**
 * Drops the hyphens and keeps 24 characters: `12345678-90ab-cdef-1234-567890abcdef` gives
 * `1234567890abcdef12345678`. The names below are built on this, so another length would give
 * settled results new names.
 */
const keyOf = (runId: string) => runId.replaceAll('-', '').slice(0, 24);

/**
 * The index tells the outputs of one run apart, so an output must keep its index each time the run
 * is settled.
 */
export const outputAssetId = (runId: string, index: number) => `asset:comfy_${keyOf(runId)}_${index}`;
export const outputNodeId = (runId: string, index: number, kind: string) =>
  `comfy_${kind}_${keyOf(runId)}_${index}`;
/**
 * Follows from the two ends alone, so joining the same nodes again gives the same edge.
 */
export const outputEdgeId = (sourceNodeId: string, nodeId: string) =>
  `edge_comfy_${sha256(`${sourceNodeId}:${nodeId}`).slice(0, 24)}`;
export const exportName = (runId: string, index: number, name: string) =>
  `generated-${keyOf(runId)}-${index}-${name}`;

/** Whether a node or an asset holds this very result. */
export function isBoundTo(provenance: unknown, run: ComfyRunReceipt, output: ComfyRunOutput): boolean {
  // These are the fields that `metadataOf` writes as provenance; renaming one there would make
  // results that are already stored look unbound.
  const bound = objectOf(provenance);
  return (
    bound.runId === run.runId &&
    bound.promptId === run.promptId &&
    bound.workflowId === run.workflowId &&
    bound.outputNodeId === output.nodeId &&
    bound.outputFilename === output.filename
  );
}
