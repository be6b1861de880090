// Writes an execution plan into the reviewed template of its mode. Only declared inputs change, only declared subgraphs are
// copied; what varies between products is data of the binding. The same request always gives the same graph.
import { failure } from '../../failure.ts';
import {
  clone,
  isDigest,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../json-values.ts';
import type { ModelProductExecutionPlan } from '../../models/execution-plan.ts';
import type { TemplateBinding } from '../../models/model-product.ts';
import {
  type ConditionedShot,
  compileStoryboardCameraConditioning,
} from '../../models/storyboard/camera-conditioning.ts';
import type { TextBinding } from '../product-execution.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import { type ClipContext, composeComfyClip } from './clip-composition.ts';
import { type ImageRegionMask, imageRegionWorkSize } from './image-region-mask.ts';
import {
  bindComfyModelProductLora,
  inspectComfyModelProductLoraSlot,
  type LoraSlot,
  prepareComfyModelProductLoraSlot,
  removeComfyModelProductLoraSlot,
} from './lora-slot.ts';
import { validatePanoramaProjectionState } from './panorama-state.ts';
import { compileRepeatedInputBlocks, type SourceBinding } from './repeated-inputs.ts';
import {
  compileComfyStoryboardGrid,
  type StoryboardCell,
  type StoryboardExpansion,
} from './storyboard-grid.ts';
import {
  assertGraph,
  draftOf,
  type FilesByRole,
  type InputTarget,
  keyOf,
  nodeOf,
  nodeOfClass,
  writeLiteral,
} from './template-graph.ts';
import type { VideoRegionMask } from './video-region.ts';
import { compileVideoRegionMask } from './video-region-mask.ts';

/**
 * Goes out with each result as compilerVersion. The result type pins the exact literal through
 * typeof, so type and value change together.
 */
export const VERSION = 'comfy-model-product-11';

/**
 * The graph in detail is typed unknown because it is checked only once compilation starts. Files
 * are found by role and then by position, while loraFiles pairs with the plan's LoRAs purely by
 * index.
 */
export interface CompileRequest {
  readonly plan: ModelProductExecutionPlan;
  readonly binding: TemplateBinding;
  readonly detail: { readonly id: string; readonly source_sha256: string; readonly graph: unknown };
  readonly filesByRole: FilesByRole;
  /** One for each LoRA of the plan, in its order. */
  readonly loraFiles: readonly string[];
  readonly clipContext?: unknown;
}

/**
 * Optional fields are absent, not undefined, when the plan or template has no such feature. Source
 * bindings name inputs that still hold the template's value and are filled later.
 */
export interface CompiledComfyProduct {
  readonly compilerVersion: typeof VERSION;
  readonly workflowId: string;
  readonly sourceSha256: string;
  readonly workflowGraph: ComfyPromptGraph;
  readonly sourceBindings: readonly SourceBinding[];
  readonly contextTextBindings: readonly TextBinding[];
  readonly cameraConditioning?: ConditionedShot['receipt'];
  readonly videoRegionMask?: VideoRegionMask;
  readonly imageRegionMask?: ImageRegionMask;
  readonly clipComposition?: ClipContext;
  readonly storyboardGrid?: Pick<
    StoryboardExpansion,
    'samplingCount' | 'cellNodes' | 'dimensions' | 'assembly'
  >;
}

/**
 * controlId is a key of the merged plan values. The format converts the value first and the prefix
 * then goes in front; actionId matters only to the panorama format.
 */
interface ParameterTarget extends InputTarget {
  readonly controlId: string;
  readonly format?: string;
  readonly prefix?: unknown;
  readonly actionId?: string;
}

/**
 * Both ends are inclusive for a size written as text: 8 and 4096 pass, 7 and 4097 fail.
 */
const SMALLEST_TEXT_SIZE = 8;
const LARGEST_TEXT_SIZE = 4096;
/**
 * Limits the prefix alone, not the text it is joined to.
 */
const MAX_PREFIX = 2000;
/**
 * Ratios are compared as quotients of floating-point numbers, so two that are equal on paper may
 * differ in the last digits.
 */
const RATIO_TOLERANCE = 1e-9;

/**
 * The assertion signature narrows types for the code that follows, so the checks below also
 * replace casts. Any falsy value throws the code.
 */
function ensure(holds: unknown, code: string): asserts holds {
  if (!holds) throw failure(code);
}

/**
 * Order matters: artifacts, literals and parameters are written first, then LoRAs are chained,
 * sources located and storyboard cells expanded, and the region masks are measured on the finished
 * graph. A broken rule throws at once, so a caller gets a complete product or none.
 */
export function compileComfyModelProduct(request: CompileRequest): CompiledComfyProduct {
  const { plan, binding, detail, filesByRole, clipContext } = request;
  const { sourceSha256 } = binding;
  // The two hashes are compared exactly as given. Lowercasing serves only the digest test, so the
  // same digest in another letter case counts as drift.
  ensure(
    sourceSha256 === detail.source_sha256 && isDigest(String(sourceSha256).toLowerCase()),
    'MODEL_TEMPLATE_HASH_DRIFT',
  );
  assertGraph(detail.graph);
  const graph = draftOf(detail.graph);
  const claimed = new Set<string>();
  // One input can be written once. A second claim fails even with an equal value, for instance
  // when a literal and a parameter both name the width of node 5. The set of claimed keys goes on
  // to bindSources, so that a source cannot land on a written input either.
  const claim = (target: InputTarget, value: unknown) => {
    const key = keyOf(target.node_id, target.parameter);
    ensure(!claimed.has(key), 'MODEL_TEMPLATE_BINDING_CONFLICT');
    claimed.add(key);
    writeLiteral(graph, target, value);
  };

  bindArtifacts(binding, filesByRole, claim);
  for (const target of declaredTargets(binding.literalBindings)) claim(target, target.value);
  // Derived values win over parameters of the same name: a width of 512 in parameters and 1024 in
  // derived gives 1024.
  const values: JsonObject = { ...plan.parameters, ...plan.derived };
  const targets = [
    ...declaredTargets(binding.parameterBindings),
    ...declaredTargets(binding.additionalParameterBindings),
  ] as (ParameterTarget & JsonObject)[];
  const cameraConditioning = bindParameters(plan, binding, values, targets, claim);
  bindLoras(graph, binding.loraSlot as LoraSlot | undefined, request);

  const sourceBindings = bindSources(graph, plan, binding, claimed);
  const clipComposition = composeComfyClip(graph, binding, clipContext, filesByRole);
  // Runs after parameters and LoRAs are in place, so the expansion starts from a graph that
  // already holds them.
  const storyboard = expandStoryboard(graph, plan, binding, values);
  const workflowGraph = storyboard?.workflowGraph ?? graph;
  // The steps above rewired the checked template, so the result has to pass the same check again.
  assertGraph(workflowGraph);

  const imageMask = binding.imageRegionMask;
  // Without a declared mask this is false, which adds nothing when spread into the result. The
  // measured workDimensions come last and so replace any declared ones.
  const imageRegionMask = isObject(imageMask) && {
    ...clone(imageMask),
    workDimensions: imageRegionWorkSize(imageMask, workflowGraph, plan.mediaActionId, sourceBindings),
  };
  const videoRegionMask = compileVideoRegionMask({
    binding,
    plan,
    finalGraph: workflowGraph,
    values,
    parameterBindings: targets,
    sourceBindings,
  });
  // Context texts are looked up in graph rather than workflowGraph, because their targets use the
  // template's node ids; the cell nodes then translate those ids into the copies. Spreading false
  // or undefined adds no key.
  return {
    compilerVersion: VERSION,
    workflowId: detail.id,
    sourceSha256: detail.source_sha256,
    workflowGraph,
    sourceBindings,
    contextTextBindings: contextTexts(graph, binding, targets, sourceBindings, storyboard?.cellNodes),
    ...(cameraConditioning && { cameraConditioning }),
    ...(videoRegionMask && { videoRegionMask }),
    ...(imageRegionMask && { imageRegionMask }),
    ...(clipComposition && { clipComposition }),
    ...(storyboard && {
      storyboardGrid: {
        samplingCount: storyboard.samplingCount,
        cellNodes: storyboard.cellNodes,
        dimensions: storyboard.dimensions,
        assembly: storyboard.assembly,
      },
    }),
  };
}

/**
 * Writes a value and marks its input as taken in one step. Helpers that write values should go
 * through it, or the conflict check misses them.
 */
type Claim = (target: InputTarget, value: unknown) => void;

const declaredTargets = (value: unknown): (InputTarget & JsonObject)[] =>
  listOf(value).map(objectOf) as (InputTarget & JsonObject)[];

function bindArtifacts(binding: TemplateBinding, filesByRole: FilesByRole, claim: Claim): void {
  const targets = declaredTargets(binding.artifactBindings);
  // A template that never loads the primary file would run on whatever its placeholder names, so
  // one such target is mandatory.
  ensure(
    targets.some(({ role }) => role === 'primary'),
    'MODEL_TEMPLATE_PRIMARY_UNBOUND',
  );
  for (const target of targets) {
    const role = String(target.role);
    // The own-key test keeps a role such as "constructor" from finding something inherited from
    // Object.
    const files = Object.hasOwn(filesByRole, role) ? filesByRole[role] : undefined;
    // fileIndex defaults to the first file. With one primary file, a target with fileIndex 1 finds
    // undefined and fails below.
    const file = files?.[Number(target.fileIndex ?? 0)];
    ensure(isNonEmptyText(file), 'MODEL_TEMPLATE_ARTIFACT_UNBOUND');
    claim(target, file);
  }
}

/** Answers what became of the camera that was asked for. */
function bindParameters(
  plan: ModelProductExecutionPlan,
  binding: TemplateBinding,
  values: JsonObject,
  targets: readonly ParameterTarget[],
  claim: Claim,
): ConditionedShot['receipt'] | undefined {
  const { width, height } = values;
  // A projected panorama needs a width of exactly twice its height: 2048 by 1024 passes, 2048 by
  // 1000 does not. A missing edge fails too, since undefined is no safe integer. Panoramas without
  // projection skip this.
  ensure(
    plan.mediaActionId !== 'image.panorama' ||
      !isProjected(actionOf(binding, 'image.panorama')) ||
      (Number.isSafeInteger(width) && Number.isSafeInteger(height) && width === 2 * Number(height)),
    'MODEL_PANORAMA_ERP_DIMENSIONS_INVALID',
  );
  let receipt: ConditionedShot['receipt'] | undefined;
  for (const target of targets) {
    // A control the plan leaves out keeps the value already in the template.
    if (!Object.hasOwn(values, target.controlId)) continue;
    let value = values[target.controlId];
    // Here the target's value is the creative prompt. It is replaced by the prompt that the camera
    // conditioning returns, and the receipt is kept for the result.
    if (target.format === 'trained-camera-descriptor-v1') {
      const shot = conditionedByCamera(plan, binding, values, value);
      receipt = shot.receipt;
      value = shot.prompt;
    } else if (target.format !== undefined) value = formatted(target, value, binding);
    // The prefix follows the conversion, so 512 as a decimal string can take one, while a bare
    // number with a prefix is refused.
    claim(target, withPrefix(target.prefix, value));
  }
  // The loop goes from targets to values; this checks the other way round. A value that no target
  // takes must be listed as consumed, otherwise a choice such as a seed would be dropped without
  // notice.
  const taken = [...targets.map(({ controlId }) => controlId), ...listOf(binding.consumedParameters)];
  ensure(
    Object.keys(values).every((controlId) => taken.includes(controlId)),
    'MODEL_TEMPLATE_PARAMETER_UNBOUND',
  );
  return receipt;
}

/**
 * Looks only at the object's own keys, so an action id cannot match an inherited name. An action
 * that is not declared goes to objectOf as undefined.
 */
const actionOf = (binding: TemplateBinding, actionId: unknown): JsonObject => {
  const actions = objectOf(binding.mediaActionCapabilities);
  return objectOf(Object.hasOwn(actions, String(actionId)) ? actions[String(actionId)] : undefined);
};

const isProjected = ({ projectionControl }: JsonObject): boolean =>
  projectionControl === 'projected-reference-conditioning';

/**
 * Knows two formats and refuses others. The camera format never arrives here, because
 * bindParameters handles it first.
 */
function formatted(
  { format, controlId, actionId }: ParameterTarget,
  value: unknown,
  binding: TemplateBinding,
) {
  if (format === 'decimal-string') {
    // For inputs that hold a size as text: the number 1024 becomes "1024", while a value that is
    // already a string fails.
    ensure(
      Number.isSafeInteger(value) &&
        Number(value) >= SMALLEST_TEXT_SIZE &&
        Number(value) <= LARGEST_TEXT_SIZE,
      'MODEL_TEMPLATE_PARAMETER_FORMAT_INVALID',
    );
    return String(value);
  }
  ensure(format === 'panorama-sticker-state-v1', 'MODEL_TEMPLATE_PARAMETER_FORMAT_INVALID');
  const action = actionOf(binding, actionId);
  // The target must point at a projected action that names this very control as its source.
  // Otherwise the state would be checked against the controls of another parameter.
  ensure(
    isProjected(action) && action.sourceParameterId === controlId,
    'MODEL_TEMPLATE_PANORAMA_BINDING_INVALID',
  );
  return validatePanoramaProjectionState(value, action.sourceControls);
}

/**
 * Only undefined means no prefix; null or an empty text fails. Nothing is put between the two
 * parts, so the prefix brings its own space: "Photo of " and "a fox" give "Photo of a fox".
 */
function withPrefix(prefix: unknown, value: unknown): unknown {
  if (prefix === undefined) return value;
  ensure(
    isNonEmptyText(prefix) && prefix.length <= MAX_PREFIX && typeof value === 'string',
    'MODEL_TEMPLATE_TEXT_PREFIX_INVALID',
  );
  return prefix + value;
}

/**
 * Joins two controls: the prompt arrives as an argument, the camera as JSON text under the control
 * that the binding names. A missing camera stays undefined and fails the string test.
 */
function conditionedByCamera(
  { mediaActionId }: ModelProductExecutionPlan,
  { cameraParameterId, cameraConditioning }: TemplateBinding,
  values: JsonObject,
  creativePrompt: unknown,
): ConditionedShot {
  const request =
    typeof cameraParameterId === 'string' && Object.hasOwn(values, cameraParameterId)
      ? values[cameraParameterId]
      : undefined;
  ensure(
    mediaActionId === 'image.multi-angle' &&
      cameraConditioning !== undefined &&
      typeof request === 'string' &&
      typeof creativePrompt === 'string',
    'MODEL_CAMERA_BINDING_INVALID',
  );
  let camera: unknown;
  // Only the parsing is guarded, so a failure in the conditioning step keeps its own code.
  try {
    camera = JSON.parse(request);
  } catch {
    throw failure('MODEL_CAMERA_REQUEST_INVALID');
  }
  return compileStoryboardCameraConditioning({ camera, creativePrompt }, cameraConditioning);
}

/** A chain of loaders takes the slot's place: each reads the one before, and who read the slot reads the last. */
function bindLoras(
  graph: ComfyPromptGraph,
  slot: LoraSlot | undefined,
  { plan: { loras }, loraFiles }: CompileRequest,
): void {
  // Files match LoRAs by index, so unequal lengths would leave one without its partner. This is
  // also what allows the non-null assertion in the loop.
  ensure(loras.length === loraFiles.length, 'MODEL_TEMPLATE_LORA_FILES_INVALID');
  // A template without a slot is fine as long as the plan asks for no LoRA.
  if (!slot) {
    ensure(loras.length === 0, 'MODEL_TEMPLATE_LORA_NOT_SUPPORTED');
    return;
  }
  prepareComfyModelProductLoraSlot(graph, slot);
  const { prototype, tails } = inspectComfyModelProductLoraSlot(graph, slot);
  // tails holds, for each output of the slot, the link the next loader must read. With two LoRAs,
  // ql-lora-0 reads the inspected tails and becomes the tail, ql-lora-1 reads ql-lora-0, and the
  // removal receives links to ql-lora-1. With none, the inspected tails go to the removal
  // unchanged.
  loras.forEach((lora, index) => {
    const id = `ql-lora-${index}`;
    ensure(nodeOf(graph, id) === undefined, 'MODEL_TEMPLATE_LORA_ID_COLLISION');
    // Each loader needs its own inputs object; a shared one would let the links written below
    // overwrite those of the earlier loaders.
    graph[id] = structuredClone(prototype);
    bindComfyModelProductLora(graph, slot, lora, loraFiles[index]!, id);
    for (const { input, output } of slot.streams) {
      // Read the tail before replacing it, or the loader would link to itself.
      graph[id].inputs[input] = tails.get(output)!;
      tails.set(output, [id, output]);
    }
  });
  removeComfyModelProductLoraSlot(graph, slot, tails);
}

/** Nothing is written for a source: the run does it, once the file is uploaded. */
function bindSources(
  graph: ComfyPromptGraph,
  { inputs }: ModelProductExecutionPlan,
  binding: TemplateBinding,
  claimed: ReadonlySet<string>,
): SourceBinding[] {
  // Under this strategy repeated blocks are compiled as if no input carried audio. The plan's own
  // inputs stay untouched.
  const isSilent = objectOf(binding.videoRegionMask).strategy === 'cropped-reference';
  // A copy, so that keys added here do not change the caller's set.
  const occupied = new Set(claimed);
  const { sourceBindings, handled } = compileRepeatedInputBlocks(
    graph,
    binding.repeatedInputBlocks,
    isSilent ? inputs.map((input) => ({ ...input, includeAudio: false })) : inputs,
    occupied,
  );
  const counts = new Map<string, number>();
  const declared = declaredTargets(binding.sourceBindings);
  for (const { inputId, kind, role, sourceNodeId } of inputs) {
    if (handled.has(inputId)) continue;
    // Inputs that share an id are told apart by order: the second "reference" looks for targets
    // with index 1. A target without an index counts as 0.
    const position = counts.get(inputId) ?? 0;
    counts.set(inputId, position + 1);
    // Several targets may match one position, so one source can feed several inputs.
    const targets = declared.filter((each) => each.inputId === inputId && (each.index ?? 0) === position);
    ensure(targets.length > 0, 'MODEL_TEMPLATE_SOURCE_UNBOUND');
    for (const { node_id, class_type, parameter, uploadKind } of targets) {
      const node = nodeOfClass(graph, node_id, class_type);
      // The input must already exist on the template's node, so a misspelt parameter fails here
      // instead of adding a new key.
      ensure(node && Object.hasOwn(node.inputs, parameter), 'MODEL_TEMPLATE_SOURCE_UNBOUND');
      const key = keyOf(node_id, parameter);
      ensure(!occupied.has(key), 'MODEL_TEMPLATE_BINDING_CONFLICT');
      occupied.add(key);
      ensure(uploadKind === undefined || uploadKind === kind, 'MODEL_TEMPLATE_SOURCE_UPLOAD_KIND_INVALID');
      sourceBindings.push({
        node_id,
        parameter,
        sourceNodeId,
        kind,
        role,
        ...(uploadKind !== undefined && { reviewedUploadKind: kind }),
      });
    }
  }
  return sourceBindings;
}

function expandStoryboard(
  graph: ComfyPromptGraph,
  { mediaActionId, storyboardGrid: grid }: ModelProductExecutionPlan,
  binding: TemplateBinding,
  { width, height }: JsonObject,
): StoryboardExpansion | undefined {
  const prototype = binding.storyboardGrid;
  if (prototype === undefined) {
    // Plan and template must agree: a grid without a prototype fails here, and a prototype without
    // a grid fails in the check below.
    ensure(grid === undefined, 'MODEL_STORYBOARD_BINDING_MISSING');
    return undefined;
  }
  // Also a type guard, which lets width and height be used as numbers further down. An edge of
  // 1024 fits 2 columns but not 3.
  const isDivided = (edge: unknown, count: number): edge is number =>
    Number.isSafeInteger(edge) && Number(edge) % count === 0;
  ensure(
    mediaActionId === 'image.storyboard-grid' &&
      grid &&
      isDivided(width, grid.columns) &&
      isDivided(height, grid.rows),
    'MODEL_STORYBOARD_DIMENSIONS_INVALID',
  );
  const { columns, rows, ratio, cellRatio, shots } = grid;
  // A ratio without a colon leaves down as NaN, which isPositive rejects.
  const [across = Number.NaN, down = Number.NaN] = ratio.split(':').map(Number);
  const isPositive = (side: number) => isFiniteNumber(side) && side > 0;
  // The whole picture's ratio must follow from its cells. Cells of 16:9 in 3 columns and 2 rows
  // give 48 / 18, about 2.667, which matches a ratio of 8:3.
  const isOfCells = (text: string) => {
    const [a = Number.NaN, b = Number.NaN] = text.split(':').map(Number);
    const whole = (a * columns) / (b * rows);
    return isPositive(a) && isPositive(b) && Math.abs(across / down - whole) <= RATIO_TOLERANCE;
  };
  const { ratios } = actionOf(binding, 'image.storyboard-grid');
  // If a cell ratio is given, that is the one the action must list, and the whole ratio only has
  // to follow from it. The height may be off by one pixel for rounding: 1366 wide at 16:9 gives
  // 768.375, so 768 passes.
  ensure(
    listOf(ratios).includes(cellRatio ?? ratio) &&
      isPositive(across) &&
      isPositive(down) &&
      (cellRatio === undefined || isOfCells(cellRatio)) &&
      Math.abs(height - (width * down) / across) <= 1,
    'MODEL_STORYBOARD_RATIO_UNSUPPORTED',
  );
  // Both are whole numbers, because divisibility was checked above.
  const [cellWidth, cellHeight] = [width / columns, height / rows];
  return compileComfyStoryboardGrid({ graph, shots, rows, columns, cellWidth, cellHeight, prototype });
}

/** An input inside a storyboard's cell stands for one in every copy of it. */
function contextTexts(
  graph: ComfyPromptGraph,
  binding: TemplateBinding,
  targets: readonly ParameterTarget[],
  sources: readonly SourceBinding[],
  cells: readonly StoryboardCell[] = [],
): TextBinding[] {
  // Starts with the inputs that sources fill and grows with each text, so an input is neither both
  // nor listed twice.
  const taken = new Set(sources.map(({ node_id, parameter }) => keyOf(node_id, parameter)));
  return listOf(binding.contextTextControlIds).flatMap((controlId) => {
    const own = targets.filter((target) => target.controlId === controlId);
    ensure(own.length > 0, 'MODEL_TEMPLATE_CONTEXT_UNBOUND');
    return own.flatMap(({ node_id, class_type, parameter }) => {
      const key = keyOf(node_id, parameter);
      const text = nodeOfClass(graph, node_id, class_type)?.inputs[parameter];
      // The input must hold text itself; a link to another node is refused.
      ensure(typeof text === 'string' && !taken.has(key), 'MODEL_TEMPLATE_CONTEXT_TARGET_INVALID');
      taken.add(key);
      // With four cells, a text node inside the prototype gives four bindings, one per copy. A
      // node outside the cells keeps its own id.
      const copies = cells.flatMap(({ prototypeNodeIds: ids }) =>
        Object.hasOwn(ids, node_id) ? [ids[node_id]!] : [],
      );
      return (copies.length > 0 ? copies : [node_id]).map((id) => ({ node_id: id, parameter }));
    });
  });
}
