// An agent tidies a canvas: it names a way and perhaps some cards, never places. Nothing but places and sizes changes.
import { sameCanvasValue } from '../../../../config/canvas-model/document/canvas-values.ts';
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { ARRANGEMENTS, arrangeCanvas } from '../../../../config/canvas-model/edits/arrange-canvas.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  closed,
  flag,
  list,
  oneOf,
  optional,
  type RecordOf,
  text,
} from '../../../../config/contracts/schema.ts';
import type { MethodCall } from '../agent-method.ts';
import { ownMethod } from '../method-rows.ts';
import { type CanvasInspection, canvasInspection } from './canvas-inspection.ts';
import { changesBetween, hashOf, openCanvas, requireUnlocked, writeCanvas } from './canvas-write.ts';

const MAX_NODES = 200;
const PARAMETERS = {
  strategy: optional(oneOf(...ARRANGEMENTS)),
  nodeIds: optional(list(text, 1, MAX_NODES)),
  validateOnly: optional(flag),
};
type Wanted = RecordOf<typeof PARAMETERS>;

/**
 * Divides a node in two: these members may change by arranging, and whatever isn't listed counts
 * as content. A new layout member must be added here, or changing it would be refused.
 */
const LAYOUT_FIELDS = [
  'position',
  'size',
  'positionsByMode',
  'sizesByMode',
  'sizeMode',
  'sizeModesByMode',
] as const;

/**
 * Names all missing cards in one failure, not just the first.
 */
function requireNodes(document: CanvasDocument, nodeIds: readonly string[]): void {
  const missing = nodeIds.filter((id) => !nodesById(document).has(id));
  if (missing.length > 0) throw failure('CANVAS_NODE_NOT_FOUND', { text: missing.join(', ') });
}

/**
 * Guards the result of the layout and later what is read back. Cards are compared by index, so a
 * mere change of their order fails, too.
 */
export function assertArrangementPreservesContent(before: CanvasDocument, after: CanvasDocument): void {
  // The time of change may differ; edges and all else outside the nodes may not.
  const outside = ({ nodes: _, lastModified: __, ...rest }: CanvasDocument) => rest;
  const isSame =
    sameCanvasValue(outside(before), outside(after)) &&
    before.nodes.length === after.nodes.length &&
    before.nodes.every((node, index) => {
      const other = after.nodes[index]!;
      // An untouched node is the same object, which saves comparing its content.
      return node === other || sameCanvasValue(contentOf(node), contentOf(other));
    });
  if (isSame) return;
  throw failure('CANVAS_ARRANGEMENT_CONTENT_CHANGED', {
    text: 'layout must preserve node IDs, data, group membership and every edge',
  });
}

const contentOf = (node: CanvasNode): JsonObject =>
  Object.fromEntries(
    Object.entries(node).filter(([name]) => !(LAYOUT_FIELDS as readonly string[]).includes(name)),
  );
const layoutOf = (node: CanvasNode) => LAYOUT_FIELDS.map((name) => node[name]);

/**
 * Plans without writing: every check throws, so a returned plan has passed them all. Without named
 * cards the whole canvas is arranged.
 */
export function arrangeCanvasDocument(
  document: CanvasDocument,
  { strategy = 'connections', nodeIds: given = [] }: Wanted,
) {
  requireUnlocked(document);
  // A card that is named twice is arranged and told of once.
  const nodeIds = [...new Set(given)];
  requireNodes(document, nodeIds);
  const before = canvasInspection(document);
  // A canvas that is faulty beforehand is refused, so faults found afterwards stem from the
  // arranging.
  requireSound(before);
  const arranged = arrangeCanvas(document, nodeIds, strategy);
  assertArrangementPreservesContent(document, arranged);
  const after = canvasInspection(arranged);
  requireSound(after);
  // Demanded for the whole canvas only. With named cards, overlaps may remain among the others;
  // they are told in the diagnostics.
  if (nodeIds.length === 0 && !after.layout.ok) {
    throw failure('CANVAS_LAYOUT_VALIDATION_FAILED', {
      text: '整张画布整理后仍存在重叠或组成员越界；未提交，请检查具体布局问题',
    });
  }
  // Pairing by index is sound here because the check above has proved the same ids in the same
  // order.
  const changedNodeIds = arranged.nodes
    .filter((node, index) => !sameCanvasValue(layoutOf(node), layoutOf(document.nodes[index]!)))
    .map(({ id }) => id);
  return { document: arranged, strategy, nodeIds, changedNodeIds, diagnostics: { before, after } };
}

function requireSound({ ok, errors }: CanvasInspection): void {
  if (!ok) throw failure('CANVAS_VALIDATION_FAILED', { text: errors.join('; ') });
}

async function previewOf(params: Wanted, call: MethodCall) {
  // The hash belongs to the document that was planned on, before any change, so the approval can
  // be tied to that state.
  const { document } = await openCanvas(call);
  const { document: _, ...outcome } = arrangeCanvasDocument(document, params);
  return { data: { status: 'validation_only', ...outcome }, documentHash: await hashOf(document, call) };
}

export const canvasArrange = ownMethod({
  method: 'canvas.arrange',
  description:
    'Tidy the layout of the whole canvas, or of the named nodes: along their connections, in a grid, a row or a column. Only places and sizes change; give no coordinates.',
  parameters: closed(PARAMETERS),
  preview: previewOf,
  async execute(params, call) {
    if (params.validateOnly === true) return { data: (await previewOf(params, call)).data };
    // Filled by apply and read by payloadOf and after the write, so what is reported belongs to
    // the latest run of apply. It is unset until then.
    let planned: ReturnType<typeof arrangeCanvasDocument> | undefined;
    const { data, ...proof } = await writeCanvas(
      {
        action: 'agent.canvas.arrange',
        summary: 'Agent 整理画布',
        apply(document) {
          planned = arrangeCanvasDocument(document, params);
          return planned.document;
        },
        payloadOf: () => ({ strategy: planned!.strategy, changedNodeIds: planned!.changedNodeIds }),
        resultOf: () => ({}),
      },
      call,
    );
    // Taken from the plan that was written; planning anew would start from the arranged canvas.
    const { strategy, changedNodeIds, diagnostics, document } = planned!;
    return {
      ...proof,
      data: {
        ...(data as object),
        committed: true,
        ...(await readBack(document, diagnostics.before, call)),
        strategy,
        changedNodeIds,
      },
    };
  },
});

/** It is on the canvas already: what goes wrong now is told, and never leads to doing it again. */
async function readBack(committed: CanvasDocument, before: CanvasInspection, call: MethodCall) {
  try {
    // The hash in the call describes the canvas before the write, so it is taken out for this
    // reading.
    const { document } = await openCanvas({ ...call, documentHash: undefined });
    const changes = changesBetween(committed, document);
    // First the same set of cards, then the same layout for each. The order matters here as well,
    // since they are paired by index.
    const isThere =
      changes.addedNodeIds.length + changes.removedNodeIds.length === 0 &&
      committed.nodes.every((node, index) =>
        sameCanvasValue(layoutOf(node), layoutOf(document.nodes[index]!)),
      );
    if (!isThere) {
      throw failure('CANVAS_ARRANGE_READBACK_CHANGED', {
        text: '整理已提交，但随后画布变化；请重新读取和检查',
      });
    }
    // Catches what the layout doesn't show, such as a title or an edge that was changed right
    // after the write.
    assertArrangementPreservesContent(committed, document);
    return { readbackVerified: true, diagnostics: { before, after: canvasInspection(document) } };
  } catch (error) {
    // Becomes part of the result instead of being thrown. It is spread after the data of the
    // write, so its ok: false wins, while committed stays true.
    const { code } = failureOf(error);
    return {
      ok: false,
      readbackVerified: false,
      code: code || 'CANVAS_ARRANGE_READBACK_FAILED',
      message: messageOf(error) || '整理已提交，但读回未确认；请重新读取画布',
    };
  }
}
