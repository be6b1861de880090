// Puts media of the project into ComfyUI's input folder, under names that tell their content.
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { StagedInputValue } from '../../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { RunEndpoint, SourceReference } from '../../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyPromptGraph } from '../../../../config/contracts/comfy/prompt-graph.ts';
import {
  isDigest,
  isNonEmptyText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { isPlaylistFile } from '../../../assets/probe-report.ts';
import { withoutWhereabouts } from '../../../assets/without-whereabouts.ts';
import { type ComfyEndpoint, comfyFetch, type RemoteComfyEndpoint } from '../../../comfy/comfy-endpoint.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import type { StagedImage, VideoRegionSource } from '../../../media/local-edits/local-edit.ts';
import { boundedJson } from '../../../network/bounded-body.ts';
import type { createComfyImageSourcePreparation } from './image-source-preparation.ts';

/**
 * `prepareVideoAnnotationMask` may be left out: staging then works for everything but a request
 * with a `videoAnnotation`, which fails with VIDEO_REPAIR_MASK_SOURCE_INVALID.
 */
export interface StagingCollaborators {
  projectRepository: {
    openProject(projectId: string, view?: { canvasId?: string }): Promise<ProjectSnapshot>;
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | undefined>;
  };
  fileStorage: Pick<ProjectFileStorage, 'resolveAsset' | 'hashFile' | 'MAX_UPLOAD_BYTES'>;
  imageSourcePreparation: ReturnType<typeof createComfyImageSourcePreparation>;
  /** Makes what a model is shown of a region that is repaired in a film: its mask, or a clip of it. */
  prepareVideoAnnotationMask?: (request: VideoRegionSource) => Promise<StagedImage>;
  fetchImpl: typeof fetch;
}

/**
 * `kind` does double duty: it picks the row of `EXTENSIONS` and must also be the first half of the
 * asset's MIME type. `inputNodeId` and `parameter` come back unchanged in the result, so that the
 * caller knows which input the uploaded name belongs to.
 */
export interface SourceToStage {
  projectId: string;
  assetId: string;
  inputNodeId: string;
  parameter: string;
  kind: string;
  graph: ComfyPromptGraph;
  /** The asset must be known by its digest. */
  needsIdentity?: boolean;
  /**
   * A `videoAnnotation` decides the path whatever `kind` says, while `imageAnnotation` is read for
   * images alone. `sourceMask` goes with either: as the region of a film or as the model's mask of
   * an image. Other media leave it unread.
   */
  imageAnnotation?: JsonObject;
  videoAnnotation?: JsonObject;
  sourceMask?: JsonObject;
}

/**
 * The inherited `value` is the file name that ComfyUI answered with. `sourceReference` tells of
 * the project's own file instead, even where something prepared from it was uploaded.
 */
export interface StagedInput extends StagedInputValue {
  sourceReference: SourceReference;
}

/**
 * Matched against the whole extension, with its dot and in lower case: `.jpeg` passes as an image,
 * `.svg` doesn't. A kind that has no row here is refused.
 */
const EXTENSIONS: Readonly<Record<string, RegExp>> = {
  image: /^\.(png|jpe?g|webp|avif|bmp|gif)$/,
  audio: /^\.(wav|mp3|m4a|aac|flac|ogg|opus|wma)$/,
  video: /^\.(mp4|mov|mkv|webm|avi|mpeg|mpg|m4v)$/,
};
const UPLOAD_MS = 30_000;
const MAX_ANSWER_BYTES = 1024 ** 2;

export type StageSource = ReturnType<typeof createSourceStaging>;

/**
 * Everything that can refuse a source comes before the upload: the asset's state, its type, its
 * size, its digest, then the preparation. A request that fails on one of these has therefore put
 * nothing into ComfyUI's folder.
 */
export function createSourceStaging(collaborators: StagingCollaborators) {
  const { projectRepository, fileStorage, imageSourcePreparation, fetchImpl } = collaborators;
  const { MAX_UPLOAD_BYTES: maximumBytes } = fileStorage;

  // Sends one staged file and answers the name under which ComfyUI has stored it, which is what
  // the graph's input has to hold.
  async function upload(endpoint: RunEndpoint, { bytes, extension, identity }: StagedImage): Promise<string> {
    const { mode, private: isNear } = endpoint as RemoteComfyEndpoint;
    // Whose machine that is sees what is shown, as paid services do.
    const isFarAway = mode === 'remote-comfyui' && !isNear;
    // Only the bytes that leave are changed. The name below still carries the digest of the staged
    // bytes, so the same source has the same name on a near and a far endpoint.
    const sent = isFarAway ? withoutWhereabouts(Buffer.from(bytes)) : bytes;
    const body = new FormData();
    // The name follows from the content, and `overwrite` is set below: staging the same bytes
    // again replaces the file instead of adding a numbered copy beside it.
    body.append('image', new Blob([Uint8Array.from(sent)]), `ql-${identity.sha256}${extension}`);
    body.append('subfolder', '');
    body.append('type', 'input');
    body.append('overwrite', 'true');
    const response = await comfyFetch(fetchImpl, endpoint as ComfyEndpoint, '/upload/image', {
      method: 'POST',
      body,
      signal: AbortSignal.timeout(UPLOAD_MS),
    });
    if (!response.ok) {
      // The body of a refusal isn't read, so it is cancelled to let go of the connection.
      await response.body?.cancel();
      throw new Error(`comfy_upload_${response.status}`);
    }
    const answer = objectOf(await boundedJson(response, MAX_ANSWER_BYTES));
    // ComfyUI may store a file under another name than the one sent, so its answer counts. As that
    // goes into a graph, it must be a bare file name: `ql-ab12.png` passes, `../ql-ab12.png` fails
    // on its slash. A subfolder or another type would make the bare name point elsewhere.
    const name = textOf(answer.name);
    const isExpected =
      /^[A-Za-z0-9_ .()-]+$/.test(name) &&
      name.toLowerCase().endsWith(extension) &&
      answer.subfolder === '' &&
      answer.type === 'input';
    if (!isExpected) throw new Error('comfy_upload_response_invalid');
    return name;
  }

  return async (endpoint: RunEndpoint, request: SourceToStage): Promise<StagedInput> => {
    const { projectId, assetId, inputNodeId, parameter, kind, graph } = request;
    const { imageAnnotation, videoAnnotation, sourceMask } = request;
    const asset = await projectRepository.getAsset(projectId, assetId);
    // Only an explicit `false` makes an asset unavailable; one that says nothing of `available` is
    // taken.
    if (!asset?.artifactPath || asset.available === false || asset.tombstoned) {
      throw new Error('comfy_source_asset_missing');
    }
    const file = fileStorage.resolveAsset(projectId, asset.artifactPath);
    const extension = extname(file).toLowerCase();
    // An asset without a MIME type is judged by its extension and content alone. With one,
    // `image/png` suits the kind `image`, and `video/mp4` doesn't.
    const isOfKind = !asset.mimeType || asset.mimeType.startsWith(`${kind}/`);
    // ComfyUI would follow a playlist to other files, too.
    if (!EXTENSIONS[kind]?.test(extension) || !isOfKind || (await isPlaylistFile(file))) {
      throw new Error(`comfy_source_${kind}_type_unsupported`);
    }
    const tooLarge = () => new Error('comfy_source_asset_too_large');
    // Asked first, so that a file that is far too large isn't read through just to be refused.
    if ((await stat(file)).size > maximumBytes) throw tooLarge();
    const identity = await hashInBlocks(file);
    // The file may have grown since `stat`; this size belongs to the bytes that were hashed.
    if (identity.size > maximumBytes) throw tooLarge();
    // This asks only whether there is a well-formed digest to compare with and a file that isn't
    // empty. Whether the digest is the right one is checked next.
    const isKnown = isDigest(asset.sha256) && identity.size > 0;
    if (request.needsIdentity && !isKnown) throw new Error('comfy_source_audio_identity_invalid');
    // An asset without a recorded digest gets past this, unless the request has set
    // `needsIdentity`.
    if (asset.sha256 && asset.sha256 !== identity.sha256) {
      throw new Error('comfy_source_asset_integrity_mismatch');
    }

    let staged: StagedImage;
    // Must come before the check for images: what is made for a film's region is staged in place
    // of the film, whatever the kind.
    if (videoAnnotation) {
      const { prepareVideoAnnotationMask: prepare } = collaborators;
      if (!prepare) throw new Error('VIDEO_REPAIR_MASK_SOURCE_INVALID');
      const region = { annotation: videoAnnotation, region: sourceMask };
      staged = await prepare({ projectId, assetId, ...region, source: file });
    } else if (kind === 'image') {
      staged = await imageSourcePreparation.prepare({
        graph,
        inputNodeId,
        parameter,
        source: file,
        identity,
        maximumBytes,
        annotation: imageAnnotation,
        modelMask: sourceMask,
      });
    } else {
      // Sound and whole films go up as they are, read into memory at once; the size checks above
      // bound that.
      staged = { bytes: await readFile(file), extension, identity };
    }
    const { preparation } = staged;
    // The spread `identity` is that of the project's file. If the staged file was prepared from
    // it, its own digest and size are added as `stagedSha256` and `stagedSize`, so both ends of
    // the preparation stay traceable.
    return {
      node_id: inputNodeId,
      parameter,
      value: await upload(endpoint, staged),
      sourceReference: {
        assetId,
        kind,
        ...identity,
        node_id: inputNodeId,
        parameter,
        ...(preparation && {
          preparation,
          stagedSha256: staged.identity.sha256,
          stagedSize: staged.identity.size,
        }),
      },
    };
  };
}

/** The asset that the user has picked for one input; nothing when he has picked none. */
export async function stageSelectedSource(
  stage: StageSource,
  endpoint: RunEndpoint,
  request: JsonObject,
  projectId: string,
  graph: ComfyPromptGraph,
): Promise<StagedInput | undefined> {
  const { sourceAssetId, sourceInputNodeId, sourceInputParameter, sourceInputKind } = request;
  // Nothing is picked only when both fields are undefined. An asset without a node, a node without
  // an asset, or an empty text is an error, not a missing choice.
  if (sourceAssetId === undefined && sourceInputNodeId === undefined) return undefined;
  if (!isNonEmptyText(sourceAssetId) || !isNonEmptyText(sourceInputNodeId)) {
    throw new Error('comfy_source_image_invalid');
  }
  // A field that is absent, null or otherwise falsy counts as no annotation, so it can't switch
  // staging to the path for films.
  const annotation = (name: string) => (request[name] ? objectOf(request[name]) : undefined);
  // A request that names neither parameter nor kind means an image for an input called `image`.
  // Sound alone is held to a recorded digest.
  return stage(endpoint, {
    projectId,
    graph,
    assetId: sourceAssetId,
    inputNodeId: sourceInputNodeId,
    parameter: textOf(sourceInputParameter) || 'image',
    kind: textOf(sourceInputKind) || 'image',
    needsIdentity: sourceInputKind === 'audio',
    imageAnnotation: annotation('imageAnnotation'),
    videoAnnotation: annotation('videoAnnotation'),
    sourceMask: annotation('sourceMask'),
  });
}
