// The facts about a product that its runtime assessment is given. All of them end in a text for the agent, so only what
// helps it is taken over, and nothing that could hold a secret.

import { type JsonObject, pick } from '../../../config/contracts/json-values.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type {
  ExecutionProfile,
  ModelArtifact,
  ModelLora,
  ModelProductConfiguration,
  TemplateBinding,
} from '../../../config/contracts/models/model-product.ts';
import type { ModelProduct } from '../../../config/contracts/models/product-projection.ts';
import type { ModelRuntimeContext } from '../../../config/contracts/models/runtime/runtime-scene.ts';

/**
 * These lists name what may pass. A field newly added to a product, file, mode or control stays
 * out of the agent's text until it is named here.
 */
const PRODUCT = [
  ...(['id', 'label', 'familyId', 'nodeKind', 'primaryArtifactId', 'componentSetId'] as const),
  ...(['capabilityProfileId', 'executionProfileId', 'defaultLoras'] as const),
] as const;
const FILE = ['relativePath', 'root', 'modelId', 'sha256', 'runtimeName', 'inspection'] as const;
const MODE = ['id', 'operation', 'mediaActionId', 'inputs', 'outputs', 'defaultLoras'] as const;
const CONTROL = [
  ...(['id', 'type', 'default', 'minimum', 'maximum', 'step', 'choices'] as const),
  ...(['valueSource', 'randomizeOnZero', 'purpose'] as const),
] as const;
const BINDING = ['workflowId', 'sourceSha256', 'graphSha256', 'consumedParameters', 'requiredLoraIds'];
const PARAMETER = ['controlId', 'node_id', 'class_type', 'parameter', 'format'];
/**
 * Tested against the ids of controls, in any case and at any place in the id: `apiKey`, `api_key`
 * and `hubToken` all match.
 */
const SECRET = /api.?key|token|password|secret|credential/i;

export interface AssessedProduct {
  readonly configuration: ModelProductConfiguration;
  readonly configurationDigest: string;
  readonly product: ModelProduct;
  /** The product's own, with the requirements of the assessed weights alone. */
  readonly execution: ExecutionProfile;
  readonly artifacts: readonly ModelArtifact[];
}

/**
 * Builds the context from picked fields instead of copying the product and deleting from it.
 * Controls go through `controlsOf` wherever they occur, at the profile, its modes and the loras,
 * so that one filter holds for all three.
 */
export function assessmentContext({
  configuration,
  configurationDigest,
  product,
  execution,
  artifacts,
}: AssessedProduct): ModelRuntimeContext {
  const { capabilityProfile: capability } = product;
  // Loras are kept only if their weights are among the artifacts being assessed; the others of the
  // configuration would describe files that this assessment doesn't cover.
  const assessed = new Set(artifacts.map(({ id }) => id));
  const context = {
    productId: product.id,
    configurationDigest,
    configuration: {
      product: pick(product, PRODUCT),
      artifacts: artifacts.map(({ id, role, files }) => ({
        id,
        role,
        files: files.map((file) => pick(file, FILE)),
      })),
      componentSet: { id: product.componentSetId, components: product.dependencies },
      capabilityProfile: {
        id: capability.id,
        controls: controlsOf(capability.controls),
        modes: capability.modes.map((mode) => ({ ...pick(mode, MODE), controls: controlsOf(mode.controls) })),
      },
      executionProfile: {
        ...pick(execution, ['id', 'backend', 'adapterId', 'frameMapping', 'runtimePolicy']),
        templateBindings: Object.fromEntries(
          Object.entries(execution.templateBindings ?? {}).map(([modeId, binding]) => [
            modeId,
            bindingFacts(binding),
          ]),
        ),
      },
      loras: configuration.loras.filter(({ artifactId }) => assessed.has(artifactId)).map(loraFacts),
    },
  };
  // The cast turns off the compiler's check of this shape against the contract, so a change to
  // `ModelRuntimeContext` has to be followed here by hand.
  return context as unknown as ModelRuntimeContext;
}

/**
 * Joins the two lists of parameter bindings into one, the additional ones last. A list that is
 * absent or no array counts as empty.
 */
function bindingFacts(binding: TemplateBinding): JsonObject {
  const parameters = [binding.parameterBindings, binding.additionalParameterBindings]
    .flatMap((list) => (Array.isArray(list) ? (list as JsonObject[]) : []))
    .map((parameter) => pick(parameter, PARAMETER));
  // `parameterBindings` is not among the picked names, so it appears only in its reduced form.
  return { ...pick(binding as JsonObject, BINDING), parameterBindings: parameters };
}

const loraFacts = (lora: ModelLora): JsonObject => ({
  ...pick(lora, ['id', 'artifactId', 'compatibility', 'recommendedParameters']),
  strengthControls: controlsOf(lora.strengthControls),
});

/**
 * The whole control is dropped when its id matches, before anything is picked, so its default and
 * choices don't get through either.
 */
const controlsOf = (controls: readonly ModelControl[]): JsonObject[] =>
  controls.filter(({ id }) => !SECRET.test(id)).map((control) => pick(control, CONTROL));
