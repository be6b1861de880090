// Before an agent changes how models are set up, the present state is kept; when its work is given up, that state comes back,
// unless somebody else has changed something since.
import {
  type ModelRepairIdentity,
  modelRepairIdentity,
  type RepairCheckpoint,
} from '../../../config/contracts/agents/adaptation-identity.ts';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { equalJson, objectOf } from '../../../config/contracts/json-values.ts';
import type { ModelProductConfigureReceipt } from '../../../config/contracts/models/registry/registry-snapshot.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';
import { isHostReceipt } from './proof.ts';

type Configuring = Pick<LocalBackend, 'modelProductConfiguration' | 'modelProductConfigure'>;

/**
 * Other methods are dropped from a repair's history. Reading methods are kept as well, though only
 * the two in WRITES matter to a restore.
 */
export const ADAPTATION_HISTORY_METHODS: readonly string[] = [
  'model.product_configure',
  'model.product_restore',
  'model.adapter_register',
  'workflow.get',
  'workflow.edit',
  'workspace.read',
  'web.fetch',
  'model.read_text',
];
const WRITES = ['model.product_configure', 'model.product_restore'];
const MOST_RUNS = 6;
const SCHEMA_VERSION = 2;

/**
 * Writes the present configuration back unchanged with checkpointOnly set, to get a historyRef
 * that restoreRepairCheckpoint can later return to.
 */
export async function takeModelConfigurationCheckpoint(backend: Configuring): Promise<RepairCheckpoint> {
  const { modelProductConfiguration, modelProductConfigure } = backend;
  const { revision, sourceDigest, overrides, status } = await modelProductConfiguration();
  // Compared with undefined, because revision 0 is a usable one.
  if (revision === undefined || !sourceDigest) throw failure('MODEL_AUTO_ADAPTATION_BASELINE_UNAVAILABLE');
  // Without overrides a bare configuration of the same revision stands in. The revision and digest
  // just read are sent as expected, so that a change made in between can be noticed; an answer
  // that isn't ok is reported as a conflict.
  const answer = await modelProductConfigure({
    configuration: overrides ?? { schemaVersion: SCHEMA_VERSION, revision },
    expectedRevision: revision,
    expectedDigest: sourceDigest,
    repairInvalid: status !== 'valid',
    checkpointOnly: true,
  });
  if (!answer.ok || answer.revision === undefined || !answer.sourceDigest) {
    throw failure('MODEL_AUTO_ADAPTATION_BASELINE_CONFLICT');
  }
  return { historyRef: answer.historyRef, revision: answer.revision, sourceDigest: answer.sourceDigest };
}

/** What the runs of one repair have done, as the project has it. */
export async function readRepairHistoryToolResults(
  { projectAgentRun }: Pick<LocalBackend, 'projectAgentRun'>,
  identity: ModelRepairIdentity,
): Promise<ControllerToolResult[]> {
  const { productId, nodeFailure, repairRunIds = [], projectId } = identity;
  if ((!productId && !nodeFailure) || repairRunIds.length === 0) return [];
  const unconfirmed = () => failure('MODEL_AUTO_ADAPTATION_HISTORY_UNCONFIRMED');
  // Checked before any run is fetched.
  if (repairRunIds.length > MOST_RUNS) throw unconfirmed();
  const results: ControllerToolResult[] = [];
  // Read one after another in the order of the ids, so the results stay in that order;
  // restoreRepairCheckpoint needs it to find the last write.
  for (const requestId of repairRunIds) {
    const run = (await projectAgentRun({ projectId, requestId })) as AgentControllerRun | null;
    const own = run && modelRepairIdentity(run);
    const isOfThis =
      own &&
      run.kind === 'agent-controller' &&
      run.requestId === requestId &&
      Array.isArray(run.toolResults) &&
      equalJson(subjectOf(own), subjectOf(identity));
    // One run that is missing or belongs to another repair fails the whole history, since a gap
    // could hide the last write.
    if (!isOfThis) throw unconfirmed();
    results.push(...run.toolResults!.filter(({ method }) => ADAPTATION_HISTORY_METHODS.includes(method)));
  }
  return results;
}

/**
 * What makes two runs part of one repair. Absent values become null so that they compare alike.
 * The repairRunIds are left out, so runs that list different earlier runs still match.
 */
const subjectOf = (identity: ModelRepairIdentity) => [
  identity.projectId,
  identity.productId ?? null,
  identity.nodeFailure ?? null,
  identity.repairPrimary ?? null,
  identity.dedupeKey ?? null,
  identity.repairCheckpoint?.historyRef ?? null,
];

export async function restoreRepairCheckpoint(
  { modelProductConfigure }: Configuring,
  { historyRef }: RepairCheckpoint,
  results: readonly ControllerToolResult[],
): Promise<{ restored: boolean; conflict: boolean }> {
  const last = results.findLast(({ method, status }) => WRITES.includes(method) && status === 'succeeded');
  // Nothing was written, so there is nothing to undo and nobody to conflict with.
  if (!last) return { restored: false, conflict: false };
  const conflict = { restored: false, conflict: true };
  const { ok, status, hostReceipt, restoredFrom, revision, sourceDigest } = objectOf(last.data);
  const isKnown = ok === true && status === 'valid' && isHostReceipt(hostReceipt, last.method, last.actionId);
  // Without a host receipt for the last write, it isn't known which state the repair left, so
  // nothing is overwritten.
  if (!isKnown) return conflict;
  // The last write was already a return to this checkpoint; a second one isn't needed.
  if (restoredFrom === historyRef) return { restored: true, conflict: false };
  // The expected revision comes from the repair's own last write, not from a fresh read. If that
  // write left revision 7 and somebody has since made it 8, then 7 is still what is expected; a
  // fresh read would accept their change and overwrite it.
  const answer: ModelProductConfigureReceipt | undefined = await modelProductConfigure({
    restoreHistoryRef: historyRef,
    expectedRevision: Number(revision),
    expectedDigest: String(sourceDigest),
  });
  if (!answer?.ok || answer.status !== 'valid') return conflict;
  tellModelCatalogChanged();
  return { restored: true, conflict: false };
}
