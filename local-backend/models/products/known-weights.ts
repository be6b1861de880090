// What is known of the weights that products declare, from proofs that were made before: nothing is read of them here.
import type { ArtifactFile, ModelArtifact } from '../../../config/contracts/models/model-product.ts';
import {
  artifactFileMatcher,
  type IndexedModel,
} from '../../../config/contracts/models/product-projection.ts';
import type {
  CachedWeightInspection,
  InspectedFile,
  InspectionScope,
  WeightInspectionRequirements,
} from '../../../config/contracts/models/registry/registry-catalog.ts';
import type { ModelWeightInspectionService } from '../weights/weight-inspection-service.ts';

/**
 * One declared file is enough here, whereas `isVerified` asks for a declaration on every file.
 */
export const requiresInspection = ({ files }: ModelArtifact): boolean => files.some(isDeclared);

const isDeclared = ({ inspection, bytes }: ArtifactFile): boolean =>
  inspection !== undefined || bytes !== undefined;

export function declaredInspectionRequirements(
  artifacts: readonly ModelArtifact[],
  selectionScope: InspectionScope = 'artifact',
): WeightInspectionRequirements {
  // Both lists come from the same test with opposite answers, so each artifact is in exactly one
  // of them.
  const idsWhere = (requires: boolean) =>
    artifacts.filter((artifact) => requiresInspection(artifact) === requires).map(({ id }) => id);
  return {
    scope: 'declared-file-identity-only',
    selectionScope,
    artifactIdsWithRequiredInspection: idsWhere(true),
    artifactIdsWithoutDeclaredInspection: idsWhere(false),
    missingDeclarationsCauseRejection: false,
    generationReadinessVerified: false,
    runtimeVerificationScope: 'this-inspection-only-not-historical-runtime-state',
  };
}

export interface KnownWeights {
  inspectionOf(artifacts: readonly ModelArtifact[], scope?: InspectionScope): CachedWeightInspection;
  /** Whether the content of every file was proven to be what is declared. */
  isVerified(artifact: ModelArtifact): boolean;
}

/** For one answer: products share their parts, so each artifact is looked up once. */
export function knownWeights(
  inspector: Pick<ModelWeightInspectionService, 'peek'>,
  models: readonly IndexedModel[],
): KnownWeights {
  const match = artifactFileMatcher(models);
  // Keyed by the artifact's id alone and not refreshed, which is why the object should serve one
  // answer and then be dropped: an inspection finished later would not show.
  const known = new Map<string, readonly InspectedFile[]>();

  function filesOf({ id, files }: ModelArtifact): readonly InspectedFile[] {
    let found = known.get(id);
    // Files without a declaration are left out of the result, not reported with a status.
    found ??= files.filter(isDeclared).map((file) => ({ artifactId: id, ...lookUp(file) }));
    known.set(id, found);
    return found;
  }

  function lookUp(file: ArtifactFile) {
    // Two hits are enough to know that the file can't be told apart, so further ones are not
    // looked at.
    const [model, another] = match(file);
    if (!model) return { status: 'missing' } as const;
    if (another) return { status: 'ambiguous' } as const;
    // Asks for metadata only, while `withProvenContent` peeks without that option because it needs
    // the digest.
    return inspector.peek(model, file, { metadataOnly: true }) ?? ({ status: 'not-inspected' } as const);
  }

  return {
    inspectionOf: (artifacts, scope) => ({
      runtimeVerified: false,
      inspectionRequirements: declaredInspectionRequirements(artifacts, scope),
      files: artifacts.flatMap(filesOf),
    }),
    // The first test is needed because `filesOf` leaves undeclared files out: without it, an
    // artifact with one proven and one undeclared file would pass.
    isVerified: (artifact) =>
      artifact.files.every(isDeclared) &&
      filesOf(artifact).every(
        (file) =>
          file.status === 'matched' &&
          'identityVerification' in file &&
          file.identityVerification === 'matched',
      ),
  };
}

/** The index with the digests of the contents that were proven. */
export function withProvenContent<Model extends IndexedModel>(
  artifacts: readonly ModelArtifact[],
  models: readonly Model[],
  inspector: Pick<ModelWeightInspectionService, 'peek'>,
  copyOf: (model: Model, contentSha256: string) => Model,
): readonly Model[] {
  const match = artifactFileMatcher(models);
  // Keyed by the model object itself, so the lookup below works only with the same objects that
  // `match` was built from.
  const proven = new Map<Model, string>();
  for (const file of artifacts.flatMap(({ files }) => files)) {
    // A declared size alone is not enough here; without `inspection` the file is skipped, as it is
    // when no model or more than one fits.
    const [model, another] = file.inspection ? match(file) : [];
    if (!model || another) continue;
    const receipt = inspector.peek(model, file);
    if (receipt?.status !== 'matched' || !('contentSha256' in receipt)) continue;
    if (receipt.identityVerification === 'matched' && receipt.contentSha256)
      proven.set(model, receipt.contentSha256);
  }
  // With nothing proven the given array itself is returned. Otherwise the array is new, but models
  // without a proof stay the same objects.
  return proven.size
    ? models.map((model) => (proven.has(model) ? copyOf(model, proven.get(model)!) : model))
    : models;
}
