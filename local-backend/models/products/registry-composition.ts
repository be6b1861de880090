// Lays the user's records over the shipped ones, forgiving what an older version of the program wrote.
import { failureOf } from '../../../config/contracts/failure.ts';
import type {
  ComponentSet,
  ModelProductConfiguration,
  ModelProductFragment,
} from '../../../config/contracts/models/model-product.ts';
import { mergeModelProductConfigurations } from '../../../config/contracts/models/product-merge.ts';
import type { RegistryDiagnostic } from '../../../config/contracts/models/registry/registry-snapshot.ts';

export interface ComposedRegistry {
  readonly configuration: ModelProductConfiguration;
  readonly overrides: ModelProductFragment;
  readonly diagnostics: readonly RegistryDiagnostic[];
}

const KIND_FIELD = 'component.alternativeKind';

/**
 * The user's copy of a shipped weight may date from before weights had a kind. Where it serves as an alternative, the whole
 * shipped record stands in for it; nothing is guessed, and nothing written.
 */
export function composeReadableConfiguration(
  shipped: ModelProductConfiguration,
  overrides: ModelProductFragment,
): ComposedRegistry {
  try {
    return { configuration: mergeModelProductConfigurations(shipped, overrides), overrides, diagnostics: [] };
  } catch (error) {
    const outdated =
      failureOf(error).values.field === KIND_FIELD ? artifactsWithoutKind(shipped, overrides) : [];
    if (!outdated.length) throw error;
    const artifacts = overrides.artifacts!.filter(({ id }) => !outdated.includes(id));
    const reduced = { ...overrides, artifacts };
    return {
      configuration: mergeModelProductConfigurations(shipped, reduced),
      overrides: reduced,
      diagnostics: outdated.map((recordId) => ({
        code: 'MODEL_PRODUCT_OVERRIDE_IGNORED',
        field: KIND_FIELD,
        recordId,
      })),
    };
  }
}

function artifactsWithoutKind(shipped: ModelProductConfiguration, overrides: ModelProductFragment): string[] {
  const own = new Map((overrides.componentSets ?? []).map((set) => [set.id, set]));
  const sets: ComponentSet[] = [...shipped.componentSets.filter(({ id }) => !own.has(id)), ...own.values()];
  const exchangeable = new Set(
    sets
      .flatMap(({ components }) => components)
      .filter(({ alternativeArtifactIds }) => alternativeArtifactIds?.length)
      .flatMap(({ artifactId, alternativeArtifactIds = [] }) => [artifactId, ...alternativeArtifactIds]),
  );
  const withKind = new Set(shipped.artifacts.filter((each) => each.componentKind).map(({ id }) => id));
  return (overrides.artifacts ?? [])
    .filter(({ id, componentKind }) => !componentKind && withKind.has(id) && exchangeable.has(id))
    .map(({ id }) => id);
}
