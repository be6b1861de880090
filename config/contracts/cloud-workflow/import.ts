// Reads the file that a cloud service exports for a workflow, and guesses which of its inputs mean what. Where that isn't
// certain, the input keeps its value and the user chooses.
import { clone, isFiniteNumber, isObject, type JsonObject, objectOf } from '../json-values.ts';
import {
  type CloudWorkflowConfig,
  type CloudWorkflowField,
  type CloudWorkflowKind,
  type CloudWorkflowSource,
  type CloudWorkflowValue,
  fitsText,
  invalidWorkflow,
  isCredentialName,
  isProvider,
  MAX_FIELDS,
  NUMERIC_SOURCES,
  REFERENCE_KINDS,
  type ReferenceKind,
  validateCloudWorkflow,
  workflowCapabilities,
} from './binding.ts';

/** The service's template for any ComfyUI workflow. */
const GENERAL_TEMPLATE = '4df2efa0f18d46dc9758803e478eb51c';
/**
 * Compared as whole names: an input called text_g stays fixed.
 */
const PROMPT_FIELDS = ['text', 'prompt', 'tags'];
const NEGATIVE_TITLE = /negative|负向|反向/i;
const MAX_VISITED = 128;

/**
 * An input as read from the file, before its source is decided. The title helps to recognise a
 * negative prompt and goes into the label.
 */
interface Candidate {
  nodeId: string;
  fieldName: string;
  fieldValue: CloudWorkflowValue;
  classType?: string;
  title?: string;
}

/**
 * Reads the candidates, gives each a source by its name, and then sets doubtful ones back to
 * fixed. A freshly guessed binding is returned without validation, because it may still lack a
 * prompt that the user has to choose; compileCloudWorkflow validates it before anything is sent.
 */
export function importCloudWorkflow(value: unknown, providerId: string, kind: string): CloudWorkflowConfig {
  if (!isObject(value) || !isProvider(providerId) || !fitsText(value)) throw invalidWorkflow();
  // A file that is already a binding has its sources chosen, so it is checked and not guessed
  // again.
  if (value.version === 1 && value.providerId) return clone(validateCloudWorkflow(value, providerId, kind));
  // Needed even where nodeInfoList supplies the inputs, since choosePrompt follows the links of
  // the graph. Where it holds no nodes with inputs, names and titles alone decide.
  const graph = objectOf(value.generateParams ?? value.prompt ?? value);
  const candidates = Array.isArray(value.nodeInfoList)
    ? listedInputs(value.nodeInfoList)
    : graphInputs(graph);
  // Dropped rather than refused: one such name would make validateCloudWorkflow reject the whole
  // binding.
  const fields = candidates.filter(({ fieldName }) => !isCredentialName(fieldName)).map(fieldOf);
  if (fields.length < 1 || fields.length > MAX_FIELDS) throw invalidWorkflow();
  choosePrompt(fields, graph);
  chooseSize(fields);
  const steps = fields.filter(({ source }) => source === 'steps');
  // With two samplers, a single number of steps can't say which one it is for, so both keep their
  // own.
  if (steps.length > 1) fix(steps);
  return {
    version: 1,
    providerId,
    kind: kind as CloudWorkflowKind,
    fields,
    ...(providerId === 'runninghub' && value.webappId ? { mode: 'app' as const } : {}),
    ...(providerId === 'liblib' && { templateUuid: String(value.templateUuid ?? GENERAL_TEMPLATE) }),
    ...(isObject(value.capabilities) && {
      capabilities: workflowCapabilities(value.capabilities, kind as CloudWorkflowKind)!,
    }),
  };
}

/**
 * The fieldValue is only cast here: an object or null passes through and is refused by
 * validateCloudWorkflow when the binding is used.
 */
function listedInputs(entries: unknown[]): Candidate[] {
  return entries.map(objectOf).map(({ nodeId, fieldName, fieldValue, classType, title, description }) => ({
    nodeId: String(nodeId),
    fieldName: String(fieldName),
    fieldValue: fieldValue as CloudWorkflowValue,
    ...(classType ? { classType: String(classType) } : {}),
    ...titled(title ?? description),
  }));
}

/** Links to other nodes are lists: what stands there literally is an input. */
function graphInputs(graph: JsonObject): Candidate[] {
  // The class stands in for a missing title, so a class named NegativePrompt is enough to mark its
  // text as negative.
  return nodesOf(graph).flatMap(({ nodeId, node, inputs }) =>
    Object.entries(inputs)
      .filter(([, fieldValue]) => ['string', 'number', 'boolean'].includes(typeof fieldValue))
      .map(([fieldName, fieldValue]) => ({
        nodeId,
        fieldName,
        fieldValue: fieldValue as CloudWorkflowValue,
        ...(node.class_type ? { classType: String(node.class_type) } : {}),
        ...titled(objectOf(node._meta).title ?? node.title ?? node.class_type),
      })),
  );
}

const titled = (title: unknown) => (title ? { title: String(title) } : {});

/**
 * Entries without an inputs object are skipped, not refused. Object.entries lists whole-number ids
 * in rising order, so node 3 comes before node 12 whatever the file's order, and references later
 * fill their slots in that order.
 */
function nodesOf(graph: JsonObject): { nodeId: string; node: JsonObject; inputs: JsonObject }[] {
  return Object.entries(graph).flatMap(([nodeId, node]) =>
    isObject(node) && isObject(node.inputs) ? [{ nodeId, node, inputs: node.inputs }] : [],
  );
}

/**
 * The name can serve as referenceKind because sourceOf answers "reference" only for names listed
 * in REFERENCE_KINDS.
 */
function fieldOf({ nodeId, fieldName, fieldValue, classType, title }: Candidate): CloudWorkflowField {
  const source = sourceOf(fieldName, fieldValue, title ?? '');
  return {
    nodeId,
    fieldName,
    fieldValue,
    source,
    ...(classType && { classType }),
    ...(source === 'reference' && { referenceKind: fieldName as ReferenceKind }),
    label: title ? `${title} · ${fieldName}` : fieldName,
  };
}

/**
 * The negative test comes first, or a text titled Negative would be taken for the prompt. A width
 * of 512 gives "width", while the string "512" gives "fixed", as numeric sources must hold
 * numbers.
 */
function sourceOf(name: string, value: unknown, title: string): CloudWorkflowSource {
  const isPrompt = PROMPT_FIELDS.includes(name);
  const isNegative = NEGATIVE_TITLE.test(title);
  if (/negative_prompt|negativePrompt/.test(name) || (isPrompt && isNegative)) return 'negativePrompt';
  if (isPrompt) return 'prompt';
  const numeric = NUMERIC_SOURCES.find((source) => source === name);
  if (numeric && isFiniteNumber(value)) return numeric;
  if (typeof value !== 'string') return 'fixed';
  if (name === 'resolution') return 'resolution';
  return REFERENCE_KINDS.includes(name) ? 'reference' : 'fixed';
}

/** In a standard graph the sampler's links say which text is wanted and which isn't. */
function choosePrompt(fields: CloudWorkflowField[], graph: JsonObject): void {
  // Collects over all nodes that have an input of this name. The set holds the field objects
  // themselves, so two samplers that share a text count it once.
  const behind = (name: string) =>
    new Set(nodesOf(graph).flatMap(({ inputs }) => textsBehind(inputs[name], fields, graph, new Set())));
  const [positive, ...others] = behind('positive');
  // Marked before the positive one, so that a text linked to both ends up as the prompt.
  for (const field of behind('negative')) field.source = 'negativePrompt';
  const prompts = () => fields.filter(({ source }) => source === 'prompt');
  if (positive && !others.length) {
    // Clears the guesses made by name, so that the linked text is the only prompt.
    fix(prompts());
    positive.source = 'prompt';
  }
  // Without a clear link, a single guess by name stands; of several, none is kept.
  if (prompts().length !== 1) fix(prompts());
}

/**
 * Walks back from a link and ends each branch at the first node with a text of its own. If the
 * sampler links to node 5, which has no text but links to node 1, the text of node 1 is found.
 */
function textsBehind(
  link: unknown,
  fields: readonly CloudWorkflowField[],
  graph: JsonObject,
  visited: Set<string>,
): CloudWorkflowField[] {
  if (!Array.isArray(link) || link.length !== 2) return [];
  const nodeId = String(link[0]);
  // The set is shared by all branches of one walk: it ends loops, takes a node reached twice only
  // once, and limits the work in a large graph.
  if (visited.has(nodeId) || visited.size >= MAX_VISITED) return [];
  visited.add(nodeId);
  const texts = fields.filter((field) => field.nodeId === nodeId && PROMPT_FIELDS.includes(field.fieldName));
  if (texts.length) return texts;
  const inputs = Object.values(objectOf(objectOf(graph[nodeId]).inputs));
  return inputs.flatMap((input) => textsBehind(input, fields, graph, visited));
}

/** One node gets the size of the result; width and height of others are their own matter. */
function chooseSize(fields: CloudWorkflowField[]): void {
  const ids = [...new Set(fields.map(({ nodeId }) => nodeId))];
  const has = (nodeId: string, source: string) =>
    fields.some((field) => field.nodeId === nodeId && field.source === source);
  const pairs = ids.filter((nodeId) => has(nodeId, 'width') && has(nodeId, 'height'));
  const isLatent = (nodeId: string) =>
    /Empty.*Latent|VideoLatent/i.test(fields.find((field) => field.nodeId === nodeId)?.classType ?? '');
  const latents = pairs.filter(isLatent);
  // A single pair wins whatever its class; among several, a single latent one does. Of
  // EmptyLatentImage and Upscale the first is chosen. With two latent nodes the target is
  // undefined, so every width and height becomes fixed.
  const target = pairs.length === 1 ? pairs[0] : latents.length === 1 ? latents[0] : undefined;
  fix(
    fields.filter(({ nodeId, source }) => nodeId !== target && (source === 'width' || source === 'height')),
  );
}

/**
 * Changes the field objects in place and leaves their values alone, so the list in
 * importCloudWorkflow sees the new source.
 */
function fix(fields: readonly CloudWorkflowField[]): void {
  for (const field of fields) field.source = 'fixed';
}
