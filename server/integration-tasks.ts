// What an agent does for other programs. A task is asked for once, followed by its events, and kept for a day after its end.
import { randomUUID } from 'node:crypto';
import { finding, messageOf } from '../config/contracts/failure.ts';
import { isText, type JsonObject, textOf } from '../config/contracts/json-values.ts';
import { type AgentRuns, agentRunRequest } from '../local-backend/agents/turns/agent-runs.ts';

type TaskStatus = 'queued' | 'running' | 'completed' | 'failed' | 'cancelled';

interface TaskEvent {
  readonly seq: number;
  readonly type: TaskStatus;
  readonly at: number;
  readonly error?: string;
}

/**
 * `id` is the caller's key or a random one, and `requestId` is the name under which the agent runs
 * know the work. The two are kept apart because a key may come back once its old task is gone.
 */
interface IntegrationTask {
  readonly id: string;
  readonly requestId: string;
  readonly projectId: string;
  readonly provider: string;
  readonly model: string;
  readonly createdAt: number;
  readonly events: TaskEvent[];
  status: TaskStatus;
  updatedAt: number;
  result: unknown;
  error: string | null;
}

/**
 * Ended tasks count as well until they are pruned.
 */
const MAX_TASKS = 256;
const MAX_ID = 200;
const TERMINAL_TASK_TTL_MS = 86_400_000;
const isOpen = ({ status }: IntegrationTask) => status === 'queued' || status === 'running';

export function createIntegrationTasks(
  agentRuns: Pick<AgentRuns, 'start' | 'run' | 'cancel'>,
  now: () => number = Date.now,
) {
  const tasks = new Map<string, IntegrationTask>();

  // Changes the status after creation and records the change as an event. An ended task stays as
  // it is, so a run that finishes or fails after its cancellation alters nothing. Numbers start at
  // 1 without gaps: `running` is 1, `completed` is 2.
  function move(task: IntegrationTask, status: TaskStatus, error?: string): void {
    if (!isOpen(task)) return;
    Object.assign(task, { status, updatedAt: now(), error: error ?? null });
    task.events.push({ seq: task.events.length + 1, type: status, at: now(), ...(error && { error }) });
  }

  async function carryOut(task: IntegrationTask, body: JsonObject, prompt: string): Promise<void> {
    // The task may have been cancelled between its creation and this call; then no run is started.
    if (task.status !== 'queued') return;
    move(task, 'running');
    const { requestId, projectId } = task;
    const rules = `你正在通过 Fabrio外部协作接口处理项目 ${projectId}。只能使用调用方提供的工具；任何画布变更必须返回可核验回执。`;
    // The caller's instructions come first and the fixed rules last. An empty instruction is
    // filtered out, so that the prompt doesn't start with blank lines.
    const systemPrompt = [textOf(body.systemPrompt).trim(), rules].filter(Boolean).join('\n\n');
    const { provider, model, tools, toolResults, toolChoice, timeoutMs } = body;
    const choice = toolChoice === 'required' ? 'required' : 'auto';
    const asked = { provider, model, tools, toolResults, toolChoice: choice, timeoutMs };
    const request = agentRunRequest({ ...asked, requestId, projectId, prompt, systemPrompt });
    try {
      const {
        text,
        conversationId,
        toolCalls,
        provider: own,
      } = await agentRuns.start(requestId, (turn) => agentRuns.run(request, turn));
      // Has to come before the move, after which the task is no longer open. A task that was
      // cancelled meanwhile keeps its null.
      if (isOpen(task)) task.result = { text, provider: own, conversationId, toolCalls };
      move(task, 'completed');
    } catch (error) {
      move(task, 'failed', messageOf(error));
    }
  }

  return Object.freeze({
    prune() {
      for (const [id, task] of tasks) {
        // For an ended task `updatedAt` is the time of its end. Open tasks stay, however old they
        // are.
        if (!isOpen(task) && task.updatedAt <= now() - TERMINAL_TASK_TTL_MS) tasks.delete(id);
      }
    },
    create(body: JsonObject) {
      const prompt = textOf(body.prompt).trim();
      if (prompt === '') return { status: 400, fault: finding('integration_prompt_missing') };
      const { idempotencyKey: key } = body;
      // Only an absent, null or empty key gets a random id. A key of 0 counts and becomes the text
      // `0`.
      const id =
        key === undefined || key === null || key === '' ? `integration-task:${randomUUID()}` : String(key);
      if (id.length > MAX_ID) return { status: 400, fault: finding('integration_key_too_long') };
      // Looked up before the limit is checked, so a repeated request gets its task even when the
      // store is full. What else the repeated body says is ignored.
      const known = tasks.get(id);
      if (known) return { status: 200, idempotent: true, task: viewOf(known) };
      if (tasks.size >= MAX_TASKS) return { status: 429, fault: finding('integration_tasks_full') };
      const task: IntegrationTask = {
        id,
        requestId: `integration-task:${randomUUID()}`,
        projectId: isText(body.projectId) && body.projectId ? body.projectId : 'default',
        provider: textOf(body.provider),
        model: textOf(body.model),
        status: 'queued',
        createdAt: now(),
        updatedAt: now(),
        events: [],
        result: null,
        error: null,
      };
      tasks.set(id, task);
      // Put off until the caller has its answer, so the view returned below still says `queued`.
      setImmediate(() => void carryOut(task, body, prompt));
      return { status: 202, task: viewOf(task) };
    },
    read(id: string) {
      const task = tasks.get(id);
      return task && viewOf(task);
    },
    eventsAfter: (id: string, after: number) => tasks.get(id)?.events.filter(({ seq }) => seq > after) ?? [],
    cancel(id: string) {
      const task = tasks.get(id);
      if (!task) return undefined;
      // Read before the move, since the task is closed afterwards. The move in turn precedes the
      // cancelling of the run, so that an error from the broken run can't turn `cancelled` into
      // `failed`.
      const wasOpen = isOpen(task);
      move(task, 'cancelled');
      if (wasOpen) agentRuns.cancel(task.requestId);
      return viewOf(task);
    },
  });
}

/**
 * A copy, so later moves don't change a view already handed out. The events are replaced by their
 * number and are fetched through `eventsAfter`.
 */
function viewOf({ events, ...task }: IntegrationTask) {
  return { ...task, eventCount: events.length };
}
