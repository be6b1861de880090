// A template holds one block for a kind of input: it loads and prepares a picture, say. A run has a copy of the block for
// each input, connected as the template declares, or no block at all.
import { failure } from '../../failure.ts';
import { isCount, type JsonObject, listOf, objectOf } from '../../json-values.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import type { ComfySourceBinding } from '../source-binding.ts';
import {
  consumersOf,
  copySubgraph,
  isInputName,
  isLink,
  isLinkTo,
  keyOf,
  nodeOf,
  nodeOfClass,
} from './template-graph.ts';

/** Where the run puts an uploaded file. */
export type SourceBinding = Readonly<ComfySourceBinding & { role: string }>;

/**
 * One input of the run. Inputs with the same inputId go to the same block, and their order in the
 * list sets the index of their copy.
 */
export interface BlockInput {
  readonly inputId: string;
  readonly kind: string;
  readonly role: string;
  readonly sourceNodeId: string;
  /**
   * Just an explicit false drops the outputs marked sourceAudio; a missing value keeps them.
   */
  readonly includeAudio?: boolean;
}

/**
 * A plain value in a member of the block that each copy takes from its own input. It yields one
 * SourceBinding per copy; a declared uploadKind must equal the kind of the input.
 */
interface Source {
  node_id: string;
  class_type: string;
  parameter: string;
  uploadKind?: string;
}

/**
 * An input outside the block that reads one of its members. It has either a fixed parameter, with
 * select naming the one copy that feeds it, or a parameterPrefix that gets a number for each copy.
 */
interface Output {
  node_id: string;
  class_type: string;
  sourceNodeId: string;
  output: number;
  parameter?: string;
  select?: 'first' | 'last';
  parameterPrefix?: string;
  indexOffset?: number;
  parameterGroup?: string;
  sourceAudio?: true;
}

/**
 * An input that lines the copies up. Both node_id and sourceNodeId are members of the block: from
 * the second copy on, the input reads that output of the copy before.
 */
interface Chain {
  node_id: string;
  class_type: string;
  parameter: string;
  sourceNodeId: string;
  output: number;
}

interface Block {
  inputId: string;
  nodeIds: string[];
  members: ReadonlySet<string>;
  inputs: readonly BlockInput[];
  preserveFirst: boolean;
  sources: readonly Source[];
  outputs: readonly Output[];
  chains: readonly Chain[];
}

const MAX_BLOCKS = 64;
const MAX_BLOCK_NODES = 64;
/**
 * Bounds the declared maximum of a block and also the indexOffset of an output.
 */
const MAX_COPIES = 256;

function ensure(holds: unknown, problem: string): asserts holds {
  if (!holds) throw failure(`MODEL_REPEAT_${problem}`);
}

/**
 * Changes graph and occupied in place, so a failure in a later block leaves the earlier ones
 * already written. The returned handled set holds the inputId of each block, even of one that had
 * no inputs.
 */
export function compileRepeatedInputBlocks(
  graph: ComfyPromptGraph,
  blocks: unknown = [],
  inputs: readonly BlockInput[] = [],
  occupied: Set<string> = new Set(),
): { sourceBindings: SourceBinding[]; handled: Set<string> } {
  ensure(Array.isArray(blocks) && blocks.length <= MAX_BLOCKS, 'BLOCKS_INVALID');
  const sourceBindings: SourceBinding[] = [];
  const handled = new Set<string>();
  // Template nodes that earlier blocks have claimed; blockOf refuses a block that names one of
  // them again.
  const used = new Set<string>();
  blocks.forEach((declared: unknown, position) => {
    const block = blockOf(graph, declared, inputs, handled, used);
    handled.add(block.inputId);
    for (const id of block.nodeIds) used.add(id);
    // Must run before repeat: repeat refuses to write to an input that exists, and the template's
    // own connection would still hold the first name.
    detach(graph, block, occupied);
    sourceBindings.push(...repeat(graph, block, position, occupied));
  });
  return { sourceBindings, handled };
}

function blockOf(
  graph: ComfyPromptGraph,
  declared: unknown,
  allInputs: readonly BlockInput[],
  handled: ReadonlySet<string>,
  used: ReadonlySet<string>,
): Block {
  const { inputId, nodeIds, maximum, preserveFirst, sources, outputs, chains = [] } = objectOf(declared);
  ensure(
    typeof inputId === 'string' &&
      !handled.has(inputId) &&
      Array.isArray(nodeIds) &&
      nodeIds.length >= 1 &&
      nodeIds.length <= MAX_BLOCK_NODES,
    'BLOCK_INVALID',
  );
  const members = new Set<string>(nodeIds);
  // A smaller set than list means that an id was declared twice.
  ensure(
    members.size === nodeIds.length && nodeIds.every((id) => nodeOf(graph, id) && !used.has(id)),
    'PROTOTYPE_INVALID',
  );
  const inputs = allInputs.filter((input) => input.inputId === inputId);
  // No inputs at all is allowed here; the block is then removed by repeat.
  ensure(isCount(maximum) && maximum <= MAX_COPIES && inputs.length <= maximum, 'COUNT_INVALID');
  ensure(listOf(outputs).length > 0 && listOf(sources).length > 0, 'BINDINGS_INVALID');
  ensure(preserveFirst === undefined || typeof preserveFirst === 'boolean', 'PRESERVE_INVALID');
  ensure(Array.isArray(chains) && chains.length <= nodeIds.length, 'CHAINS_INVALID');

  const isMember = (id: unknown) => members.has(id as string);
  // Gives undefined for a node outside the block, of another class or without that input, so one
  // test of the value covers all three.
  const valueAt = ({ node_id, class_type, parameter }: JsonObject): unknown => {
    const node = isMember(node_id) ? nodeOfClass(graph, node_id, class_type) : undefined;
    return node && Object.hasOwn(node.inputs, parameter as string)
      ? node.inputs[parameter as string]
      : undefined;
  };
  const chained = new Set<string>();
  for (const chain of chains.map(objectOf)) {
    const value = valueAt(chain);
    const key = keyOf(chain.node_id, chain.parameter);
    // The template's link must come from outside the block. The first copy keeps it, since
    // copySubgraph leaves links to outside nodes as they are.
    ensure(
      isInputName(chain.parameter) &&
        isMember(chain.sourceNodeId) &&
        isCount(chain.output) &&
        isLink(value) &&
        !isMember(value[0]) &&
        !chained.has(key),
      'CHAIN_INVALID',
    );
    chained.add(key);
  }
  for (const source of listOf(sources).map(objectOf)) {
    const value = valueAt(source);
    ensure(value !== undefined && !isLink(value), 'SOURCE_INVALID');
  }
  return {
    inputId,
    nodeIds,
    members,
    inputs,
    preserveFirst: preserveFirst === true,
    sources: sources as Source[],
    outputs: outputs as Output[],
    chains: chains as Chain[],
  };
}

/** The name under which the consumer takes an input; the first one stands in the template, without its group. */
const nameOf = (
  { parameter, parameterPrefix, parameterGroup, indexOffset = 0 }: Output,
  index: number,
): string =>
  parameter ?? `${parameterGroup ? `${parameterGroup}.` : ''}${parameterPrefix}${index + indexOffset}`;

/** Takes the template's own connections away. What else reads the block would be left hanging: that is refused. */
function detach(
  graph: ComfyPromptGraph,
  { members, outputs }: Pick<Block, 'members' | 'outputs'>,
  occupied: ReadonlySet<string>,
): void {
  for (const declared of outputs) {
    const output = objectOf(declared) as unknown as Output;
    const { node_id, class_type, sourceNodeId, parameter, parameterPrefix, parameterGroup } = output;
    const consumer = members.has(node_id) ? undefined : nodeOfClass(graph, node_id, class_type);
    // Exactly one of parameter and parameterPrefix may be given: both or neither makes the two
    // comparisons equal and is refused.
    const isNamed =
      (parameter === undefined) !== (parameterPrefix === undefined) &&
      isInputName(parameter ?? parameterPrefix);
    ensure(consumer && members.has(sourceNodeId) && isCount(output.output) && isNamed, 'OUTPUT_INVALID');
    const { indexOffset, select, sourceAudio } = output;
    ensure(
      indexOffset === undefined ||
        (parameter === undefined && isCount(indexOffset) && indexOffset <= MAX_COPIES),
      'OUTPUT_OFFSET_INVALID',
    );
    // A fixed name has room for one link, so it needs select and takes no group. A numbered name
    // serves every copy and must not have select.
    ensure(
      parameter === undefined
        ? select === undefined
        : (select === 'first' || select === 'last') && parameterGroup === undefined,
      'OUTPUT_SELECTION_INVALID',
    );
    ensure(parameterGroup === undefined || isInputName(parameterGroup), 'OUTPUT_GROUP_INVALID');
    ensure(sourceAudio === undefined || sourceAudio === true, 'OUTPUT_AUDIO_INVALID');

    // With prefix "image", offset 1 and group "images" the template must hold "image1", while the
    // copies are later written as "images.image1", "images.image2" and so on.
    const first = nameOf({ ...output, parameterGroup: undefined }, 0);
    ensure(
      Object.hasOwn(consumer.inputs, first) && isLinkTo(consumer.inputs[first], sourceNodeId, output.output),
      'OUTPUT_PROTOTYPE_DRIFT',
    );
    if (occupied.has(keyOf(node_id, first))) throw failure('MODEL_TEMPLATE_BINDING_CONFLICT');
    // A second output that declares the same input finds it gone and fails the check above.
    delete consumer.inputs[first];
  }
  // With the declared links deleted, the only readers left may be members of the block itself.
  ensure(
    consumersOf(graph, members).every(({ nodeId }) => members.has(nodeId)),
    'UNDECLARED_USE',
  );
}

function repeat(
  graph: ComfyPromptGraph,
  { nodeIds, inputs, preserveFirst, sources, outputs, chains }: Block,
  position: number,
  occupied: Set<string>,
): SourceBinding[] {
  const bindings: SourceBinding[] = [];
  const occupy = (nodeId: string, parameter: string) => {
    const key = keyOf(nodeId, parameter);
    if (occupied.has(key)) throw failure('MODEL_TEMPLATE_BINDING_CONFLICT');
    occupied.add(key);
  };
  // Holds the template's nodes apart from the graph, so each copy starts from them even after the
  // first copy has taken their ids.
  const prototype = Object.fromEntries(nodeIds.map((id) => [id, graph[id]!]));
  let previous: ReadonlyMap<string, string> = new Map();
  inputs.forEach((input, index) => {
    const keepsIds = preserveFirst && index === 0;
    // For the first block, the third node of the second copy becomes "ql-input-0-1-2".
    const { ids, nodes } = copySubgraph(prototype, nodeIds, (id, part) =>
      keepsIds ? id : `ql-input-${position}-${index}-${part}`,
    );
    for (const [id, node] of nodes) {
      // Kept ids are in the graph already and are meant to be replaced; a new id must be free.
      ensure(keepsIds || nodeOf(graph, id) === undefined, 'ID_COLLISION');
      graph[id] = node;
    }
    // With three inputs, copy 1 reads copy 0 and copy 2 reads copy 1, while copy 0 keeps the link
    // of the template.
    if (index > 0) {
      for (const { node_id, parameter, sourceNodeId, output } of chains) {
        graph[ids.get(node_id)!]!.inputs[parameter] = [previous.get(sourceNodeId)!, output];
      }
    }
    for (const { node_id, parameter, uploadKind } of sources) {
      const nodeId = ids.get(node_id)!;
      ensure(!isLink(graph[nodeId]!.inputs[parameter]), 'SOURCE_INVALID');
      ensure(uploadKind === undefined || uploadKind === input.kind, 'UPLOAD_KIND_INVALID');
      occupy(nodeId, parameter);
      const { sourceNodeId, kind, role } = input;
      bindings.push({
        node_id: nodeId,
        parameter,
        sourceNodeId,
        kind,
        role,
        ...(uploadKind !== undefined && { reviewedUploadKind: uploadKind }),
      });
    }
    for (const output of outputs) {
      // With a single input, index 0 is both first and last, so both kinds of output are connected
      // to it.
      const isChosen = { first: index === 0, last: index === inputs.length - 1 };
      if (output.sourceAudio && input.includeAudio === false) continue;
      if (output.select && !isChosen[output.select]) continue;
      const consumer = graph[output.node_id]!;
      // The number follows the position of the input, not the links made so far: if input 0 is
      // skipped for its audio, input 1 still gets number 1 plus the offset.
      const name = nameOf(output, index);
      if (Object.hasOwn(consumer.inputs, name)) throw failure('MODEL_TEMPLATE_BINDING_CONFLICT');
      occupy(output.node_id, name);
      consumer.inputs[name] = [ids.get(output.sourceNodeId)!, output.output];
    }
    previous = ids;
  });
  // The template's nodes stay only when the first copy stands under their ids. Without inputs they
  // go even with preserveFirst, and the consumers' inputs that detach removed stay absent.
  if (!preserveFirst || inputs.length === 0) for (const id of nodeIds) delete graph[id];
  return bindings;
}
