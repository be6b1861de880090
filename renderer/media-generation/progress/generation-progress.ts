// How far each generation has come, step by step, with the time that each step took.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { isFiniteNumber, objectOf } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

/**
 * Repeating the stage of an open last step adds no step, so inferences need different numbers to
 * be timed apart.
 */
export type GenerationStage =
  'agent-dispatch' | 'preparation' | 'prompt-writing' | 'inference' | `inference-${number}` | 'canvas-write';
/** With the last two the record stays open: what comes of it is followed elsewhere, or must be looked at. */
export type GenerationProgressStatus =
  | 'running'
  | 'succeeded'
  | 'recovered'
  | 'failed'
  | 'cancelled'
  | 'not-submitted'
  | 'submitted'
  | 'outcome-unknown';

export interface GenerationStep {
  readonly stage: GenerationStage;
  readonly label: string;
  readonly startedAt: number;
  readonly endedAt?: number;
}

export interface MediaGenerationProgress {
  readonly id: string;
  readonly projectId: string;
  /** Empty while an agent has not come to a node yet. */
  readonly nodeId: string;
  readonly agentRequestId?: string;
  readonly kind: CloudMediaKind;
  readonly modelLabel: string;
  readonly startedAt: number;
  readonly status: GenerationProgressStatus;
  /** Only the last one can be open. */
  readonly steps: readonly GenerationStep[];
  readonly operationId?: string;
  /**
   * Its absence is what makes a record open, whatever the status says.
   */
  readonly endedAt?: number;
}

export type ProgressBeginning = Pick<
  MediaGenerationProgress,
  'projectId' | 'nodeId' | 'agentRequestId' | 'kind' | 'modelLabel'
>;

export interface WritebackTiming {
  startedAt: number;
  endedAt: number;
}

type Records = ReadonlyMap<string, MediaGenerationProgress>;

/**
 * Applied only when a new record is made; in between, more ended ones can gather.
 */
const MOST_ENDED = 15;
const MOST_DISPATCHES = 128;
/** Clocks of two processes may differ a little. */
const CLOCK_TOLERANCE_MS = 1000;
const DISPATCH: Pick<GenerationStep, 'stage' | 'label'> = {
  stage: 'agent-dispatch',
  label: 'Agent 回复并调用工具',
};
const OPEN_STATUSES: readonly GenerationProgressStatus[] = ['submitted', 'outcome-unknown'];

const isOpen = ({ endedAt }: MediaGenerationProgress): boolean => endedAt === undefined;
const closed = (steps: readonly GenerationStep[], endedAt: number): GenerationStep[] =>
  steps.map((step) => (step.endedAt === undefined ? { ...step, endedAt } : step));

/**
 * The result is of unknown shape; anything but two finite numbers, the end not before the start,
 * gives undefined.
 */
export function readWritebackTiming(result: unknown): WritebackTiming | undefined {
  const { startedAt, endedAt } = objectOf(objectOf(result).writebackTiming);
  const isValid = isFiniteNumber(startedAt) && isFiniteNumber(endedAt) && endedAt >= startedAt;
  return isValid ? { startedAt, endedAt } : undefined;
}

export function createGenerationProgress(now: () => number = Date.now, newId: () => string = randomUUID) {
  const store: StoreApi<Records> = createStore<Records>(() => new Map());
  // When each agent request was sent or last finished generating, kept for its next generation.
  const dispatches = new Map<string, number>();
  const requestKey = (projectId: string, agentRequestId: string) =>
    JSON.stringify([projectId, agentRequestId]);

  function put(record: MediaGenerationProgress): void {
    // Zustand notifies only when the state is another object, hence the new Map. The true replaces
    // the state; merging would turn the Map into a plain object.
    store.setState(new Map(store.getState()).set(record.id, record), true);
  }

  // Unknown ids and ended records are passed over silently, so a late report can't alter how a
  // generation ended.
  function change(
    id: string,
    changed: (record: MediaGenerationProgress) => Partial<MediaGenerationProgress>,
  ) {
    const record = store.getState().get(id);
    if (record && isOpen(record)) put({ ...record, ...changed(record) });
  }

  function openRecordsOf(projectId: string, agentRequestId: string): MediaGenerationProgress[] {
    return [...store.getState().values()].filter(
      (record) =>
        isOpen(record) && record.projectId === projectId && record.agentRequestId === agentRequestId,
    );
  }

  function rememberDispatch(projectId: string, agentRequestId: string, at: number): void {
    const key = requestKey(projectId, agentRequestId);
    dispatches.set(key, at);
    // A Map keeps a known key in its place, so the first key is the one noted first, even if its
    // time was renewed. The 129th request pushes it out.
    const [oldest] = dispatches.keys();
    if (dispatches.size > MOST_DISPATCHES && oldest !== undefined) dispatches.delete(oldest);
  }

  // Returns the id for all later calls. An agent's open record that still has no node is taken
  // over, with its id and start, instead of a second one being added.
  function beginMediaGenerationProgress(beginning: ProgressBeginning): string {
    const { projectId, nodeId, agentRequestId } = beginning;
    const time = now();
    const key = agentRequestId && requestKey(projectId, agentRequestId);
    const dispatchedAt = key ? dispatches.get(key) : undefined;
    // The first generation with a node uses the time up; a beginning without one leaves it there
    // for that generation.
    if (key && nodeId) dispatches.delete(key);
    const waiting = agentRequestId
      ? openRecordsOf(projectId, agentRequestId).find((record) => record.nodeId === '')
      : undefined;
    if (waiting) {
      put({ ...waiting, ...beginning, steps: closed(waiting.steps, time) });
      return waiting.id;
    }
    const ended = [...store.getState().values()].filter((record) => !isOpen(record));
    // Records stand in the order they were made, not ended. With 17 ended ones the first two go;
    // with 10, Math.max gives 0, where slice(0, -5) would drop five.
    const outdated = new Set(ended.slice(0, Math.max(0, ended.length - MOST_ENDED)));
    const record: MediaGenerationProgress = {
      ...beginning,
      id: newId(),
      startedAt: dispatchedAt ?? time,
      status: 'running',
      steps: dispatchedAt === undefined ? [] : [{ ...DISPATCH, startedAt: dispatchedAt, endedAt: time }],
    };
    const kept = [...store.getState()].filter(([, each]) => !outdated.has(each));
    store.setState(new Map([...kept, [record.id, record]]), true);
    return record.id;
  }

  function finishMediaGenerationProgress(id: string, status: GenerationProgressStatus): void {
    // These change the status alone: no end time is set, an open step runs on, and a later call
    // can still end the record.
    if (OPEN_STATUSES.includes(status)) {
      change(id, () => ({ status }));
      return;
    }
    const record = store.getState().get(id);
    if (!record || !isOpen(record)) return;
    const endedAt = now();
    put({ ...record, status, endedAt, steps: closed(record.steps, endedAt) });
    const { projectId, nodeId, agentRequestId } = record;
    // This record is already closed and doesn't count. Of two that run at once for a request, only
    // the one that finishes last sets a new start.
    if (!nodeId || !agentRequestId || openRecordsOf(projectId, agentRequestId).length > 0) return;
    // The agent's next generation counts from here.
    rememberDispatch(projectId, agentRequestId, endedAt);
  }

  return Object.freeze({
    /** For views: all records by their ids. */
    generationProgressStore: store,
    beginMediaGenerationProgress,
    finishMediaGenerationProgress,

    advanceMediaGenerationProgress(
      id: string,
      stage: GenerationStage,
      label: string,
      operationId?: string,
    ): void {
      change(id, ({ steps }) => {
        const time = now();
        const last = steps.at(-1);
        // Another stage closes the open step at the very time the new one starts, so no gap arises
        // between them.
        const goesOn = last?.stage === stage && last.endedAt === undefined;
        return {
          ...(operationId !== undefined && { operationId }),
          ...(!goesOn && { steps: [...closed(steps, time), { stage, label, startedAt: time }] }),
        };
      });
    },

    /** The backend has measured the write; a time that can't be true is left out. */
    recordCanvasWriteProgress(id: string, result: unknown, label: string): void {
      const timing = readWritebackTiming(result);
      if (!timing) return;
      const { startedAt, endedAt } = timing;
      change(id, (record) => {
        const last = record.steps.at(-1);
        // Left out are a write that starts before the record or its last step, one that ends over
        // a second ahead of this clock, and a second write in a row. Without steps, the comparison
        // is with 0.
        const isPlausible =
          startedAt >= record.startedAt &&
          endedAt <= now() + CLOCK_TOLERANCE_MS &&
          last?.stage !== 'canvas-write' &&
          startedAt >= (last?.startedAt ?? 0);
        if (!isPlausible) return {};
        // The step before is closed at the measured start, not at the time of this call. The write
        // itself stays open, so the finish sets its end and the measured one serves only as a
        // check.
        return { steps: [...closed(record.steps, startedAt), { stage: 'canvas-write', label, startedAt }] };
      });
    },

    dismissMediaGenerationProgress(id: string): void {
      const record = store.getState().get(id);
      // An open record stays, or later updates by its id would find nothing.
      if (!record || isOpen(record)) return;
      const left = new Map(store.getState());
      left.delete(id);
      store.setState(left, true);
    },

    markAgentRequestDispatched(projectId: string, agentRequestId: string, at = now()): void {
      // A repeated mark must not move the start forward, or the agent's time would come out too
      // short.
      if (!dispatches.has(requestKey(projectId, agentRequestId))) {
        rememberDispatch(projectId, agentRequestId, at);
      }
    },

    /** Shows that an agent is about to generate, before there is a node. */
    markAgentDispatchProgress(
      projectId: string,
      agentRequestId: string,
      kind: CloudMediaKind,
      modelLabel: string,
    ): void {
      const id = beginMediaGenerationProgress({ projectId, nodeId: '', agentRequestId, kind, modelLabel });
      // Beginning made no step if no call was noted, and a closed one if it was. Either way a
      // single open step from the record's start takes its place, to be closed when a node is
      // reached.
      change(id, ({ startedAt }) => ({ steps: [{ ...DISPATCH, startedAt }] }));
    },

    settleAgentRequestProgress(projectId: string, agentRequestId: string, status: string): void {
      if (status !== 'completed' && status !== 'cancelled' && status !== 'failed') return;
      // Records that have reached a node are left to be finished by their id. The list is a copy,
      // so finishing inside the loop doesn't disturb it. A completed request without a node has
      // submitted nothing; the other two statuses pass through.
      for (const { id, nodeId } of openRecordsOf(projectId, agentRequestId)) {
        if (nodeId === '')
          finishMediaGenerationProgress(id, status === 'completed' ? 'not-submitted' : status);
      }
    },
  });
}

export const {
  generationProgressStore,
  beginMediaGenerationProgress,
  advanceMediaGenerationProgress,
  recordCanvasWriteProgress,
  finishMediaGenerationProgress,
  dismissMediaGenerationProgress,
  markAgentRequestDispatched,
  markAgentDispatchProgress,
  settleAgentRequestProgress,
} = createGenerationProgress();
