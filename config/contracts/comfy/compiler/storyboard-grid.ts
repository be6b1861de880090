// A template that makes one picture becomes one that makes a whole storyboard: a copy of its cell for each shot, put
// together row by row. Everything outside the cell (models, the source picture) is shared.
import recipes from '../../../image-action-recipes.json' with { type: 'json' };
import { failure } from '../../failure.ts';
import {
  isCount,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  type JsonObject,
  listOf,
  objectOf,
} from '../../json-values.ts';
import {
  type CameraGrid,
  type ConditionedShot,
  compileStoryboardCameraConditioning,
} from '../../models/storyboard/camera-conditioning.ts';
import { ancestorsOf, type ComfyPromptGraph, type PromptNode } from '../prompt-graph.ts';
import {
  consumersOf,
  copySubgraph,
  draftOf,
  isInputName,
  isLink,
  isLinkTo,
  keyOf,
  type Link,
  MAX_NODES,
  nodeOf,
  nodeOfClass,
} from './template-graph.ts';

/**
 * What became of one shot: where it stands, counted from 1, and the ids of its copied nodes in the
 * finished graph.
 */
export interface StoryboardCell {
  readonly row: number;
  readonly column: number;
  readonly promptNodeId: string;
  readonly imageNodeId: string;
  readonly imageOutput: number;
  readonly samplingNodeIds: readonly string[];
  readonly latentNodeIds: readonly string[];
  /** From each node of the template's cell to the one that stands for it here. */
  readonly prototypeNodeIds: Readonly<Record<string, string>>;
  /**
   * Records what the text of the cell was made from: the shot's prompt alone, or a camera
   * description together with the authored content.
   */
  readonly instructionScope: JsonObject;
  readonly cameraConditioning?: ConditionedShot['receipt'];
}

/**
 * The finished graph with the facts that follow from its layout. The graph is a draft of its own,
 * so the one in the request stays as it was.
 */
export interface StoryboardExpansion {
  readonly workflowGraph: ComfyPromptGraph;
  readonly samplingCount: number;
  readonly cellNodes: readonly StoryboardCell[];
  readonly finalOutputNodeId: string;
  readonly gridImageOutput: Link;
  readonly dimensions: {
    readonly width: number;
    readonly height: number;
    readonly cellWidth: number;
    readonly cellHeight: number;
    readonly rows: number;
    readonly columns: number;
  };
  /**
   * Cells are joined edge to edge at their own size, which is why the dimensions are plain
   * products.
   */
  readonly assembly: { readonly order: 'row-major'; readonly resize: false; readonly spacing: 0 };
}

export interface StoryboardRequest {
  readonly graph: ComfyPromptGraph;
  readonly shots: unknown;
  readonly rows: number;
  readonly columns: number;
  readonly cellWidth: number;
  readonly cellHeight: number;
  /** As the binding of the template declares the cell. */
  readonly prototype: unknown;
}

/** An input of the cell or of what it shares. */
interface CellTarget {
  readonly node_id: string;
  readonly classType: string;
  readonly parameter: string;
}

/**
 * Tells which edge of the cell size is written to the input. The node may be in the cell or shared
 * by all cells.
 */
interface SizeTarget extends CellTarget {
  readonly value: 'width' | 'height';
}

interface Shot {
  readonly row: number;
  readonly column: number;
  readonly prompt: string;
  readonly camera?: unknown;
  readonly creativePrompt?: unknown;
}

/**
 * Describes the node that joins two pictures. Apart from classType and constants, each field holds
 * the name of an input of that node, not its value.
 */
interface Stitch {
  readonly classType: string;
  readonly image1: string;
  readonly image2: string;
  readonly direction: string;
  readonly matchImageSize: string;
  readonly spacingWidth: string;
  readonly constants?: JsonObject;
}

/**
 * Limits of the layout, and the frame text that is used when the template declares none.
 */
const POLICY: { maximumRows: number; maximumColumns: number; singleFramePrompt?: string } =
  recipes.storyboard;
const PLACEHOLDER = '{shotPrompt}';
const MAX_CELL_NODES = 64;
const MAX_FRAME_TEXT = 2000;
const MAX_REFERENCES = 4;

function ensure(holds: unknown, problem: string): asserts holds {
  if (!holds) throw failure(`STORYBOARD_${problem}`);
}

/**
 * A whole number from 1 up to the given limit, that limit included.
 */
const isSize = (value: unknown, most = Number.MAX_SAFE_INTEGER): value is number =>
  isPositiveWhole(value) && value <= most;

/**
 * Checks the request, prepares the cell once in a draft, then copies it for each shot and joins
 * the copies. The template's cell is deleted last, because every copy is taken from it.
 */
export function compileComfyStoryboardGrid(request: StoryboardRequest): StoryboardExpansion {
  const { rows, columns, cellWidth, cellHeight } = request;
  const size = isObject(request.graph) ? Object.keys(request.graph).length : 0;
  ensure(size >= 1 && size <= MAX_NODES, 'GRAPH_INVALID');
  ensure(isSize(rows, POLICY.maximumRows) && isSize(columns, POLICY.maximumColumns), 'LAYOUT_INVALID');
  ensure(isSize(cellWidth) && isSize(cellHeight), 'CELL_SIZE_INVALID');
  const shots = shotsOf(request);
  const graph = draftOf(request.graph);
  const cell = cellOf(graph, objectOf(request.prototype), { width: cellWidth, height: cellHeight });

  // Starts with the whole template, its cell included. With 20 nodes, 8 of them in the cell, a
  // grid of 2 rows and 3 columns adds 48 copies and 5 joins: 73 count towards the limit, though 65
  // remain in the end.
  let count = size;
  const add = (id: string, node: PromptNode) => {
    ensure(nodeOf(graph, id) === undefined, 'GENERATED_NODE_COLLISION');
    ensure(count < MAX_NODES, 'GRAPH_LIMIT_EXCEEDED');
    graph[id] = node;
    count += 1;
  };
  // Adds one joining node and returns the link to its first output, so that the next join can
  // build on it.
  const stitch = (id: string, first: Link, second: Link, direction: 'right' | 'down'): Link => {
    ensure(nodeOf(graph, first[0]) && nodeOf(graph, second[0]), 'STITCH_IMAGE_MISSING');
    const { classType, constants = {}, ...names } = cell.stitch;
    // The constants come first, so they can't replace what is set here. They are cloned because
    // each joining node needs its own.
    const inputs = {
      ...structuredClone(constants),
      [names.image1]: first,
      [names.image2]: second,
      [names.direction]: direction,
      [names.matchImageSize]: false,
      [names.spacingWidth]: 0,
    };
    add(id, { class_type: classType, inputs });
    return [id, 0];
  };

  const cellNodes: StoryboardCell[] = [];
  let grid: Link | undefined;
  // Each row grows to the right and is then set below the rows before it. For 2 rows and 3 columns
  // the joins are row-1-2, row-1-3, row-2-2, row-2-3 and grid-2. A grid of one cell needs none and
  // uses the cell's picture itself.
  for (let row = 1; row <= rows; row += 1) {
    let line: Link | undefined;
    for (let column = 1; column <= columns; column += 1) {
      const shot = shots.get(keyOf(row, column));
      ensure(shot, 'SHOT_POSITION_MISSING');
      const made = copyCell(graph, cell, shot, add);
      cellNodes.push(made);
      const image: Link = [made.imageNodeId, made.imageOutput];
      line = line ? stitch(`ql-story-row-${row}-${column}`, line, image, 'right') : image;
    }
    grid = grid ? stitch(`ql-story-grid-${row}`, grid, line!, 'down') : line;
  }

  const { save } = cell;
  // The saver read the template's cell until now and must be turned to the grid before that cell
  // goes. The link is copied so that the graph and the returned gridImageOutput don't share an
  // array.
  graph[save.node_id]!.inputs[save.parameter] = [...grid!];
  for (const id of cell.nodeIds) delete graph[id];
  // Runs after the deletion, so a link that still leads into the template's cell shows up as
  // dangling.
  requireConsumed(graph, grid!, cellNodes);
  // Three columns of 512 and two rows of 512 give 1536 by 1024.
  const [width, height] = [columns * cellWidth, rows * cellHeight];
  ensure(Number.isSafeInteger(width) && Number.isSafeInteger(height), 'OUTPUT_SIZE_INVALID');
  return {
    workflowGraph: graph,
    samplingCount: rows * columns * cell.samplingNodes.length,
    cellNodes,
    finalOutputNodeId: save.node_id,
    gridImageOutput: grid!,
    dimensions: { width, height, cellWidth, cellHeight, rows, columns },
    assembly: { order: 'row-major', resize: false, spacing: 0 },
  };
}

/**
 * Files the shots by place, so their order in the request doesn't matter. The right count, places
 * within the grid and no duplicates together mean that every place is filled.
 */
function shotsOf({ shots, rows, columns }: StoryboardRequest): Map<string, Shot> {
  ensure(Array.isArray(shots) && shots.length === rows * columns, 'SHOT_COUNT_INVALID');
  const byPlace = new Map<string, Shot>();
  for (const shot of shots.map(objectOf)) {
    ensure(isSize(shot.row, rows) && isSize(shot.column, columns) && isNonBlank(shot.prompt), 'SHOT_INVALID');
    const key = keyOf(shot.row, shot.column);
    ensure(!byPlace.has(key), 'SHOT_POSITION_DUPLICATE');
    byPlace.set(key, shot as unknown as Shot);
  }
  return byPlace;
}

/**
 * The checked declaration of the cell. Its node ids are those of the template; copyCell translates
 * them for each copy.
 */
interface Cell {
  readonly nodeIds: readonly string[];
  readonly positiveText: CellTarget;
  readonly samplingNodes: readonly CellTarget[];
  readonly latentNodes: readonly CellTarget[];
  readonly imageOutput: { readonly node_id: string; readonly output: number };
  readonly save: CellTarget;
  readonly sizeTargets: readonly SizeTarget[];
  readonly size: { readonly width: number; readonly height: number };
  readonly stitch: Stitch;
  readonly frameText: unknown;
  readonly camera?: CameraGrid;
}

/**
 * Finds the node of a target, and tells a node that is missing from one whose class has changed.
 */
function lookUp(graph: ComfyPromptGraph, target: unknown): PromptNode {
  const { node_id: id, classType } = objectOf(target);
  ensure(nodeOf(graph, id) !== undefined, 'TEMPLATE_NODE_MISSING');
  const node = nodeOfClass(graph, id, classType);
  ensure(node, 'TEMPLATE_CLASS_DRIFT');
  return node;
}

/**
 * Replaces a value that the template holds already. A missing input or a link is refused, so no
 * connection is cut and no input is invented.
 */
function write(graph: ComfyPromptGraph, target: unknown, value: unknown): void {
  const { inputs } = lookUp(graph, target);
  const { parameter } = objectOf(target);
  ensure(
    isInputName(parameter) && Object.hasOwn(inputs, parameter) && !isLink(inputs[parameter]),
    'TEMPLATE_LITERAL_DRIFT',
  );
  inputs[parameter] = value;
}

/** Checks that the cell stands alone, and writes what all copies share. */
function cellOf(graph: ComfyPromptGraph, declared: JsonObject, size: Cell['size']): Cell {
  const nodeIds = listOf(declared.nodeIds) as string[];
  const members = new Set(nodeIds);
  ensure(
    nodeIds.length >= 1 && nodeIds.length <= MAX_CELL_NODES && members.size === nodeIds.length,
    'PROTOTYPE_INVALID',
  );
  // Makes sure that each node has a class and inputs before copySubgraph reads them without a
  // check.
  const isNode = (id: string) => {
    const node = nodeOf(graph, id);
    return typeof node?.class_type === 'string' && isObject(node.inputs);
  };
  ensure(nodeIds.every(isNode), 'PROTOTYPE_NODE_MISSING');
  const isMember = (id: unknown) => members.has(id as string);

  requireSharedSource(graph, objectOf(declared.sourceResize), isMember);
  // The longer edge of the cell sets the size: a cell of 1024 by 576 writes 1024.
  write(graph, declared.sourceResize, Math.max(size.width, size.height));

  const { positiveText, samplingNodes, latentNodes, imageOutput, saveImage } = declared;
  ensure(isMember(objectOf(positiveText).node_id), 'TEXT_NOT_IN_PROTOTYPE');
  lookUp(graph, positiveText);
  const branches = [listOf(samplingNodes), listOf(latentNodes)];
  ensure(
    branches.every((list) => list.length > 0),
    'SAMPLING_DECLARATION_REQUIRED',
  );
  // Each list must be free of duplicates, as samplingCount is reckoned from the length of
  // samplingNodes. One node may still stand in both lists.
  for (const list of branches) {
    const ids = list.map((target) => objectOf(target).node_id);
    ensure(new Set(ids).size === ids.length, 'SAMPLING_DECLARATION_DUPLICATE');
    for (const target of list) {
      lookUp(graph, target);
      ensure(isMember(objectOf(target).node_id), 'BRANCH_NODE_NOT_CLONED');
    }
  }
  // The batch size must be the plain number 1; a link or a missing input fails too. Each cell thus
  // stands for one picture.
  for (const target of listOf(latentNodes)) {
    const { batchParameter } = objectOf(target);
    ensure(
      isInputName(batchParameter) && lookUp(graph, target).inputs[batchParameter] === 1,
      'SINGLE_BATCH_REQUIRED',
    );
  }
  const { node_id: imageNode, output } = objectOf(imageOutput);
  ensure(isMember(imageNode) && isCount(output), 'IMAGE_OUTPUT_INVALID');
  // Needs the saver still connected to the template's cell, so it comes before any relinking.
  requireOneSaver(graph, objectOf(saveImage), members, [imageNode as string, output]);
  const sizeTargets = sizeTargetsOf(graph, declared, size);
  const { cameraConditioning: camera } = declared;
  return {
    nodeIds,
    positiveText: positiveText as CellTarget,
    samplingNodes: samplingNodes as CellTarget[],
    latentNodes: latentNodes as CellTarget[],
    imageOutput: { node_id: imageNode as string, output },
    save: saveImage as CellTarget,
    sizeTargets,
    size,
    stitch: stitchOf(declared.stitch),
    frameText: declared.singleFramePrompt ?? POLICY.singleFramePrompt,
    ...(camera !== undefined && { camera: camera as CameraGrid }),
  };
}

/** The picture that all cells look at is brought to size once, and keeps its shape. */
function requireSharedSource(
  graph: ComfyPromptGraph,
  source: JsonObject,
  isMember: (id: unknown) => boolean,
): void {
  const {
    node_id: resizeId,
    sourceNodeId,
    encoderNodeId,
    referenceNodeIds,
    imageConditioningTargets,
  } = source;
  // The loader, the resize node and the encoder must lie outside the cell, or each copy would
  // bring its own. An undefined encoderNodeId passes here, as the second form of declaration below
  // has none.
  ensure(
    !isMember(resizeId) &&
      !isMember(encoderNodeId) &&
      typeof sourceNodeId === 'string' &&
      !isMember(sourceNodeId),
    'SOURCE_RESIZE_INVALID',
  );
  const { inputs, class_type: classType } = lookUp(graph, source);
  // The resize node must read the first output of the loader, since isLinkTo takes output 0 unless
  // told otherwise.
  ensure(
    isLinkTo(inputs.image, sourceNodeId) && nodeOf(graph, sourceNodeId)?.class_type === 'LoadImage',
    'SOURCE_IMAGE_DRIFT',
  );
  ensure(
    classType === 'ImageScaleToMaxDimension' && inputs.upscale_method === 'lanczos',
    'SOURCE_ASPECT_DRIFT',
  );
  // In this form two different nodes of the cell read the resized picture directly. It excludes an
  // encoder and reference nodes, and ends the check here.
  if (imageConditioningTargets !== undefined) {
    const targets = listOf(imageConditioningTargets).map(objectOf);
    const ids = new Set(targets.map(({ node_id }) => node_id));
    ensure(
      encoderNodeId === undefined && referenceNodeIds === undefined && targets.length === 2 && ids.size === 2,
      'REFERENCE_DECLARATION_INVALID',
    );
    for (const target of targets) {
      const node = lookUp(graph, target);
      const { parameter, node_id: id } = target;
      ensure(
        isMember(id) && isInputName(parameter) && isLinkTo(node.inputs[parameter], resizeId),
        'REFERENCE_IMAGE_DRIFT',
      );
    }
    return;
  }
  // In the other form one shared encoder reads the resized picture, and one to four reference
  // nodes in the cell read the encoder. A missing encoder gives undefined for its input and fails
  // the link check.
  const encoder = nodeOfClass(graph, encoderNodeId, 'VAEEncode');
  ensure(isLinkTo(encoder?.inputs.pixels, resizeId), 'SOURCE_ENCODER_DRIFT');
  const ids = listOf(referenceNodeIds);
  ensure(
    ids.length >= 1 && ids.length <= MAX_REFERENCES && new Set(ids).size === ids.length,
    'REFERENCE_DECLARATION_INVALID',
  );
  const isReference = (id: unknown) =>
    isMember(id) && isLinkTo(nodeOfClass(graph, id, 'ReferenceLatent')?.inputs.latent, encoderNodeId);
  ensure(ids.every(isReference), 'REFERENCE_IMAGE_DRIFT');
}

/**
 * Makes the saver the only way out of the cell, so that deleting the template's cell can't leave
 * another node hanging.
 */
function requireOneSaver(
  graph: ComfyPromptGraph,
  save: JsonObject,
  members: ReadonlySet<string>,
  image: Link,
): void {
  const { inputs } = lookUp(graph, save);
  const { node_id: id, parameter, classType } = save;
  ensure(
    !members.has(id as string) && isInputName(parameter) && isLinkTo(inputs[parameter], ...image),
    'SAVE_OUTPUT_DRIFT',
  );
  // Counts by class over the whole graph: a second node of the saver's class is refused even if it
  // saves something unrelated.
  const savers = Object.values(graph).filter((node) => node?.class_type === classType);
  ensure(savers.length === 1, 'UNDECLARED_SAVED_OUTPUT');
  // Readers within the cell are copied along with it; outside it only the declared input of the
  // saver may read a member.
  const isInside = ({ nodeId, input }: { nodeId: string; input: string }) =>
    members.has(nodeId) || (nodeId === id && input === parameter);
  ensure(consumersOf(graph, members).every(isInside), 'UNDECLARED_PROTOTYPE_USE');
}

/**
 * Checks the targets and writes the cell size to the template before it is copied. The same input
 * can't be declared twice, so width and height never compete for it.
 */
function sizeTargetsOf(graph: ComfyPromptGraph, declared: JsonObject, size: Cell['size']): SizeTarget[] {
  const targets = listOf(declared.sizeTargets) as SizeTarget[];
  ensure(targets.length > 0, 'SIZE_TARGETS_REQUIRED');
  const seen = new Set<string>();
  for (const target of targets) {
    const { value, node_id: id, parameter } = objectOf(target);
    ensure(value === 'width' || value === 'height', 'SIZE_TARGET_INVALID');
    const key = keyOf(id, parameter);
    ensure(!seen.has(key), 'SIZE_TARGET_DUPLICATE');
    seen.add(key);
    write(graph, target, size[value]);
  }
  // Each latent node needs a target for its width and another for its height; one edge alone would
  // leave the other at the template's value.
  const isSized = (latent: unknown) =>
    ['width', 'height'].every((edge) =>
      targets.some(({ value, node_id: id }) => value === edge && id === objectOf(latent).node_id),
    );
  ensure(listOf(declared.latentNodes).every(isSized), 'LATENT_SIZE_UNBOUND');
  return targets;
}

function stitchOf(value: unknown): Stitch {
  ensure(isObject(value) && isNonEmptyText(value.classType), 'STITCH_INVALID');
  const { image1, image2, direction, matchImageSize, spacingWidth, constants = {} } = value;
  // The five names must differ, because their values go into one object and a repeated name would
  // overwrite another.
  const names = [image1, image2, direction, matchImageSize, spacingWidth];
  ensure(
    names.every(isInputName) && new Set(names).size === names.length && isObject(constants),
    'STITCH_BINDINGS_INVALID',
  );
  // A constant may not use one of the five names, nor be a link, which would connect every joining
  // node to some other node unseen.
  const isConstant = ([key, constant]: [string, unknown]) =>
    isInputName(key) && !names.includes(key) && !isLink(constant);
  ensure(Object.entries(constants).every(isConstant), 'STITCH_CONSTANT_INVALID');
  return value as unknown as Stitch;
}

/**
 * Makes the nodes for one shot and writes its text and size into them. The template's cell itself
 * keeps its text, so the order of the shots has no effect on the copies.
 */
function copyCell(
  graph: ComfyPromptGraph,
  cell: Cell,
  shot: Shot,
  add: (id: string, node: PromptNode) => void,
): StoryboardCell {
  const { row, column, prompt: shotPrompt } = shot;
  // The first node of the cell at row 2, column 3 becomes "ql-story-cell-2-3-0".
  const { ids, nodes } = copySubgraph(
    graph,
    cell.nodeIds,
    (_, index) => `ql-story-cell-${row}-${column}-${index}`,
  );
  for (const [id, node] of nodes) add(id, node);
  // Points a target at its copy; a node that isn't in the cell keeps its id.
  const own = (target: CellTarget) => ({ ...target, node_id: ids.get(target.node_id) ?? target.node_id });

  const { frameText, camera } = cell;
  // Splitting gives two parts only when the placeholder occurs exactly once: none gives one part,
  // two give three.
  const isFrame =
    typeof frameText === 'string' &&
    frameText.length <= MAX_FRAME_TEXT &&
    frameText.split(PLACEHOLDER).length === 2;
  ensure(isFrame, 'SINGLE_FRAME_POLICY_INVALID');
  ensure(isNonBlank(shotPrompt), 'FRAME_CONTENT_REQUIRED');
  // With a camera declared, the conditioned prompt takes the place of the shot's own, and its
  // receipt is kept with the cell.
  const conditioned = camera && compileStoryboardCameraConditioning(shot, camera);
  // Joining inserts the prompt as it is, whereas a text replacement would read signs such as "$&"
  // in it as a pattern.
  const text = frameText.split(PLACEHOLDER).join(conditioned?.prompt ?? shotPrompt);
  write(graph, own(cell.positiveText), text);
  // Targets outside the cell are shared, and sizeTargetsOf has already set them.
  for (const target of cell.sizeTargets) {
    if (ids.has(target.node_id)) write(graph, own(target), cell.size[target.value]);
  }
  return {
    row,
    column,
    promptNodeId: ids.get(cell.positiveText.node_id)!,
    imageNodeId: ids.get(cell.imageOutput.node_id)!,
    imageOutput: cell.imageOutput.output,
    samplingNodeIds: cell.samplingNodes.map((target) => ids.get(target.node_id)!),
    latentNodeIds: cell.latentNodes.map((target) => ids.get(target.node_id)!),
    prototypeNodeIds: Object.fromEntries(ids),
    instructionScope: conditioned
      ? {
          scope: 'trained-camera-descriptor-and-authored-content',
          shotPrompt,
          creativePrompt: shot.creativePrompt,
        }
      : { scope: 'explicit-shot-verbatim', shotPrompt },
    ...(conditioned && { cameraConditioning: conditioned.receipt }),
  };
}

/** Every sampler that is counted must reach the picture that is saved. */
function requireConsumed(graph: ComfyPromptGraph, image: Link, cells: readonly StoryboardCell[]): void {
  const reached = ancestorsOf(graph, image);
  // Each link of a node that feeds the picture must lead to a node that is still there; plain
  // values pass.
  const isWhole = (id: string) =>
    Object.values(graph[id]!.inputs).every((value) => !isLink(value) || nodeOf(graph, value[0]));
  ensure([...reached].every(isWhole), 'DANGLING_CONNECTION');
  // The latent nodes and the prompt node must feed the picture as well, so a shot whose text has
  // no effect on it is refused.
  const isReached = ({ samplingNodeIds, latentNodeIds, promptNodeId }: StoryboardCell) =>
    [...samplingNodeIds, ...latentNodeIds, promptNodeId].every((id) => reached.has(id));
  ensure(cells.every(isReached), 'BRANCH_NOT_CONSUMED');
}
