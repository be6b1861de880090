// Screenplays were once nodes of a kind of their own. They are text nodes now, marked as scripts. The projection
// never chooses between two bodies and never overwrites what it does not know: it reports a conflict instead.
import { IDENTIFIER } from '../../contracts/identifiers.ts';
import { isFiniteNumber, isObject, type JsonObject, objectOf, textOf } from '../../contracts/json-values.ts';
import { TEXT_BACKING_DOCUMENT_PREFIX } from './text-document-id.ts';

export const LEGACY_SCRIPT_NODE_TYPE = 'script';
export const TEXT_NODE_TYPE = 'text';
/**
 * Edges that leave a migrated node by this port are moved to TEXT_OUTPUT_PORT_ID; an edge from any
 * other port stays as it is.
 */
export const LEGACY_SCRIPT_OUTPUT_PORT_ID = 'out_prompt_flow';
export const TEXT_OUTPUT_PORT_ID = 'output';
export const LEGACY_SCRIPT_NODE_CONTRACT = 'legacy-script-text-v1';

export type LegacyScriptConflictReason =
  | 'node_data_invalid'
  | 'raw_script_invalid'
  | 'text_invalid'
  | 'dual_live_body_conflict'
  | 'body_too_large'
  | 'backing_document_id_invalid'
  | 'backing_document_node_mismatch'
  | 'backing_document_conflict'
  | 'semantic_marker_conflict';

/** Holds both sides whole, so that the conflict can be audited. */
export interface LegacyScriptConflict {
  nodeId: string;
  reason: LegacyScriptConflictReason;
  rawScript?: string;
  rawScriptLength?: number;
  text?: string;
  textLength?: number;
  backingDocumentId?: string;
  backingNodeId?: string;
  backingText?: string;
  backingTextLength?: number;
}

export interface LegacyScriptEvidence {
  nodeId: string;
  body: string;
  bodyLength: number;
  hadRawScript: boolean;
  hadText: boolean;
  backingDocumentId?: string;
  title: string;
  generationModeMarked: boolean;
  sourceMarkerAdded: boolean;
  metaMarker: 'added' | 'partial_preserved_foreign' | 'preserved_foreign';
}

export interface MigratedScriptEdge {
  id: string;
  sourceNodeId: string;
  from: typeof LEGACY_SCRIPT_OUTPUT_PORT_ID;
  to: typeof TEXT_OUTPUT_PORT_ID;
}

/**
 * `document` is the very input unless at least one node was migrated, and `changed` is true in
 * just that case. `conflicts` may be filled while `changed` is false.
 */
export interface LegacyScriptMigrationResult<Document = unknown> {
  document: Document;
  changed: boolean;
  migratedNodeIds: string[];
  migratedEdges: MigratedScriptEdge[];
  conflicts: LegacyScriptConflict[];
  evidence: LegacyScriptEvidence[];
}

export interface LegacyScriptOptions {
  /** Reads the text document that stands behind a script node, if there is one. */
  readBackingText?: (
    documentId: string | undefined,
    nodeId: string,
  ) => { nodeId?: unknown; text?: unknown } | null | undefined;
  maxTextLength?: number;
}

type Projection = { node: JsonObject; evidence: LegacyScriptEvidence } | { conflict: LegacyScriptConflict };

/**
 * Each script node is projected by itself, so a conflict in one leaves that node untouched and
 * doesn't stop the others. The input is never written to. In a second run the migrated nodes are
 * skipped, as their type is now `text`, and those in conflict are tried again.
 */
export function migrateLegacyScriptNodes<Document>(
  document: Document,
  options: LegacyScriptOptions = {},
): LegacyScriptMigrationResult<Document> {
  const result: LegacyScriptMigrationResult<Document> = {
    document,
    changed: false,
    migratedNodeIds: [],
    migratedEdges: [],
    conflicts: [],
    evidence: [],
  };
  if (!isObject(document) || !Array.isArray(document.nodes)) return result;

  const nodes = document.nodes.map((node) => {
    if (!isObject(node) || node.type !== LEGACY_SCRIPT_NODE_TYPE) return node;
    const projection = projectScriptNode(node, options);
    if ('conflict' in projection) {
      result.conflicts.push(projection.conflict);
      return node;
    }
    result.migratedNodeIds.push(projection.evidence.nodeId);
    result.evidence.push(projection.evidence);
    return projection.node;
  });
  if (result.evidence.length === 0) return result;

  // Only migrated nodes have their edges moved: a node in conflict is still a script and keeps its
  // old port. The call also fills `result.migratedEdges`, which the next line reads, so it has to
  // come first.
  const edges = moveOutputEdges(document.edges, new Set(result.migratedNodeIds), result.migratedEdges);
  // `edges` is written only when one has moved, so a document without that field doesn't gain one.
  result.document = { ...document, nodes, ...(result.migratedEdges.length > 0 && { edges }) };
  result.changed = true;
  return result;
}

/** The explicit id whenever the node has that field, of whatever type; else the one derived from the node. */
export function scriptNodeBackingDocumentId(node: unknown): unknown {
  if (!isObject(node)) return undefined;
  // Presence counts, not the value: a field that holds null is returned as null, and
  // projectScriptNode then reports it as invalid instead of falling back to the derived id.
  if (isObject(node.data) && Object.hasOwn(node.data, 'backingDocumentId'))
    return node.data.backingDocumentId;
  // A node with the id `n1` gets `text-document:n1`.
  return typeof node.id === 'string' ? TEXT_BACKING_DOCUMENT_PREFIX + node.id : undefined;
}

/**
 * One mark is enough, in the data or in the meta, because the migration doesn't replace a value
 * that already stands in either field.
 */
export function isLegacyMigratedScriptNode(node: unknown): boolean {
  if (!isObject(node) || node.type !== TEXT_NODE_TYPE) return false;
  return (
    (isObject(node.data) && node.data.legacyScriptNodeType === LEGACY_SCRIPT_NODE_TYPE) ||
    (isObject(node.meta) && node.meta.scriptContract === LEGACY_SCRIPT_NODE_CONTRACT)
  );
}

export function isScriptSemanticNode(node: unknown): boolean {
  if (!isObject(node)) return false;
  if (node.type === LEGACY_SCRIPT_NODE_TYPE) return true;
  return (
    node.type === TEXT_NODE_TYPE &&
    isObject(node.data) &&
    (node.data.generationMode === 'script' || isLegacyMigratedScriptNode(node))
  );
}

/** The node's kind decides the field; one is never read in place of the other. */
export function readScriptNodeBody(node: unknown): string | undefined {
  if (!isObject(node) || !isScriptSemanticNode(node)) return undefined;
  const data = objectOf(node.data);
  return textOf(node.type === TEXT_NODE_TYPE ? data.text : data.rawScript);
}

/**
 * The checks run from the node's own bodies over the size and the document id to the backing text,
 * and the first that fails is the one reported. The new node is built only after these, from
 * copies, so a conflict leaves nothing half done.
 */
function projectScriptNode(node: JsonObject, options: LegacyScriptOptions): Projection {
  const nodeId = textOf(node.id);
  const data = node.data;
  if (!isObject(data)) return { conflict: { nodeId, reason: 'node_data_invalid' } };

  // `details` comes last and adds what only the failing check knows to the bodies found in the
  // node.
  const conflict = (reason: LegacyScriptConflictReason, details?: Partial<LegacyScriptConflict>) => ({
    conflict: { nodeId, reason, ...liveBodies(data), ...details },
  });
  const hadRawScript = Object.hasOwn(data, 'rawScript');
  const hadText = Object.hasOwn(data, 'text');
  if (hadRawScript && typeof data.rawScript !== 'string') return conflict('raw_script_invalid');
  if (hadText && typeof data.text !== 'string') return conflict('text_invalid');
  // Two equal bodies are no conflict: `A` and `A` give `A`. `A` beside an empty text is one, since
  // the empty text may be a deliberate deletion.
  if (hadRawScript && hadText && data.rawScript !== data.text) return conflict('dual_live_body_conflict');
  // With neither field the body is empty. The cast holds because the checks above have turned away
  // every value that isn't a string.
  const body = (hadRawScript ? data.rawScript : hadText ? data.text : '') as string;
  // Length is counted in UTF-16 units, as `length` does. A body of exactly the limit passes, and
  // without a finite limit any length does.
  if (isFiniteNumber(options.maxTextLength) && body.length > options.maxTextLength) {
    return conflict('body_too_large');
  }

  const documentId = scriptNodeBackingDocumentId(node);
  const backingDocumentId = typeof documentId === 'string' ? documentId : undefined;
  const backingId = backingDocumentId === undefined ? {} : { backingDocumentId };
  // Undefined passes: it means that the node has neither the field nor a string id to derive one
  // from. Anything else must be a string that matches IDENTIFIER.
  if (documentId !== undefined && !(backingDocumentId !== undefined && IDENTIFIER.test(backingDocumentId))) {
    return conflict('backing_document_id_invalid', backingId);
  }
  // The reader is asked even when there is no document id, so it must cope with undefined there.
  const backing =
    typeof options.readBackingText === 'function'
      ? options.readBackingText(backingDocumentId, nodeId)
      : undefined;
  // This compares with the raw `node.id`, not with `nodeId`, so a node whose id is no string can't
  // claim a backing document.
  if (backing && (typeof backing.nodeId !== 'string' || backing.nodeId !== node.id)) {
    const other = typeof backing.nodeId === 'string' ? { backingNodeId: backing.nodeId } : {};
    return conflict('backing_document_node_mismatch', { ...backingId, ...other });
  }
  // The match must be exact. A backing document without a text conflicts even with an empty body,
  // as undefined isn't an empty string.
  if (backing && backing.text !== body) {
    const { text } = backing;
    const other = typeof text === 'string' ? { backingText: text, backingTextLength: text.length } : {};
    return conflict('backing_document_conflict', { ...backingId, ...other });
  }

  // `rawScript` is dropped so that only one live body remains; its words go on in `text`.
  const { rawScript: _, ...kept } = data;
  const title = textOf(data.title);
  const generationModeMarked = !Object.hasOwn(data, 'generationMode');
  const sourceMarkerAdded = !Object.hasOwn(data, 'legacyScriptNodeType');
  const { meta, metaMarker } = markMeta(node.meta);
  // `text` and `title` follow `kept` and so replace what it holds, while the two marks are added
  // only where the field was absent.
  const projected: JsonObject = {
    ...node,
    type: TEXT_NODE_TYPE,
    data: {
      ...kept,
      text: body,
      title,
      ...(generationModeMarked && { generationMode: 'script' }),
      ...(sourceMarkerAdded && { legacyScriptNodeType: LEGACY_SCRIPT_NODE_TYPE }),
    },
    meta,
  };
  // Values that were there before can block all the marks. With `generationMode: 'image'`, another
  // `legacyScriptNodeType` and another `scriptContract`, the result would no longer be recognised
  // as a script, so the original node is kept.
  if (!isScriptSemanticNode(projected)) return conflict('semantic_marker_conflict');
  const evidence: LegacyScriptEvidence = {
    nodeId,
    body,
    bodyLength: body.length,
    hadRawScript,
    hadText,
    ...backingId,
    title,
    generationModeMarked,
    sourceMarkerAdded,
    metaMarker,
  };
  return { node: projected, evidence };
}

function markMeta(meta: unknown): { meta: unknown; metaMarker: LegacyScriptEvidence['metaMarker'] } {
  // A meta of another shape, such as a string, is handed on untouched; the marks in the data must
  // then do alone.
  if (meta !== undefined && !isObject(meta)) return { meta, metaMarker: 'preserved_foreign' };
  const old = meta ?? {};
  // `metaMarker` is decided by this field first: it says `added` even if `scriptContract` was
  // already taken. A meta that has only `legacyNodeType` gets the contract and reports
  // `partial_preserved_foreign`.
  const addsType = !Object.hasOwn(old, 'legacyNodeType');
  const addsContract = !Object.hasOwn(old, 'scriptContract');
  return {
    meta: {
      ...old,
      ...(addsType && { legacyNodeType: LEGACY_SCRIPT_NODE_TYPE }),
      ...(addsContract && { scriptContract: LEGACY_SCRIPT_NODE_CONTRACT }),
    },
    metaMarker: addsType ? 'added' : addsContract ? 'partial_preserved_foreign' : 'preserved_foreign',
  };
}

/**
 * Only strings are copied, so a conflict over an invalid `rawScript` doesn't carry that value but
 * can still show the text.
 */
function liveBodies({ rawScript, text }: JsonObject): Partial<LegacyScriptConflict> {
  return {
    ...(typeof rawScript === 'string' && { rawScript, rawScriptLength: rawScript.length }),
    ...(typeof text === 'string' && { text, textLength: text.length }),
  };
}

/**
 * Besides returning the new list it records each moved edge in `moved`. The edge keeps its id.
 */
function moveOutputEdges(edges: unknown, migratedIds: Set<string>, moved: MigratedScriptEdge[]): unknown {
  if (!Array.isArray(edges)) return edges;
  return edges.map((edge) => {
    if (
      !isObject(edge) ||
      edge.sourcePortId !== LEGACY_SCRIPT_OUTPUT_PORT_ID ||
      !migratedIds.has(edge.sourceNodeId as string)
    ) {
      return edge;
    }
    moved.push({
      id: edge.id as string,
      sourceNodeId: edge.sourceNodeId as string,
      from: LEGACY_SCRIPT_OUTPUT_PORT_ID,
      to: TEXT_OUTPUT_PORT_ID,
    });
    return { ...edge, sourcePortId: TEXT_OUTPUT_PORT_ID };
  });
}
