// Marks the model files that are no model of their own, but a part that a product or a runtime needs.
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import type { ModelCompatibility } from '../../../config/contracts/models/catalog-view.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import { artifactFileMatcher } from '../../../config/contracts/models/product-projection.ts';
import { isInside } from '../../files/contained-path.ts';

type DependencyMark = Pick<ModelCompatibility, 'packageDependency' | 'dependencyRoot' | 'dependencySource'>;

/**
 * The declared parts are worked out once for the whole list; the returned function then needs only
 * a set lookup and the roots for each model.
 */
export function dependencyMarks(
  models: readonly ModelCatalogEntry[],
  runtimeRoots: readonly string[],
  configuration: ModelProductConfiguration | undefined,
): (model: ModelCatalogEntry) => DependencyMark {
  const declared = configuration ? declaredParts(configuration, models) : new Set<string>();
  return ({ id, filePath }) => {
    // The first root that contains the file is the one reported. A root that is the file itself
    // doesn't count.
    const dependencyRoot = runtimeRoots.find((root) => root !== filePath && isInside(root, filePath));
    const isDeclared = declared.has(id);
    if (!dependencyRoot && !isDeclared) return {};
    // When both reasons hold, the registry is named as the source, and the runtime root is still
    // given.
    return {
      packageDependency: true,
      ...(dependencyRoot && { dependencyRoot }),
      dependencySource: isDeclared ? 'model-product-registry' : 'native-runtime-metadata',
    };
  };
}

/** All but the weights that run by themselves, outside ComfyUI. */
function declaredParts(
  { artifacts, products, executionProfiles }: ModelProductConfiguration,
  models: readonly ModelCatalogEntry[],
): ReadonlySet<string> {
  const match = artifactFileMatcher(models);
  const native = new Set(
    executionProfiles.filter(({ backend }) => backend !== 'comfyui').map(({ id }) => id),
  );
  // A product with native weights W and a part V leaves W unmarked and marks V. Under a ComfyUI
  // profile both are marked, as they are when the profile id is unknown.
  const independent = new Set(
    products
      .filter(({ executionProfileId }) => native.has(executionProfileId))
      .map((each) => each.primaryArtifactId),
  );
  const files = artifacts.filter(({ id }) => !independent.has(id)).flatMap((artifact) => artifact.files);
  return new Set(
    files.flatMap((file) => {
      // A file that matches no model, or more than one, marks nothing: a guess could mark the
      // wrong model.
      const [model, another] = match(file);
      return model && !another ? [model.id] : [];
    }),
  );
}
