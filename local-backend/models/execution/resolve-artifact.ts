// Finds the files of a weight on this machine, and the names under which ComfyUI loads them.
import { isAbsolute } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import type { ArtifactFile, ModelArtifact } from '../../../config/contracts/models/model-product.ts';
import {
  artifactAvailability,
  type IndexedModel,
} from '../../../config/contracts/models/product-projection.ts';

/**
 * Maps each file of an artifact to the indexed model that provides it, and to a name relative to a
 * model folder. The artifact as a whole must be indexed first, and then each file is looked up by
 * itself and its name checked. One file without an acceptable name fails the whole artifact, so a
 * caller never gets a partial list.
 */
export interface ResolvedFile {
  readonly modelId: string;
  readonly runtimeName: string;
  readonly filePath?: string;
  readonly contentSha256?: string;
  /** With links resolved. */
  readonly realPath?: string;
}

export interface ResolvedArtifact {
  readonly artifactId: string;
  readonly files: readonly ResolvedFile[];
}

export function resolveArtifact(
  artifact: Pick<ModelArtifact, 'id' | 'files'>,
  models: readonly IndexedModel[],
): ResolvedArtifact {
  const { status } = artifactAvailability(artifact, models);
  if (status !== 'indexed') throw unavailable(artifact.id, status);
  const files = artifact.files.map((file): ResolvedFile => {
    // Asked again for a single file, so that the id belongs to this file and not to another of the
    // artifact. It is empty when no model is found.
    const [modelId = ''] = artifactAvailability({ id: artifact.id, files: [file] }, models).modelIds;
    const model = models.find(({ id }) => id === modelId);
    const runtimeName = runtimeNameOf(file, model);
    const { filePath } = model ?? {};
    return {
      modelId,
      runtimeName,
      ...(filePath && isAbsolute(filePath) && { filePath }),
      ...(file.sha256 !== undefined && { contentSha256: file.sha256 }),
    };
  });
  return { artifactId: artifact.id, files };
}

/**
 * The extra fields are assigned last, so they replace an artifactId or status of the same name.
 */
export const unavailable = (artifactId: string, status: string, more: object = {}): Error =>
  Object.assign(failure('MODEL_EXECUTION_ARTIFACT_UNAVAILABLE', { artifactId, status }), {
    artifactId,
    status,
    ...more,
  });

function runtimeNameOf({ runtimeName, relativePath }: ArtifactFile, model: IndexedModel | undefined): string {
  const bare = relativePath !== undefined && !/[\\/]/.test(relativePath) ? relativePath : undefined;
  // The declared name wins, then a relative path without folders, then the path in the index. With
  // no declared name, "sub/x.bin" is passed over for the indexed model's path.
  const name = runtimeName ?? bare ?? model?.relativePath;
  // The name must stay relative: "sub/x.bin" passes, while "/x.bin", "C:x.bin", "sub//x.bin" and
  // "../x.bin" are refused. Both kinds of slash separate segments.
  const isSafe =
    typeof name === 'string' &&
    !/^(?:[\\/]|[a-z]:)/i.test(name) &&
    !name.includes('\0') &&
    name.split(/[\\/]/).every((segment) => !['', '.', '..'].includes(segment));
  if (!isSafe) throw failure('MODEL_EXECUTION_RUNTIME_NAME_REQUIRED');
  return name;
}
