// The deep check that an agent or a person asks for: ports of every edge, cards that overlap or leave their group.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { type Failure, finding } from '../../contracts/failure.ts';
import { ancestorsOf, endsOf, nodesById } from '../document/document-index.ts';
import { PADDING } from '../geometry/group-frame.ts';
import { canvasModeOf, isCollapsedGroup, nodePosition } from '../geometry/node-geometry.ts';
import { linkPorts } from '../links/edge-validity.ts';
import { isCustomNode, isGenericLink } from '../links/node-ports.ts';
import { type CanvasValidationReport, validateCanvasDocument } from './canvas-validation.ts';

/**
 * An overlap names two cards; a member outside its group names that one card, with the group in
 * groupId.
 */
export interface CanvasLayoutIssue {
  code: 'node_overlap' | 'group_member_outside_bounds';
  nodeIds: string[];
  groupId?: string;
}

export interface CanvasLayoutReport {
  ok: boolean;
  issues: CanvasLayoutIssue[];
}

export interface CanvasDiagnosis extends CanvasValidationReport {
  layout: CanvasLayoutReport;
}

/**
 * A card with its figures at hand. A missing position or size is NaN, and around holds the groups
 * that enclose the card at any depth.
 */
interface NodeLayoutBox {
  node: CanvasNode;
  x: number;
  y: number;
  width: number;
  height: number;
  hidden: boolean;
  around: ReadonlySet<CanvasNode>;
}

/**
 * Extends the basic validation with port and layout checks. The lists are copied so that the
 * report stays as it was, and ok is worked out again because errors may have been added. Layout
 * issues have their own ok and do not make the document invalid.
 */
export function diagnoseCanvasDocument(document: CanvasDocument): CanvasDiagnosis {
  const report = validateCanvasDocument(document);
  const errors = [...report.errors];
  const warnings = [...report.warnings];
  const nodes = nodesById(document);
  // The map holds one entry per id, so it is smaller than the list exactly when an id repeats.
  if (nodes.size < document.nodes.length) errors.push(finding('node_ids_repeated'));
  for (const edge of document.edges) {
    const ends = endsOf(edge, nodes);
    if (!ends) errors.push(finding('edge_end_missing', { id: edge.id }));
    else if (!isGenericLink(edge)) checkPorts(edge, ...ends, errors, warnings);
  }
  return { ...report, ok: errors.length === 0, errors, warnings, layout: inspectCanvasLayout(document) };
}

export function inspectCanvasLayout(document: CanvasDocument): CanvasLayoutReport {
  const boxes = layoutBoxes(document);
  const byNode = new Map(boxes.map((box) => [box.node.id, box]));
  const overlaps = overlapsOf(boxes);
  // Each overlapping pair is filed under the card with the lower id, so it is reported once. The
  // issues follow the order of the ids, whatever the order in the document.
  const issues = boxes.flatMap((box) => {
    const { id, parentId } = box.node;
    const found: CanvasLayoutIssue[] = (overlaps.get(box) ?? []).map((other) => ({
      code: 'node_overlap',
      nodeIds: [id, other.node.id],
    }));
    const group = parentId === undefined ? undefined : byNode.get(parentId);
    // A parent that is missing or is not a group sets no bounds.
    if (group?.node.type === 'group' && leaves(box, group)) {
      found.push({ code: 'group_member_outside_bounds', nodeIds: [id], groupId: group.node.id });
    }
    return found;
  });
  return { ok: issues.length === 0, issues };
}

function checkPorts(
  edge: CanvasEdge,
  source: CanvasNode,
  target: CanvasNode,
  errors: Failure[],
  warnings: Failure[],
): void {
  const isCustom = isCustomNode(source) || isCustomNode(target);
  // An unknown port is an error as soon as either end is a custom node, and a warning between
  // other nodes.
  const findings = isCustom ? errors : warnings;
  // A failure while the ports are worked out becomes an error of this edge, and the remaining
  // edges are still checked.
  try {
    const { output, input } = linkPorts(edge, source, target);
    if (!output) findings.push(finding('edge_source_port_unknown', { id: edge.id, type: source.type }));
    if (!input) findings.push(finding('edge_target_port_unknown', { id: edge.id, type: target.type }));
    // Two missing ports would compare as equal here, and one missing port is already reported
    // above. That is why the types are judged only when both ports exist.
    const fits = output?.dataType === input?.dataType && output?.dataType === edge.dataType;
    if (isCustom && output && input && !fits) errors.push(finding('edge_port_types_differ', { id: edge.id }));
  } catch (error) {
    errors.push(finding('edge_port_declaration_failed', { id: edge.id, reason: String(error) }));
  }
}

/** In the order of their ids. */
function layoutBoxes(document: CanvasDocument): NodeLayoutBox[] {
  const mode = canvasModeOf(document);
  const nodes = nodesById(document);
  return document.nodes
    .map((node) => {
      const around = ancestorsOf(node, nodes);
      // NaN makes each later comparison false, so a card without a position or size is neither
      // overlapping nor outside its group, and needs no special case.
      const { x = Number.NaN, y = Number.NaN } = nodePosition(node, mode) ?? {};
      const { width = Number.NaN, height = Number.NaN } = node.size ?? {};
      return { node, x, y, width, height, hidden: around.some(isCollapsedGroup), around: new Set(around) };
    })
    .sort((one, other) => (one.node.id < other.node.id ? -1 : one.node.id > other.node.id ? 1 : 0));
}

/** Walks the cards from left to right, so that only neighbours are compared. */
function overlapsOf(boxes: readonly NodeLayoutBox[]): Map<NodeLayoutBox, NodeLayoutBox[]> {
  // The walk goes by x, but pairs are reported by id; the rank, a card's place in the id order,
  // translates between the two.
  const rank = new Map(boxes.map((box, index) => [box, index]));
  const found = new Map<NodeLayoutBox, NodeLayoutBox[]>();
  // The cards that the walk has not yet passed: their right edge may still reach the next card.
  const open = new Set<NodeLayoutBox>();
  const shown = boxes.filter(({ hidden, x, width }) => !hidden && Number.isFinite(x + width));
  for (const box of shown.toSorted((one, other) => one.x - other.x)) {
    for (const other of open) {
      // Later cards start at the same x or further right, so a card that ends before this one
      // cannot meet them either. A Set allows deletion while it is being walked.
      if (other.x + other.width < box.x) {
        open.delete(other);
        continue;
      }
      // A group naturally covers its contents, so a card is not compared with any group around it,
      // not just its direct parent.
      if (box.around.has(other.node) || other.around.has(box.node) || !overlap(box, other)) continue;
      const [first, second] = rank.get(box)! < rank.get(other)! ? [box, other] : [other, box];
      found.set(first, [...(found.get(first) ?? []), second]);
    }
    open.add(box);
  }
  // Partners were collected in the order of the walk; sorting by rank makes the report independent
  // of positions.
  for (const others of found.values()) others.sort((one, other) => rank.get(one)! - rank.get(other)!);
  return found;
}

/**
 * Two cards overlap when each starts before the other ends, on both axes. A card from 0 to 100 and
 * one starting at 100 merely touch, and do not count.
 */
function overlap(one: NodeLayoutBox, other: NodeLayoutBox): boolean {
  const isLess = lessWithin(one, other);
  return (
    isLess(one.x, other.x + other.width) &&
    isLess(other.x, one.x + one.width) &&
    isLess(one.y, other.y + other.height) &&
    isLess(other.y, one.y + one.height)
  );
}

/**
 * The member must stay within the frame less its padding on all four sides; crossing one is
 * enough.
 */
function leaves(box: NodeLayoutBox, group: NodeLayoutBox): boolean {
  const isLess = lessWithin(box, group);
  return (
    isLess(box.x, group.x + PADDING.x) ||
    isLess(box.y, group.y + PADDING.top) ||
    isLess(group.x + group.width - PADDING.x, box.x + box.width) ||
    isLess(group.y + group.height - PADDING.bottom, box.y + box.height)
  );
}

/** Edges that touch, or miss each other by rounding, are equal. */
function lessWithin(one: NodeLayoutBox, other: NodeLayoutBox): (a: number, b: number) => boolean {
  const figures = [one, other].flatMap(({ x, y, width, height }) => [x, y, width, height].map(Math.abs));
  // The tolerance grows with the largest figure, as rounding errors do: 0.00001 where coordinates
  // reach 10000.
  const tolerance = 1e-9 * Math.max(...figures);
  return (a, b) => b - a > tolerance;
}
