// Runs the workflow nodes of a group in the order of their edges. The runs themselves belong to the run service; what is
// kept here only serves to stop the submission of more.
import { randomUUID } from 'node:crypto';
import {
  type CanvasExecutionPlan,
  compileCanvasExecutionPlan,
  type ExecutionTask,
  executeByLevel,
} from '../../../config/canvas-model/links/execution-plan.ts';
import type { CanvasExecution, EXECUTION_CANCELLATION } from '../../../config/contracts/canvas-requests.ts';
import { isTerminalRun } from '../../../config/contracts/comfy/comfy-run.ts';
import { promptTarget } from '../../../config/contracts/comfy/prompt-target.ts';
import { runRefusalFailure } from '../../../config/contracts/comfy/run-refusal.ts';
import type { ComfyRunRefusal } from '../../../config/contracts/comfy/run-requests.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { InProject } from '../../../config/contracts/operations/inputs.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';

/** A run as its service tells of it; a refused one carries `ok` false and an error. */
export interface ComfyRun extends Partial<Omit<ComfyRunRefusal, 'ok'>> {
  /**
   * Only exactly true counts as queued; a missing value is treated as a refusal.
   */
  ok?: unknown;
  runId?: string;
  status?: string;
  /**
   * Carries the executionId. It links a run to its group once the submission is over, for `cancel`
   * and `recover`.
   */
  executionGroupId?: string;
  canvasGroupId?: string;
  sourceNodeId?: string;
}

/**
 * What is needed of the run service. A refusal is expected as an answer from `queue`, not as a
 * rejection, so that it can be listed beside the runs that were accepted.
 */
export interface ComfyRunPort {
  queue(request: JsonObject): Promise<ComfyRun>;
  list(request: { projectId: string }): Promise<{ runs: ComfyRun[] }>;
  cancel(request: { projectId: string; runId: string; allowGlobalInterrupt: boolean }): Promise<unknown>;
  recover(request: { projectId: string }): Promise<{ recovered: ComfyRun[] }>;
}

export interface SemanticValuesPort {
  /** The input slots that a workflow declares for the values; none for a workflow without a rule. */
  bindSemanticValues(workflowId: string, values: JsonObject): unknown[];
}

export interface WorkflowGraphPort {
  detail(request: { id: string; includeGraph: true }): Promise<{ graph?: unknown }>;
}

/**
 * One call of `run` while it submits. `cancel` works on it from outside: it sets mayInterrupt and
 * aborts the controller, and queueTask reads both.
 */
interface ActiveExecution {
  projectId: string;
  /** Of the group: its results belong there, whichever canvas is open by then. */
  canvasId: string | undefined;
  executionId: string;
  groupId: string;
  agentRequestId: string;
  controller: AbortController;
  /** Nodes whose runs are being prepared. */
  underWay: Set<string>;
  /** Who stops it also means the run that ComfyUI is at. */
  mayInterrupt: boolean;
}

const PROVIDER = 'comfyui-frozen';
/**
 * Tells the groups made here from other group ids when `recover` sorts the runs.
 */
const EXECUTION_PREFIX = 'canvas-exec:';

export function createCanvasComfyExecutionService({
  repository,
  comfyRunService,
  frozenPolicy,
  workflowCatalog,
}: {
  repository: Pick<ProjectStoreManager, 'openProject' | 'listAssets'>;
  comfyRunService: ComfyRunPort;
  frozenPolicy: SemanticValuesPort;
  workflowCatalog: WorkflowGraphPort;
}) {
  // Holds an execution only while its runs are being submitted and only in memory. Afterwards the
  // run service's list is the one source.
  const active = new Map<string, ActiveExecution>();

  /** Most workflows declare no slot for the words: their graph shows where they belong. */
  const wordsInGraph = async (workflowId: string, { prompt }: JsonObject): Promise<unknown[]> => {
    if (!isNonEmptyText(prompt)) return [];
    // Declared slots take the prompt in queueTask already; finding it in the graph as well would
    // send it twice.
    if (frozenPolicy.bindSemanticValues(workflowId, { prompt }).length > 0) return [];
    // What can't be read is told when it is queued.
    const { graph } = await workflowCatalog
      .detail({ id: workflowId, includeGraph: true })
      .catch(() => ({ graph: undefined }));
    try {
      return [{ ...promptTarget(objectOf(graph)), value: prompt }];
    } catch (error) {
      // One that enlarges pictures needs none.
      if (failureOf(error).code === 'MEDIA_WORKFLOW_PROMPT_INPUT_NOT_FOUND') return [];
      // Other faults, such as an ambiguous graph, become a refusal of this one node in queueTask.
      throw error;
    }
  };

  // Submits one node: collects its values, finds the place for its words, queues it and, if the
  // group was cancelled meanwhile, stops the new run itself. Refusals are returned; only a
  // cancellation or a failing run service throws.
  const queueTask = async (task: ExecutionTask, execution: ActiveExecution): Promise<ComfyRun> => {
    const { projectId, canvasId, executionId, groupId, agentRequestId, controller } = execution;
    requireNotCancelled(controller.signal);
    const { nodeId } = task;
    const workflowId = task.workflowId!;
    const values = semanticValuesOf(task);
    let words: unknown[];
    try {
      words = await wordsInGraph(workflowId, values);
    } catch (error) {
      // Returned rather than thrown, so that it is listed among the refused nodes. The code from
      // failureOf is what reasonOf later turns into a message.
      return { ok: false, error: 'comfy_generation_preparation_failed', ...failureOf(error) };
    }
    const semanticInputs = [...frozenPolicy.bindSemanticValues(workflowId, values), ...words];
    const explicitInputs = listOf(task.inputValues);
    // Marked before the submission starts. From here on `cancel` leaves this node's run alone, and
    // the check after the submission has to stop it.
    execution.underWay.add(nodeId);
    const queued = comfyRunService.queue({
      projectId,
      ...(canvasId !== undefined && { canvasId }),
      workflowId,
      inputValues: [...explicitInputs, ...semanticInputs],
      sourceNodeId: nodeId,
      sourceNodeIds: task.inputs.map(({ sourceNodeId }) => sourceNodeId),
      agentRequestId,
      executionGroupId: executionId,
      canvasGroupId: groupId,
    });
    // The mark is removed on failure too, or the node would go on counting as one being prepared.
    const run = await queued.finally(() => execution.underWay.delete(nodeId));
    const { runId } = run;
    // The abort came while the run was being prepared, so it exists although nobody wants it. A
    // refused run has no runId and one that has ended needs no stopping.
    if (controller.signal.aborted && runId !== undefined && !isTerminalRun(run)) {
      // Read only now, because `cancel` may have set it during the submission.
      const allowGlobalInterrupt = execution.mayInterrupt;
      // A failure to stop is only logged, so that the caller still learns of the cancellation and
      // not of this error.
      await comfyRunService.cancel({ projectId, runId, allowGlobalInterrupt }).catch((error) => {
        console.warn('[comfy] a run that was queued while its group was stopped goes on', error);
      });
    }
    // Comes after the stopping: thrown earlier, it would leave the new run going.
    requireNotCancelled(controller.signal);
    return run;
  };

  return Object.freeze({
    /** Answers once every run is queued, not when they have finished. */
    async run(request: CanvasExecution) {
      const projectId = projectIdFrom(request);
      const { canvasId, groupId, nodeIds, agentRequestId } = request;
      const snapshot = await openCanvas(repository, projectId, canvasId);
      const { revision, document } = snapshot;
      // The caller chose the group in a certain state of the canvas. If that has changed, nothing
      // is queued and the current state is returned.
      if (request.expectedRevision !== revision) {
        return { ok: false as const, error: 'revision_conflict', current: snapshot };
      }
      const assets = await repository.listAssets(projectId);
      const whole = compileCanvasExecutionPlan(document, groupId, assets, { executableOnly: true });
      // Without nodeIds the whole group runs; an empty list selects nothing and ends in the error
      // below.
      const plan = nodeIds ? planOf(whole, nodeIds) : whole;
      const tasks = plan.layers.flatMap((layer) => layer.tasks);
      if (tasks.length === 0) throw new Error('canvas_execution_no_comfy_task');
      // Looks at all tasks before the first is queued, so a group is never half submitted for this
      // reason.
      if (tasks.some(({ provider }) => provider !== PROVIDER)) {
        throw new Error('canvas_execution_provider_forbidden');
      }
      const executionId = `${EXECUTION_PREFIX}${randomUUID()}`;
      const controller = new AbortController();
      const execution: ActiveExecution = {
        projectId,
        canvasId,
        executionId,
        groupId,
        agentRequestId,
        controller,
        underWay: new Set(),
        mayInterrupt: false,
      };
      // Registered before the first submission, so that a cancellation can reach it from the
      // start.
      active.set(executionId, execution);
      try {
        // A maxConcurrency that is missing, 0 or not a number becomes 1, which means one
        // submission at a time.
        const answers = await executeByLevel(
          plan,
          (task) => queueTask(task, execution),
          Number(request.maxConcurrency) || 1,
          controller.signal,
        );
        // The two lists split the answers between them: whatever isn't exactly true lands in
        // `refused` with its nodeId.
        const runs = answers.map(({ result }) => result).filter(({ ok }) => ok === true);
        const refused = answers
          .filter(({ result }) => result.ok !== true)
          .map(({ nodeId, result }) => ({ nodeId, ...reasonOf(result) }));
        // A group of which nothing runs has not been started.
        const ok = runs.length > 0;
        // With no run accepted, every answer is a refusal, and there is at least one because an
        // empty plan was turned away above.
        const { error, failure } = ok ? {} : refused[0]!;
        return {
          ok,
          error,
          failure,
          projectId,
          revision,
          agentRequestId,
          executionId,
          plan,
          runs,
          refused,
        };
      } finally {
        // Also after an error or a cancellation, or the map would keep dead executions.
        active.delete(executionId);
      }
    },

    // Stops further submissions first, then the runs already queued. The given ids narrow each
    // other: a groupId together with an agentRequestId selects only executions that match both,
    // and only within the project.
    async cancel(request: Of<typeof EXECUTION_CANCELLATION>) {
      const projectId = projectIdFrom(request);
      const { executionId, groupId, agentRequestId, allowGlobalInterrupt } = request;
      if (executionId === undefined && groupId === undefined && agentRequestId === undefined) {
        throw new Error('canvas_execution_cancel_target_required');
      }
      const selected = [...active.values()].filter(
        (execution) =>
          execution.projectId === projectId &&
          (executionId === undefined || execution.executionId === executionId) &&
          (groupId === undefined || execution.groupId === groupId) &&
          (agentRequestId === undefined || execution.agentRequestId === agentRequestId),
      );
      for (const execution of selected) {
        // Set before the abort, so that whoever reacts to the abort finds the permission in place.
        execution.mayInterrupt = allowGlobalInterrupt === true;
        execution.controller.abort();
      }
      // A given executionId is used even if its submission is over, which lets its queued runs be
      // stopped later. The other two ids are looked up among the active executions only.
      const executionIds =
        executionId === undefined ? selected.map((execution) => execution.executionId) : [executionId];

      const cancelled: unknown[] = [];
      const faults: unknown[] = [];
      // Asked for after the aborts, when the selected executions no longer start submissions.
      for (const run of (await comfyRunService.list({ projectId })).runs) {
        if (!executionIds.includes(run.executionGroupId ?? '') || isTerminalRun(run)) continue;
        // It is stopped as soon as ComfyUI has it.
        if (selected.some(({ underWay }) => underWay.has(run.sourceNodeId ?? ''))) continue;
        const asked = { projectId, runId: run.runId!, allowGlobalInterrupt: allowGlobalInterrupt === true };
        // Faults are collected, so that one run that can't be stopped doesn't keep the others
        // going. The first is thrown after the loop.
        await comfyRunService.cancel(asked).then(
          (answer) => cancelled.push(answer),
          (error) => faults.push(error),
        );
      }
      if (faults.length > 0) throw faults[0];
      return { ok: true as const, projectId, executionIds, cancelled };
    },

    /** Puts the executions back together from the runs that outlived a restart. */
    async recover(request: InProject) {
      const projectId = projectIdFrom(request);
      const { recovered } = await comfyRunService.recover({ projectId });
      // Runs without a group, or with an id not made here, are left out.
      const byExecution = Map.groupBy(
        recovered.filter(({ executionGroupId: id }) => isNonEmptyText(id) && id.startsWith(EXECUTION_PREFIX)),
        ({ executionGroupId }) => executionGroupId!,
      );
      // An execution is terminal only if all its runs are: one finished and one queued give false.
      // The group comes from the first run that names it.
      const executions = [...byExecution].map(([executionId, members]) => ({
        executionId,
        groupId: members.find(({ canvasGroupId }) => isNonEmptyText(canvasGroupId))?.canvasGroupId,
        terminal: members.every(isTerminalRun),
        runs: members,
      }));
      return { ok: true as const, projectId, executions };
    },
  });
}

/**
 * Keeps the order of the layers, and with it that of the edges, and drops layers left without
 * tasks.
 */
const planOf = (plan: CanvasExecutionPlan, nodeIds: readonly string[]): CanvasExecutionPlan => ({
  ...plan,
  layers: plan.layers
    .map((layer) => ({ ...layer, tasks: layer.tasks.filter(({ nodeId }) => nodeIds.includes(nodeId)) }))
    .filter(({ tasks }) => tasks.length > 0),
});

/** People are told what lies behind the error. */
const reasonOf = (run: ComfyRun): { error?: string; failure?: Failure } => ({
  error: run.error,
  ...((run.code || run.issues) && { failure: runRefusalFailure(run) }),
});

/**
 * The node's own values, with what is connected to it in their place, and the prompt of its characters and scenes. The words
 * that are written in it go before the connected ones, as when it is generated alone.
 */
function semanticValuesOf({ prompt, semanticValues, inputs, loreAnchors }: ExecutionTask): JsonObject {
  // Connected prompts add up in the order of the inputs; for other keys the last connected value
  // wins. Inputs without a key or value are skipped.
  const connected: JsonObject = {};
  for (const { semanticKey, value } of inputs) {
    if (!semanticKey || value === undefined) continue;
    connected[semanticKey] = semanticKey === 'prompt' ? joined([connected.prompt, value], '\n') : value;
  }
  // 'a red boat' in the card and 'in the rain' connected give the two texts on two lines, in this
  // order.
  if (prompt) connected.prompt = joined([prompt, connected.prompt], '\n');
  // Spread last, connected values replace the node's own: 'own' gives way to '雨夜', while an
  // unconnected seed stays.
  const values: JsonObject = { ...objectOf(semanticValues), ...connected };
  // Anchors follow one another in their given order; details that are missing or empty leave no
  // stray comma.
  const lore = joined(
    loreAnchors.flatMap((anchor) =>
      anchor.kind === 'character'
        ? [anchor.loraTrigger, anchor.appearance]
        : [anchor.location, anchor.time, anchor.weather, anchor.lighting],
    ),
    ', ',
  );
  // The lore is appended to the prompt after a comma. Without any, no prompt key is added to
  // values that had none.
  return lore ? { ...values, prompt: joined([values.prompt, lore], ', ') } : values;
}

/**
 * Skips whatever isn't non-empty text, so callers may pass undefined; if nothing is left, the
 * result is empty text.
 */
function joined(texts: readonly unknown[], separator: string): string {
  return texts.filter(isNonEmptyText).join(separator);
}

function requireNotCancelled(signal: AbortSignal): void {
  if (!signal.aborted) return;
  const code = 'canvas_execution_cancelled';
  // Carries the code as a property as well as in the message, for those who look at either.
  throw Object.assign(new Error(code), { code });
}
