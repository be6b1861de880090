// Model packages as the settings, the model pages and agents ask for them.

import type { ProxiedRequest } from '../../../config/contracts/comfy/run-requests.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type {
  OnePackage,
  PackagePreparation,
  RemotePreparation,
  SchemaCapture,
} from '../../../config/contracts/models/model-requests.ts';
import type { IndexedModel } from '../../../config/contracts/models/product-projection.ts';
import {
  captureComfySchema,
  readComfySchemaCache,
  runtimeSchemaIdentity,
} from '../../comfy/node-catalogue-cache.ts';
import type { RuntimeState } from '../../runtime/runtime-state-store.ts';
import type { ModelProductRegistryService } from '../products/registry-service.ts';
import type { PreparedRuntimeAnswer } from '../reviewed-runtime/runtime-candidate.ts';
import { createModelPackagePreparation, type PackagePreparationOptions } from './package-preparation.ts';
import { packageRuntimePreparations } from './runtime-needs.ts';

/**
 * The whole object is handed on to createModelPackagePreparation, so what that needs is asked for
 * here too.
 */
export interface ModelPackageOptions extends PackagePreparationOptions {
  readonly dataRoot: string;
  readonly productRegistry: Pick<ModelProductRegistryService, 'configuration'>;
  getModelIndex(): Promise<readonly IndexedModel[]>;
  /** The ComfyUI that the user has chosen. */
  managedRoot(): string | undefined;
  comfyState(): RuntimeState | undefined;
  /** One request to a ComfyUI that the user has set up. */
  askComfy(request: ProxiedRequest): Promise<unknown>;
}

export type ModelPackageService = ReturnType<typeof createModelPackageService>;

/**
 * Adds to the preparation what it can't know by itself: which runtimes the products need, and
 * whose list of nodes counts. The preparation decides on the route and writes the records.
 */
export function createModelPackageService(options: ModelPackageOptions) {
  const { dataRoot, productRegistry, getModelIndex, managedRoot, comfyState } = options;
  const packages = createModelPackagePreparation(options);

  // Asks for the stored list without naming a runtime, so it can tell of another one than prepare
  // would use. The nodes themselves are left out of the answer.
  const schemaStatus = async () => {
    const cache = await readComfySchemaCache(dataRoot);
    if (!cache) return { available: false };
    const { origin, capturedAt, nodeCount } = cache;
    return { available: true, origin, capturedAt, nodeCount };
  };

  /** Of the very ComfyUI that the package would run on. */
  function schemaFor([prepared, ...others]: readonly PreparedRuntimeAnswer[]) {
    // With several runtimes there is no single list to go by. The package then gets
    // 'comfy_schema_unavailable', unless its route needs no ComfyUI.
    if (others.length > 0) return Promise.resolve(undefined);
    // The freshly prepared runtime counts, not the one that is running: its own folder is given as
    // the root to match.
    if (prepared) {
      const { profileId, manifestSha256, candidateRoot: root } = prepared;
      return readComfySchemaCache(dataRoot, {
        runtimeIdentity: { profileId, manifestSha256, managedRoot: root },
      });
    }
    // If the running state gives no identity, undefined is passed on and the stored list is asked
    // for without one.
    const running = runtimeSchemaIdentity(comfyState());
    return readComfySchemaCache(dataRoot, running && { runtimeIdentity: running });
  }

  return Object.freeze({
    async list() {
      const [records, schema] = await Promise.all([packages.list(), schemaStatus()]);
      return { packages: records, schema };
    },

    async prepare({ packageRoot, operations }: PackagePreparation) {
      const [registry, models] = await Promise.all([productRegistry.configuration(), getModelIndex()]);
      const sharedRoot = managedRoot();
      // With an invalid registry or no chosen ComfyUI, no runtime is prepared. The package itself
      // still is, by the list for the running one.
      const runtimePreparations =
        registry.status === 'valid' && sharedRoot
          ? packageRuntimePreparations({
              packageRoot,
              models,
              sharedRoot,
              configuration: registry.configuration,
            })
          : [];
      // Filled by the callback below while packages.prepare runs, and read after it, so that the
      // answer names the very list by which the route was chosen.
      let schema: Awaited<ReturnType<typeof schemaFor>>;
      const record = await packages.prepare({
        packageRoot,
        operations,
        runtimePreparations,
        async resolveObjectInfo(prepared) {
          schema = await schemaFor(prepared);
          return schema?.objectInfo;
        },
      });
      const { origin, capturedAt, nodeCount } = schema ?? {};
      // Added after the record was stored, so the file doesn't hold it. Null says that no list was
      // found.
      return { ...record, schema: schema ? { origin, capturedAt, nodeCount } : null };
    },

    async prepareRemote({ serviceId, packageName, kind }: RemotePreparation) {
      // Turns the proxy's COMFY_PROXY_HTTP_404 into comfy_object_info_404, so that the caller sees
      // which question failed. Errors without a status go on unchanged.
      const answer = await options.askComfy({ serviceId, path: '/object_info' }).catch((error: unknown) => {
        const status = /^COMFY_PROXY_HTTP_(\d+)$/.exec(failureOf(error).code)?.[1];
        throw status ? failure(`comfy_object_info_${status}`) : error;
      });
      // An answer without 'json' isn't an error here: the record then says that the remote's
      // inventory is unavailable. An empty kind is left out, so that the default 'image' applies.
      return packages.prepareForRemote({
        serviceId,
        packageName,
        remoteObjectInfo: objectOf(answer).json,
        ...(textOf(kind) && { kind: textOf(kind) }),
      });
    },

    preflight: (asked: OnePackage) => packages.preflight(asked),
    remove: ({ packageName }: OnePackage) => packages.remove(packageName),
    schemaStatus,
    captureSchema: ({ origin }: SchemaCapture) =>
      captureComfySchema({
        projectRoot: dataRoot,
        origin,
        // Given as a function and not as a value, so the state is read when the capture asks for
        // it.
        getRuntimeIdentity: () => runtimeSchemaIdentity(comfyState()),
      }),
  });
}
