// Which reviewed runtimes the products need whose weights lie in a package.
import { isAbsolute, resolve, sep } from 'node:path';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import {
  artifactAvailability,
  type IndexedModel,
} from '../../../config/contracts/models/product-projection.ts';
import type { RuntimePreparationRequest } from '../reviewed-runtime/reviewed-runtime-preparation.ts';

/** What the weights are decides, never what a file or a model is called. */
export function packageRuntimePreparations({
  packageRoot,
  models,
  configuration,
  sharedRoot,
}: {
  packageRoot: unknown;
  models: readonly IndexedModel[];
  configuration: ModelProductConfiguration;
  sharedRoot: string;
}): RuntimePreparationRequest[] {
  // A relative path would be resolved against the folder in which the process runs, so it finds
  // nothing instead.
  if (typeof packageRoot !== 'string' || !isAbsolute(packageRoot)) return [];
  // The closing separator keeps neighbours out: '/models/sd' must not own
  // '/models/sd-large/a.safetensors'.
  const root = resolve(packageRoot) + sep;
  const own = new Set(
    models.filter(({ filePath }) => filePath && resolve(filePath).startsWith(root)).map(({ id }) => id),
  );
  // A product counts only if its profile names a reviewed runtime and one of the models that stand
  // for its primary artifact lies in the package. A product whose profile or artifact isn't
  // configured is passed over.
  const profiles = configuration.products.flatMap(({ executionProfileId, primaryArtifactId }) => {
    const execution = configuration.executionProfiles.find(({ id }) => id === executionProfileId);
    const profileId = execution?.runtimePolicy?.reviewedProfileId;
    const artifact = configuration.artifacts.find(({ id }) => id === primaryArtifactId);
    const isIn = artifact && artifactAvailability(artifact, models).modelIds.some((id) => own.has(id));
    return profileId !== undefined && isIn ? [profileId] : [];
  });
  // Several products can share a runtime; it is asked for once.
  return [...new Set(profiles)].map((profileId) => ({ profileId, sharedRoot }));
}
