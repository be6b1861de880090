// What an action says of itself, beside what the project holds at this moment. Nothing is read before a proof asks for it,
// and nothing twice.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { AgentAction, AgentActionRecord } from '../../../../config/contracts/agents/run-records.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { readAssetRow } from '../../assets/asset-rows.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import type { ProjectStore } from '../../projects/project-store.ts';

export interface LedgerRow {
  readonly id: number;
  readonly revision: number;
  readonly action: string;
  readonly createdAt: number;
  /** Nothing when it can no longer be read. */
  readonly payload: JsonObject | undefined;
}

export interface ActionClaim {
  readonly store: ProjectStore;
  readonly record: AgentActionRecord;
  readonly prior: AgentActionRecord | null;
  readonly action: AgentAction;
  readonly params: JsonObject;
  readonly result: JsonObject;
  /** Nothing when the action names no entry of the project's ledger. */
  readonly ledgerId: number | undefined;
  /** The entry that the action names, if there is one. */
  ledger(): LedgerRow | undefined;
  document(): CanvasDocument;
}

const LEDGER_REFERENCE = /^project-ledger:(\d+)$/;

export function claimOf(
  store: ProjectStore,
  prior: AgentActionRecord | null,
  record: AgentActionRecord,
): ActionClaim {
  const { action } = record;
  const id = LEDGER_REFERENCE.exec(action.surfaceHistoryRef ?? '')?.[1];
  const ledgerId = id === undefined ? undefined : Number(id);
  return {
    store,
    record,
    prior,
    action,
    params: objectOf(action.params),
    result: objectOf(action.result),
    ledgerId,
    ledger: once(() => (ledgerId === undefined ? undefined : ledgerRow(store, 'id = ?', ledgerId))),
    document: once(() => requireSnapshot(store).stored.document),
  };
}

function once<Value>(read: () => Value): () => Value {
  let known: { value: Value } | undefined;
  return () => {
    known ??= { value: read() };
    return known.value;
  };
}

interface StoredRow {
  id: number;
  revision: number;
  action: string;
  payload_json: string;
  created_at: number;
}

/** The first one that the condition finds. */
export function ledgerRow(
  { image, payloadFiles }: ProjectStore,
  condition: string,
  ...values: readonly (number | string)[]
): LedgerRow | undefined {
  const row = image.db.get<StoredRow>(
    `SELECT id, revision, action, payload_json, created_at FROM ledger WHERE ${condition} ORDER BY id LIMIT 1`,
    ...values,
  );
  if (!row) return undefined;
  const { id, revision, action, created_at: createdAt } = row;
  return { id, revision, action, createdAt, payload: readable(() => payloadFiles.read(row.payload_json)) };
}

function readable(read: () => unknown): JsonObject | undefined {
  try {
    const value = read();
    return isObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

type Proof = (claim: ActionClaim) => boolean;

/** A record that can't be read, or a file that is gone, proves nothing. */
export const provenBy =
  (proof: Proof): Proof =>
  (claim) => {
    try {
      return proof(claim);
    } catch {
      return false;
    }
  };

/** Of a tool. Where an edit names none, its card has said with what it works. */
export function toolSettingsOf(claim: ActionClaim): JsonObject {
  const { action, params, result } = claim;
  const isOpenTool = params.actionId === undefined && action.method.endsWith('.edit');
  const card = isOpenTool ? nodeOf(claim, result.sourceNodeId) : undefined;
  return objectOf(params.settings ?? objectOf(card?.data).editorSettings);
}

/** As the catalogue has it. */
export const assetOf = ({ store }: Pick<ActionClaim, 'store'>, assetId: unknown): JsonObject | undefined =>
  isNonEmptyText(assetId) ? readable(() => readAssetRow(store.image.db, assetId)) : undefined;

/** What names no card belongs to the canvas as a whole. */
export const isOfCanvas = (nodeId: unknown): boolean => nodeId === undefined || nodeId === '$canvas';

export const isLive = (asset: JsonObject | undefined): asset is JsonObject =>
  asset?.available === true && !asset.tombstoned;

export const nodeOf = (claim: ActionClaim, nodeId: unknown): CanvasNode | undefined =>
  isNonEmptyText(nodeId) ? nodesById(claim.document()).get(nodeId) : undefined;

export const assetIdOf = (node: CanvasNode | undefined): unknown =>
  objectOf(node?.data).assetId || node?.assetId;

export const showsAsset = (node: CanvasNode | undefined, assetId: unknown): boolean =>
  isNonEmptyText(assetId) && [node?.assetId, objectOf(node?.data).assetId].includes(assetId);

/** Whether the second was made from the first. */
export const isDerived = ({ edges }: CanvasDocument, source: unknown, target: unknown): boolean =>
  edges.some(
    ({ sourceNodeId, targetNodeId, semanticType }) =>
      sourceNodeId === source && targetNodeId === target && semanticType === 'derivation',
  );

/** Where an import has put what it brought. */
export const placementOf = (
  row: LedgerRow | undefined,
  assetId: unknown,
  nodeId: unknown,
): JsonObject | undefined =>
  listOf(row?.payload?.placements)
    .filter(isObject)
    .find((placement) => placement.assetId === assetId && placement.nodeId === nodeId);

export const sameNumber = (one: unknown, other: unknown): boolean => {
  const [left, right] = [numberIn(one), numberIn(other)];
  return left !== undefined && left === right;
};

function numberIn(value: unknown): number | undefined {
  const isNumber = typeof value === 'number' || (isNonEmptyText(value) && value.trim() !== '');
  const number = Number(value);
  return isNumber && Number.isFinite(number) ? number : undefined;
}
