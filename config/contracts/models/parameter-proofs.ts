// Shows of a compiled graph that every value that was asked for has really reached it. What isn't shown counts as lost.
import type { CompiledComfyProduct } from '../comfy/compiler/compile-product.ts';
import type { InputTarget } from '../comfy/compiler/template-graph.ts';
import { failure } from '../failure.ts';
import { isFiniteNumber, isObject, type JsonObject, listOf, objectOf } from '../json-values.ts';
import { mappedFrames } from './frame-mapping.ts';
import type { ControlValue, ControlValues } from './model-controls.ts';
import type { CapabilityProfile, ExecutionProfile, TemplateBinding } from './model-product.ts';
import {
  applyModelParameterIntent,
  type ModelParameterBinding,
  type ParameterTarget,
} from './parameter-intent.ts';
import { compileStoryboardCameraConditioning } from './storyboard/camera-conditioning.ts';
import { selectModelProductTemplate } from './template-binding.ts';

export interface ModelParameterProof extends ModelParameterBinding {
  readonly consumption: Consumption;
}

/** How a value has reached the graph. */
export type Consumption =
  'literal' | 'derived-frames' | 'source-interval' | 'template-selection' | 'camera-conditioning';

export interface EffectiveParameter {
  readonly controlId: string;
  readonly node_id: string;
  readonly parameter: string;
  readonly value?: unknown;
}

/** What the execution has written down of a compilation. */
export interface ProvenSnapshot {
  readonly productId: string;
  readonly modeId: string;
  readonly parameters: ControlValues;
  readonly derived: Readonly<Record<string, number>>;
  readonly templateVariantId?: string;
  readonly effectiveParameters: readonly EffectiveParameter[];
  readonly storyboardGrid?: { readonly rows: number; readonly columns: number };
  readonly storyboardExecution?: CompiledComfyProduct['storyboardGrid'];
  readonly cameraConditioning?: unknown;
  readonly videoRegionMask?: JsonObject;
}

export type ProvenProduct = Pick<CompiledComfyProduct, 'workflowId' | 'workflowGraph' | 'sourceBindings'> & {
  /**
   * Optional in the type, but a proof without a snapshot fails.
   */
  readonly executionSnapshot?: ProvenSnapshot;
};

interface Product {
  readonly capabilityProfile: CapabilityProfile;
  readonly executionProfile: ExecutionProfile;
}

interface Selection {
  readonly productId: string;
  readonly modeId: string;
  readonly parameters: ControlValues;
}

/**
 * The format and prefix tell how a control's value is rewritten before it is put into the node's
 * input.
 */
type Target = InputTarget & {
  readonly controlId: string;
  readonly format?: string;
  readonly prefix?: string;
};

/**
 * Lets a cut outlast the requested duration by a rounding error: for 5 seconds, 5.0000005 passes
 * and 5.00001 doesn't.
 */
const TOLERANCE = 0.000001;

/**
 * Reports evidence that is malformed or contradicts the claim, whereas unproven reports that no
 * evidence was found.
 */
function ensure(holds: unknown): asserts holds {
  if (!holds) throw failure('MODEL_PARAMETER_BINDING_PROOF_INVALID');
}

const unproven = () => failure('MODEL_PARAMETER_BINDING_CONSUMPTION_UNPROVEN');

/**
 * Binds the intent anew over the selected parameters and proves just the names that were sent. The
 * newly bound parameters are not used: if the selection had never received them, the comparison
 * with the snapshot in consumptionOf fails.
 */
export function proveModelParameterIntent(
  product: Product,
  selection: Selection,
  intent: unknown,
  compiled: ProvenProduct,
): ModelParameterProof[] {
  const { modeId, parameters } = selection;
  const { bindings } = applyModelParameterIntent(product.capabilityProfile, modeId, parameters, intent);
  return proofs(product, selection, bindings, compiled);
}

export function proveModelParameterConsumption(
  product: Product,
  selection: Selection,
  compiled: ProvenProduct,
): ModelParameterProof[] {
  // Treats each selected parameter as if it had been sent under its control id, so one unused
  // value makes the whole proof fail.
  const bindings = Object.entries(selection.parameters).map(([controlId, value]) => ({
    field: controlId,
    controlId,
    value,
  }));
  return proofs(product, selection, bindings, compiled);
}

function proofs(
  { executionProfile }: Product,
  { productId, modeId }: Selection,
  bindings: readonly ModelParameterBinding[],
  compiled: ProvenProduct,
): ModelParameterProof[] {
  const snapshot = compiled.executionSnapshot;
  // Evidence from another product or mode would prove nothing about this selection.
  ensure(isObject(snapshot) && snapshot.productId === productId && snapshot.modeId === modeId);
  // The template is selected again from the snapshot's parameters, so the recorded workflow and
  // variant are checked instead of taken on their word.
  const { binding, variantId } = selectModelProductTemplate(executionProfile, {
    modeId: snapshot.modeId,
    parameters: snapshot.parameters,
  });
  // An absent variant id is compared as null, the form in which the selection is expected to
  // report that no variant applied.
  ensure(compiled.workflowId === binding.workflowId && (snapshot.templateVariantId ?? null) === variantId);
  const evidence = { compiled, snapshot, binding, execution: executionProfile };
  return bindings.map((each) => {
    if (!each.targets) return { ...each, consumption: consumptionOf(evidence, each) };
    // A ratio itself isn't looked for in the graph. It counts as used when each value it has set
    // is there literally; a derived or merely selecting target isn't enough.
    if (!each.targets.every((target) => consumptionOf(evidence, target) === 'literal')) throw unproven();
    return { ...each, consumption: 'literal' };
  });
}

/**
 * Put together in proofs after workflow and variant were checked, so the functions below can rely
 * on the binding being the one that was compiled.
 */
interface Evidence {
  readonly compiled: ProvenProduct;
  readonly snapshot: ProvenSnapshot;
  readonly binding: TemplateBinding;
  readonly execution: ExecutionProfile;
}

function consumptionOf(evidence: Evidence, { controlId, value }: ParameterTarget): Consumption {
  const { snapshot, binding } = evidence;
  // The claimed value must be the one the execution recorded, or the graph would be searched for
  // the wrong thing.
  ensure(Object.hasOwn(snapshot.parameters, controlId) && snapshot.parameters[controlId] === value);
  if (isLiteral(evidence, controlId, value)) return 'literal';
  // A literal find needs no declaration. Other uses are considered only for a control that the
  // template lists as consumed, and even then a role has to be shown.
  const declared = listOf(binding.consumedParameters).includes(controlId)
    ? declaredConsumption(evidence, controlId, value)
    : undefined;
  if (!declared) throw unproven();
  return declared;
}

/** The first role that the control has decides. */
function declaredConsumption(
  evidence: Evidence,
  controlId: string,
  value: ControlValue,
): Consumption | undefined {
  const { snapshot, binding, execution, compiled } = evidence;
  const region = objectOf(binding.videoRegionMask);
  const cut = objectOf(snapshot.videoRegionMask);
  const { frameMapping, templateVariants } = execution;
  if (frameMapping?.durationParameter === controlId) {
    // Here the source video sets the number of frames, so the cut may be shorter than asked. For a
    // request of 5 seconds a cut of 4.2 passes, provided that the slice node holds the same 4.2.
    if (region.strategy === 'native-latent-mask') {
      const slice = compiled.workflowGraph[String(cut.sliceNodeId)];
      ensure(
        cut.frameCountAuthority === 'source-video-batch' &&
          isFiniteNumber(cut.duration) &&
          cut.duration > 0 &&
          cut.duration <= Number(value) + TOLERANCE &&
          slice?.class_type === 'Video Slice' &&
          slice.inputs.duration === cut.duration,
      );
      return 'source-interval';
    }
    const frames = mappedFrames(value, frameMapping);
    const { frameParameter } = frameMapping;
    // The frames are computed again from the value and must match both the snapshot and the graph.
    // If the frame parameter has no targets, isLiteral is false and this counts as a
    // contradiction.
    ensure(snapshot.derived[frameParameter] === frames && isLiteral(evidence, frameParameter, frames));
    return 'derived-frames';
  }
  const { startParameterId, durationParameterId } = region;
  if (
    region.strategy === 'cropped-reference' &&
    [startParameterId, durationParameterId].includes(controlId)
  ) {
    const sources = compiled.sourceBindings;
    // The start is compared with the cut's start and the duration with its length. All sources
    // must be videos from one node, so that a single interval can speak for them.
    ensure(
      cut.strategy === 'cropped-reference' &&
        (controlId === startParameterId ? cut.start : cut.duration) === value &&
        sources.length > 0 &&
        sources.every((each) => each.kind === 'video' && each.sourceNodeId === sources[0]?.sourceNodeId),
    );
    return 'source-interval';
  }
  // It is enough that some variant's condition names the control, even if another value would have
  // been needed to choose that variant. That the right template was chosen has been checked in
  // proofs.
  if (
    listOf(templateVariants?.[snapshot.modeId]).some(
      (variant) => objectOf(objectOf(variant).when).controlId === controlId,
    )
  ) {
    return 'template-selection';
  }
  // The camera isn't written into an input as it is. It shows through a text control whose target
  // has the descriptor format: isLiteral compiles that prompt again with the camera and compares
  // it with the graph.
  if (binding.cameraParameterId !== controlId || binding.cameraConditioning === undefined) return undefined;
  const isSeen = targetsOf(binding).some(
    ({ format, controlId: told }) =>
      format === 'trained-camera-descriptor-v1' &&
      Object.hasOwn(snapshot.parameters, told) &&
      isLiteral(evidence, told, snapshot.parameters[told]!),
  );
  return isSeen ? 'camera-conditioning' : undefined;
}

const targetsOf = (binding: TemplateBinding): Target[] =>
  [...listOf(binding.parameterBindings), ...listOf(binding.additionalParameterBindings)] as Target[];

/** False for a control without targets; one target that doesn't hold the value is a contradiction. */
function isLiteral(evidence: Evidence, controlId: string, value: ControlValue): boolean {
  const { snapshot, binding, compiled } = evidence;
  const targets = targetsOf(binding).filter((target) => target.controlId === controlId);
  const expansion = snapshot.storyboardExecution;
  // In a storyboard the whole sheet must have the requested size and grid, without a resize
  // afterwards, before values in its cells can count.
  if (expansion && targets.length > 0) {
    const { dimensions, assembly } = expansion;
    const { parameters, storyboardGrid } = snapshot;
    ensure(
      dimensions.width === parameters.width &&
        dimensions.height === parameters.height &&
        dimensions.columns === storyboardGrid?.columns &&
        dimensions.rows === storyboardGrid.rows &&
        !assembly.resize,
    );
  }
  for (const target of targets) {
    const { node_id, parameter } = target;
    const cells = expansion?.cellNodes ?? [];
    // The first cell tells whether the template's node was copied per cell. If so, each copy is
    // looked up: a grid of 2 rows and 3 columns gives 6 places. A node that wasn't copied has one
    // place, which agrees with a 1 × 1 grid alone.
    const isRepeated = cells[0] && Object.hasOwn(cells[0].prototypeNodeIds, node_id);
    const places = isRepeated ? cells.map((cell) => cell.prototypeNodeIds[node_id]) : [node_id];
    ensure(!expansion || places.length === expansion.dimensions.rows * expansion.dimensions.columns);
    // An input that sizes a cell must hold the cell's edge instead of the sheet's, for example 512
    // where a sheet 1536 wide has cells of 512.
    const edge = isRepeated ? sizeEdge(binding, target) : undefined;
    const expected =
      edge && expansion
        ? expansion.dimensions[edge === 'width' ? 'cellWidth' : 'cellHeight']
        : expectedValue(evidence, target, value);
    for (const id of places) {
      const node = compiled.workflowGraph[String(id)];
      const rows = snapshot.effectiveParameters.filter(
        (row) => row.controlId === controlId && row.node_id === id && row.parameter === parameter,
      );
      // Comparison is strict, so "8" isn't 8. Exactly one snapshot row must describe the input; a
      // missing or doubled row fails like a wrong value.
      ensure(
        node?.class_type === target.class_type &&
          Object.hasOwn(node.inputs, parameter) &&
          node.inputs[parameter] === expected &&
          rows.length === 1 &&
          rows[0]?.value === expected,
      );
    }
  }
  return targets.length > 0;
}

function sizeEdge({ storyboardGrid }: TemplateBinding, { node_id, parameter }: Target): unknown {
  const targets = listOf(objectOf(storyboardGrid).sizeTargets).map(objectOf);
  // Undefined means that the input isn't a cell edge, and isLiteral then expects the ordinary
  // value.
  return targets.find((target) => target.node_id === node_id && target.parameter === parameter)?.value;
}

/**
 * Repeats the rewriting that the compiled input should show. The value 8 is expected as 8, as "8"
 * in the format decimal-string, and with a prefix "n=" as "n=8", since a prefix makes a text in
 * any case.
 */
function expectedValue({ snapshot, binding }: Evidence, target: Target, value: ControlValue): unknown {
  const { format, prefix } = target;
  let expected: unknown = value;
  if (format === 'decimal-string') expected = String(value);
  if (format === 'trained-camera-descriptor-v1') {
    const shot = compileStoryboardCameraConditioning(
      { camera: cameraOf(snapshot.parameters[String(binding.cameraParameterId)]), creativePrompt: value },
      binding.cameraConditioning,
    );
    // Compared as JSON text, so the order of keys matters as well as their values.
    ensure(JSON.stringify(snapshot.cameraConditioning) === JSON.stringify(shot.receipt));
    expected = shot.prompt;
  }
  return prefix === undefined ? expected : `${prefix}${expected}`;
}

function cameraOf(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    // Text that can't be parsed, or a missing camera, which turns into "undefined", becomes a
    // failed proof instead of a SyntaxError.
    throw failure('MODEL_PARAMETER_BINDING_PROOF_INVALID');
  }
}
