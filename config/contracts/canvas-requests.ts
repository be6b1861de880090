// What everyone may ask of a canvas who does not hold its document: agents, integrations, plug-ins and the phone.
import { IDENTIFIER } from './identifiers.ts';
import { MAX_CLONES } from './limits.ts';
import { IN_PROJECT, ON_CANVAS } from './operations/inputs.ts';
import {
  between,
  byName,
  coded,
  count,
  list,
  loose,
  number,
  type Of,
  oneOf,
  optional,
  record,
  textLike,
  where,
} from './schema.ts';

const MOST_NAMED = 100;

const id = (code: string) => coded(code, textLike(IDENTIFIER));
const NODE_ID = id('canvas_node_id_invalid');
const NODE_IDS = coded(
  'canvas_node_ids_duplicate',
  where(
    coded('canvas_node_ids_invalid', list(textLike(IDENTIFIER), 1, MOST_NAMED)),
    (ids) => new Set(ids).size === ids.length,
  ),
);
const EXPECTED_REVISION = coded('canvas_expected_revision_invalid', count);

export const NODE_CLONE = record({
  sourceNodeId: id('canvas_source_node_id_invalid'),
  cloneNodeId: id('canvas_clone_node_id_invalid'),
});
export type NodeClone = Of<typeof NODE_CLONE>;
export const CLONING = record({
  ...ON_CANVAS,
  expectedRevision: EXPECTED_REVISION,
  ...NODE_CLONE.members,
});
export const BATCH_CLONING = record({
  ...ON_CANVAS,
  expectedRevision: EXPECTED_REVISION,
  clones: coded('canvas_clones_invalid', list(coded('canvas_clone_invalid', NODE_CLONE), 1, MAX_CLONES)),
  /** How far all copies go from their sources. Without it each goes beside its own. */
  shift: optional(coded('canvas_clones_invalid', record({ x: number, y: number }))),
});

/** Ids and names of canvases are brought into their form by the store, which knows those of the project. */
const ONE = { ...IN_PROJECT, canvasId: loose<string>() };
export const ONE_CANVAS = record(ONE);
export type OneCanvas = Of<typeof ONE_CANVAS>;
export const CANVAS_CREATION = record({
  ...IN_PROJECT,
  canvasId: optional(loose<string>()),
  /** What the id was once called. */
  canvasName: optional(loose<string>()),
  /** Its id when absent. */
  displayName: optional(loose<string>()),
});
export type CanvasCreation = Of<typeof CANVAS_CREATION>;
export const CANVAS_NAMING = record({ ...ONE, displayName: loose<string>() });
export type CanvasNaming = Of<typeof CANVAS_NAMING>;
/** Without `pinned` the pin is turned over. */
export const CANVAS_PINNING = record({ ...ONE, pinned: optional(loose<boolean>()) });
export type CanvasPinning = Of<typeof CANVAS_PINNING>;
export const CANVAS_OPENING = record({ ...ONE, activate: optional(loose<boolean>()) });
export type CanvasOpening = Of<typeof CANVAS_OPENING>;
export const CANVAS_MOVE = record({ ...ONE, targetProjectId: loose<string>() });
export type CanvasMove = Of<typeof CANVAS_MOVE>;

export const TEXT_SEARCH = record({
  ...ON_CANVAS,
  keyword: loose<string>(),
  limit: optional(loose<number>()),
});
/** A field of a node's data; its text when absent. */
const NODE_FIELD = { nodeId: NODE_ID, field: optional(loose<string>()) };
export const TEXT_READING = record({
  ...ON_CANVAS,
  ...NODE_FIELD,
  start: optional(loose<number>()),
  length: optional(loose<number>()),
});
export const TEXT_EDITING = record({
  ...ON_CANVAS,
  /** Of the agent's action that the edit belongs to. */
  actionId: optional(id('agent_action_id_invalid')),
  ...NODE_FIELD,
  expectedRevision: loose<number>(),
  expectedContentHash: loose<string>(),
  edits: loose<readonly unknown[]>(),
  summary: optional(loose<string>()),
});
export type TextEditing = Of<typeof TEXT_EDITING>;

export const EXECUTION_PLANNING = record({ ...ON_CANVAS, groupId: id('canvas_group_id_invalid') });
export const EXECUTION = record({
  ...ON_CANVAS,
  groupId: id('canvas_group_id_invalid'),
  /** Of the group's nodes only these. */
  nodeIds: optional(loose<readonly string[]>()),
  agentRequestId: id('agent_request_id_invalid'),
  /** Only compared: whatever is no revision is answered as an old one. */
  expectedRevision: loose<number>(),
  maxConcurrency: optional(loose<number>()),
});
export type CanvasExecution = Of<typeof EXECUTION>;
/** Of one execution, or of all those of a group or an agent. */
export const EXECUTION_CANCELLATION = record({
  ...IN_PROJECT,
  executionId: optional(id('canvas_execution_id_invalid')),
  groupId: optional(loose<string>()),
  agentRequestId: optional(loose<string>()),
  allowGlobalInterrupt: optional(loose<boolean>()),
});
export const LORE_ANCHORING = record({
  ...ON_CANVAS,
  nodeId: NODE_ID,
  anchor: loose<Readonly<Record<string, unknown>>>(),
  expectedRevision: loose<number>(),
});

export const NODE_FOCUS = record({
  ...ON_CANVAS,
  nodeIds: NODE_IDS,
  padding: optional(coded('canvas_focus_padding_invalid', between(0, 2))),
  /** In milliseconds. */
  duration: optional(coded('canvas_focus_duration_invalid', between(0, 5000))),
});
const isCleared = (ids: unknown) => Array.isArray(ids) && ids.length === 0;
/** Of the canvas that is open; an empty list clears the selection. */
export const NODE_SELECTION = record({
  nodeIds: { ...NODE_IDS, test: (ids: unknown) => isCleared(ids) || NODE_IDS.test(ids) },
});

const FIGURE = between(0, Number.MAX_VALUE);
export const RECOVERY_REPORT = record({
  ...ON_CANVAS,
  result: coded('canvas_recovery_result_invalid', oneOf('restored', 'failed')),
  durationMs: optional(coded('canvas_recovery_duration_invalid', FIGURE)),
  preservedCandidateCounts: optional(coded('canvas_recovery_counts_invalid', byName(FIGURE))),
});
