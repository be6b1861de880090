// Graphs that come from the page or from the canvas, on their way to ComfyUI.
import {
  type ComfyNativeInputSpec,
  comfyNativeInputSpecs,
  isComfyNativeCard,
  isComfyNativePortId,
  matchesComfyNativeType,
  projectComfyNativePorts,
} from '../../../config/canvas-model/kinds/comfy-native-node.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  comfyInputChoices,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type {
  ProductExecution,
  RuntimeModelBinding,
} from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  clone,
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { withSlashes } from '../../files/with-slashes.ts';

const MAX_BYTES = 10 * 1024 ** 2;
const MAX_NODES = 2000;

/**
 * The answer is a copy made through JSON, so later changes to the graph do not reach the caller's
 * object. The size is checked before the text is parsed back, and the shape is checked on the
 * copy, without the values that JSON drops.
 */
export function requireDraftPrompt(value: unknown): ComfyPromptGraph {
  if (!isObject(value)) throw new Error('comfy_draft_prompt_invalid');
  const text = JSON.stringify(value);
  if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('comfy_draft_prompt_size_invalid');
  const prompt = JSON.parse(text) as JsonObject;
  const nodes = Object.entries(prompt);
  if (nodes.length < 1 || nodes.length > MAX_NODES) throw new Error('comfy_draft_prompt_nodes_invalid');
  // Looks at the shape only. Whether ComfyUI has the class, or a link leads to a node, is not
  // decided here.
  const isNode = ([id, node]: [string, unknown]) =>
    id !== '' && isObject(node) && typeof node.class_type === 'string' && isObject(node.inputs);
  if (!nodes.every(isNode)) throw new Error('comfy_draft_prompt_node_invalid');
  return prompt as ComfyPromptGraph;
}

/** Writes the names under which ComfyUI offers the configured files into the graph. */
export function resolveLiveModelChoices(
  prompt: ComfyPromptGraph,
  objectInfo: NodeCatalogue,
  modelFiles: readonly string[],
  { artifacts = [], loras = [] }: ProductExecution = {},
): RuntimeModelBinding[] {
  // Collects the known paths of each runtime name with forward slashes. Entries are added up,
  // since several artifacts or loras may use the same name.
  const paths = new Map<unknown, string[]>();
  for (const { files = [] } of [...artifacts, ...loras]) {
    for (const { runtimeName, filePath, realPath } of files) {
      const known = [filePath, realPath].filter(isNonEmptyText).map(withSlashes);
      paths.set(runtimeName, [...(paths.get(runtimeName) ?? []), ...known]);
    }
  }
  return Object.entries(prompt).flatMap(([nodeId, { class_type, inputs }]) => {
    return Object.entries(inputs).flatMap(([parameter, configuredName]) => {
      // Links, numbers and texts that are not the name of a configured file are passed over.
      if (typeof configuredName !== 'string' || !modelFiles.includes(configuredName)) return [];
      const choices = comfyInputChoices(comfyInputField(objectInfo, class_type, parameter));
      const runtimeName = choices && liveName(configuredName, choices, paths.get(configuredName) ?? []);
      // An input without choices, without a clear match or with the right name already stays as it
      // is and is not reported.
      if (!runtimeName || runtimeName === configuredName) return [];
      // Writes into the graph that was passed in; the returned list tells only what was changed.
      inputs[parameter] = runtimeName;
      return [{ nodeId, parameter, configuredName, runtimeName }];
    });
  });
}

const baseOf = (name: string) => withSlashes(name).split('/').at(-1);

/**
 * Only options with the same file name count. A match with a known path comes first, then the
 * configured name itself, then a sole option outside any folder. For x.safetensors with the
 * options a/x.safetensors and b/x.safetensors, a known path ending in /loras/b/x.safetensors picks
 * the second.
 */
function liveName(name: string, choices: unknown[], paths: string[]): string | undefined {
  const options = [...new Set(choices.filter(isNonEmptyText))].filter(
    (each) => baseOf(each) === baseOf(name),
  );
  // The slash before the option makes the match begin at a folder name. The longest match says
  // most about the path: for /m/a/b/x it is a/b/x rather than b/x.
  const [longest, next] = options
    .filter((each) => {
      const option = withSlashes(each);
      return option.includes('/') && paths.some((path) => path.endsWith(`/${option}`));
    })
    .sort((one, other) => other.length - one.length);
  // Two matches of equal length, such as a/x and a\x, leave no winner, and the choice falls to the
  // exact name.
  if (longest && longest.length > (next?.length ?? 0)) return longest;
  const exact =
    options.find((each) => each === name) ?? options.find((each) => withSlashes(each) === withSlashes(name));
  const [only, ...others] = options;
  // A sole option inside a folder is not taken: no path confirmed it, so the equal file name alone
  // is too little.
  return exact ?? (only && others.length === 0 && !withSlashes(only).includes('/') ? only : undefined);
}

/** The card and everything that leads to it; the rest of the canvas stays out. */
export function compileNativeCanvasGraph(
  { nodes, edges }: Pick<CanvasDocument, 'nodes' | 'edges'>,
  outputId: string,
  className: string,
  schema: NodeCatalogue,
): ComfyPromptGraph {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // An edge without a purpose counts as an input; edges with another purpose never reach the
  // graph.
  const links = Map.groupBy(
    edges.filter(({ purpose = 'input' }) => purpose === 'input'),
    ({ targetNodeId }) => targetNodeId,
  );
  const output = byId.get(outputId);
  // The card may have been removed or given another class since the caller named it.
  if (!isComfyNativeCard(output) || output.data.comfyNodeClass !== className) {
    throw new Error('comfy_native_canvas_target_changed');
  }
  const graph: ComfyPromptGraph = {};
  // Holds the nodes on the current path, while graph holds the finished ones. A node that two
  // branches share is compiled once; one met again while still on the path closes a cycle.
  const visiting = new Set<string>();

  const definitionOf = (node: CanvasNode | undefined) => {
    const type = isComfyNativeCard(node) ? textOf(node.data.comfyNodeClass) : '';
    if (!Object.hasOwn(schema, type)) throw new Error('comfy_native_canvas_class_unavailable');
    return { type, definition: schema[type] };
  };

  // Goes depth first along the incoming edges, so the sources of a node are in the graph before
  // the node itself.
  function visit(id: string): void {
    if (Object.hasOwn(graph, id)) return;
    if (visiting.has(id)) throw new Error('comfy_native_cycle');
    visiting.add(id);
    const node = byId.get(id);
    const { type, definition } = definitionOf(node);
    const saved = objectOf(objectOf(node?.data).comfyNodeInputs);
    const specs = comfyNativeInputSpecs(definition);
    // Widget values go in first, so that a link to the same input replaces them further down.
    const inputs: JsonObject = Object.fromEntries(
      specs.filter(({ widget }) => widget).flatMap((spec) => widgetValue(spec, saved)),
    );
    const { inputs: ports } = projectComfyNativePorts(definition);
    const linked = new Set<string>();
    for (const edge of links.get(id) ?? []) {
      // Refuses an edge with no native port at either end. An edge with just one goes on and fails
      // the port lookup below.
      if (!isComfyNativePortId(edge.sourcePortId) && !isComfyNativePortId(edge.targetPortId)) {
        throw new Error('comfy_native_source_port_required');
      }
      const source = projectComfyNativePorts(definitionOf(byId.get(edge.sourceNodeId)).definition);
      const from = source.outputs.find((port) => port.id === edge.sourcePortId);
      const to = ports.find((port) => port.id === edge.targetPortId);
      if (!from || !to || !matchesComfyNativeType(from.kind, to.kind)) {
        throw new Error('comfy_native_port_incompatible');
      }
      // An input takes one link; a second would silently replace the first.
      if (linked.has(to.name)) throw new Error('comfy_native_input_already_connected');
      linked.add(to.name);
      visit(edge.sourceNodeId);
      // A link is written as the source's id and the position of its output.
      inputs[to.name] = [edge.sourceNodeId, from.index];
    }
    visiting.delete(id);
    graph[id] = { class_type: type, inputs };
  }
  visit(outputId);
  return clone(graph);
}

function widgetValue(
  { name, options, choices }: ComfyNativeInputSpec,
  saved: JsonObject,
): [string, unknown][] {
  // A saved value wins even if it is null; then comes the default, then the first choice. With
  // none of them the input is left out.
  const value = Object.hasOwn(saved, name) ? saved[name] : (options.default ?? choices?.[0]);
  if (value === undefined) return [];
  // Objects are refused, arrays included, since an array among the inputs could be read as a link.
  if (typeof value === 'object' && value !== null) throw new Error('comfy_native_widget_invalid');
  return [[name, value]];
}
