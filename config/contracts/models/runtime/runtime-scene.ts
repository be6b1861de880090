// What is known of the machine, its Python environment and the running ComfyUI, read in the light of a product's policy.

import { type JsonObject, listOf } from '../../json-values.ts';
import type { ControlValue } from '../model-controls.ts';
import type { ModelRuntimePolicy, RuntimeRequirement } from './runtime-policy.ts';

/** Another configured product that does the same. */
export interface ModelRuntimeAlternative {
  readonly productId: string;
  readonly label: string;
  readonly status: Fitness;
  readonly acceleration: OperationRoute;
  readonly primaryAcceleration?: OperationRoute;
  readonly configured: boolean;
  readonly reason: string;
}

/** What a mode's reviewed workflow was seen to do with the declared defaults. */
export type ConfigurationFitTemplate =
  | { readonly modeId: string; readonly issue: string }
  | {
      readonly modeId: string;
      /**
       * Lets a reader tell the two shapes apart: once issue is found undefined, the compiler knows
       * that the observations and attention are there.
       */
      readonly issue?: undefined;
      readonly loraIds: readonly string[];
      readonly loraApplications: readonly {
        readonly id: string;
        readonly strengths?: Readonly<Record<string, number>>;
        readonly bindingVerified?: boolean;
        readonly onModelPath?: boolean;
        readonly issue?: string;
      }[];
      readonly observations: readonly {
        readonly classType: string;
        readonly parameter: string;
        readonly value: ControlValue;
      }[];
      readonly attention: {
        readonly sparse: readonly { readonly classType: string; readonly method?: string }[];
        readonly dense: readonly { readonly classType: string; readonly attention?: string }[];
      };
    };

export interface ModelRuntimeContext extends JsonObject {
  readonly configuration?: {
    readonly product?: { readonly primaryArtifactId: string };
    readonly componentSet?: { readonly components: readonly { readonly artifactId: string }[] };
    readonly executionProfile?: { readonly runtimePolicy?: Partial<ModelRuntimePolicy> };
  };
  readonly configurationFitTemplates?: readonly ConfigurationFitTemplate[];
  readonly alternatives?: readonly ModelRuntimeAlternative[];
}

/**
 * 'unknown' stands for a lack of evidence and 'unsupported' for evidence against. Folding the two
 * together would turn each missing fact into a refusal.
 */
export type Fitness = 'supported' | 'unsupported' | 'unknown';

/** A member that is missing isn't known. */
export interface ModelRuntimeEvidence {
  readonly backend?: string;
  /**
   * Preferred over backend when it isn't empty.
   */
  readonly executionBackend?: string;
  /** Whether the environment has a usable GPU. */
  readonly available?: boolean;
  readonly device?: string;
  /** "sm_89". */
  readonly architecture?: string;
  readonly python?: string;
  readonly torch?: string;
  readonly comfyVersion?: string;
  readonly packages?: Readonly<JsonObject>;
  readonly kitchen?: Readonly<Record<string, KernelBackend>>;
  /** Whether the running service registered these node classes. */
  readonly loaders?: Readonly<Record<string, boolean>>;
  readonly storage?: readonly StoredWeight[];
  readonly configurationChecked?: boolean;
  /** The running service was matched to this environment. */
  readonly bound?: boolean;
  readonly runtimeReady?: boolean;
  readonly ramTotal?: number;
  readonly vramTotal?: number;
  readonly attentionBackend?: string;
  readonly strategy?: string;
  readonly strategyVerified?: boolean;
  readonly issues?: readonly string[];
  readonly verifiedArtifacts?: readonly string[];
}

export interface KernelBackend {
  readonly available?: boolean;
  readonly disabled?: boolean;
  readonly capabilities?: readonly string[];
  readonly constraints?: Readonly<
    Record<
      string,
      {
        readonly defaultDevices?: readonly string[];
        /**
         * Null and missing differ: null says that the kernel has no minimum, while a missing
         * member proves nothing and keeps routeOf from answering 'optimized'.
         */
        readonly minComputeCapability?: readonly [number, number] | null;
      }
    >
  >;
}

export interface StoredWeight {
  readonly artifactId: string;
  readonly role: string;
  readonly path: string;
  readonly resolved?: boolean;
  readonly volumeId?: string;
  readonly busType?: string;
  readonly mediaType?: string;
  readonly sizeBytes?: number;
}

/** By a kernel made for the device, by the slower general one, or nobody knows. */
export type OperationRoute = 'optimized' | 'fallback' | 'unknown';

/**
 * The derived facts are computed once, when the scene is built. The three functions are typed with
 * `this: void`, so callers may detach them, as in operations.map(scene.routeOf).
 */
export interface RuntimeScene {
  readonly evidence: ModelRuntimeEvidence;
  readonly requirements: readonly RuntimeRequirement[];
  readonly storage: readonly StoredWeight[];
  readonly executionBackend: string;
  readonly architecture: string;
  readonly computeCapability: number | undefined;
  readonly isConfigured: boolean;
  readonly isDeviceKnown: boolean;
  readonly isModelInScope: boolean;
  readonly isBackendInScope: boolean;
  /** Of the whole policy, each once. */
  readonly operations: readonly string[];
  /**
   * False when the policy lists no operations, so a policy without them can't pass for one whose
   * routes were all confirmed.
   */
  readonly allRoutesKnown: boolean;
  readonly hasFallback: boolean;
  routeOf(this: void, operation: string): OperationRoute;
  reaches(this: void, minimum: readonly number[]): boolean;
  /**
   * False means that the evidence denies the loader, undefined that it has no entry for it.
   * Callers must not treat undefined as a refusal.
   */
  registered(this: void, loader: string): boolean | undefined;
}

/**
 * From execution backend to the kernel made for it. A backend that isn't listed, 'cpu' among them,
 * can get no better route than 'fallback'.
 */
const NATIVE_KERNELS: Readonly<Record<string, string>> = { 'amd-rocm': 'hip', 'nvidia-cuda': 'cuda' };

/**
 * Gathers the policy, the evidence and the configuration into one view. Without a policy there are
 * no requirements, hence no operations and no known routes, but the function still returns a
 * complete scene.
 */
export function runtimeScene(
  policy: ModelRuntimePolicy | undefined,
  evidence: ModelRuntimeEvidence,
  { configuration }: ModelRuntimeContext,
): RuntimeScene {
  const requirements = policy?.requirements ?? [];
  // Uses || so that an empty executionBackend also gives way to backend.
  const executionBackend = evidence.executionBackend || evidence.backend || '';
  const architecture = evidence.architecture ?? '';
  const computeCapability = capabilityOf(architecture);
  // A minimum of [8, 9] becomes 809: sm_89 reaches it, sm_86 with 806 doesn't. The factor 100
  // keeps the order right because a policy's minor number is at most 99. An unknown capability
  // reaches nothing, not even [0, 0].
  const reaches = ([major = 0, minor = 0]: readonly number[]): boolean =>
    computeCapability !== undefined && computeCapability >= major * 100 + minor;

  function constraintOf(kernel: string, operation: string) {
    const constraints = own(evidence.kitchen, kernel)?.constraints;
    return own(constraints, operation);
  }

  function isCapable(kernel: string, operation: string): boolean {
    const backend = own(evidence.kitchen, kernel);
    // The kernel must be present, not disabled, and must list the operation itself; a disabled
    // kernel is out even if it is available.
    if (!backend?.available || backend.disabled || !listOf(backend.capabilities).includes(operation))
      return false;
    const devices = listOf(constraintOf(kernel, operation)?.defaultDevices);
    // On the CPU the operation's constraints must name 'cpu' or '*' among the default devices, so
    // a kernel that declares none is refused there. For other backends the device list isn't
    // consulted.
    return executionBackend !== 'cpu' || devices.some((device) => device === 'cpu' || device === '*');
  }

  function routeOf(operation: string): OperationRoute {
    // Tries the native kernel, then eager. Take 'nvidia-cuda' on sm_86 and an operation whose cuda
    // kernel needs [8, 9]: 806 is below 809, so the answer is 'fallback' if eager offers the
    // operation and 'unknown' if not. An architecture without a number can get 'optimized' only
    // through a null minimum.
    const native = own(NATIVE_KERNELS, executionBackend);
    if (native && isCapable(native, operation)) {
      const minimum = constraintOf(native, operation)?.minComputeCapability;
      if (minimum === null || (minimum && reaches(minimum))) return 'optimized';
    }
    return isCapable('eager', operation) ? 'fallback' : 'unknown';
  }

  const operations = [...new Set(requirements.flatMap((rule) => rule.operations))];
  // Calls routeOf at once, and that calls the const reaches, so reaches has to be defined above
  // this line.
  const routes = operations.map(routeOf);
  // Artifacts with a requirement of their own. The model is in scope only if its primary artifact
  // and each component are among them; one uncovered component is enough to make it false.
  const covered = new Set(requirements.map(({ artifactId }) => artifactId));
  const product = configuration?.product;
  const parts = configuration?.componentSet?.components ?? [];
  // Missing limits widen the scope: without a product the model counts as in scope, and without
  // hardware guidance so does the backend.
  return {
    evidence,
    requirements,
    storage: evidence.storage ?? [],
    executionBackend,
    architecture,
    computeCapability,
    isConfigured: evidence.configurationChecked === true || evidence.bound === true,
    isDeviceKnown: executionBackend === 'cpu' || evidence.available === true,
    isModelInScope:
      !product ||
      [product.primaryArtifactId, ...parts.map(({ artifactId }) => artifactId)].every((id) =>
        covered.has(id),
      ),
    isBackendInScope: policy?.hardwareGuidance?.backends.includes(executionBackend) ?? true,
    operations,
    allRoutesKnown: routes.length > 0 && !routes.includes('unknown'),
    hasFallback: routes.includes('fallback'),
    routeOf,
    reaches,
    registered: (loader) => own(evidence.loaders, loader),
  };
}

/** "sm_120" is 12.0, compared as 1200. */
function capabilityOf(architecture: string): number | undefined {
  // The last digit is the minor number and the digits before it the major one: "sm_89" gives 8 and
  // 9, hence 809. A single digit or a trailing letter doesn't match and gives undefined.
  const parts = /^sm_(\d+)(\d)$/.exec(architecture);
  return parts ? Number(parts[1]) * 100 + Number(parts[2]) : undefined;
}

/**
 * Kernel, operation and loader names are used as keys. A plain lookup of "constructor" would find
 * an inherited function; this one gives undefined unless the record itself has the key.
 */
const own = <Value>(record: Readonly<Record<string, Value>> | undefined, key: string): Value | undefined =>
  record && Object.hasOwn(record, key) ? record[key] : undefined;
