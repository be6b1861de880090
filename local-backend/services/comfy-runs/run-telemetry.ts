/*
 * When the steps of a run happened, and what ComfyUI tells of it on the way. Nothing depends on it but what people see, and
 * the proof that the process which ran a prompt has ended; so nothing that goes wrong here ends a run.
 */

import { validComfyPromptId } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  clone,
  isPositiveWhole,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import type { RuntimeOutput } from '../../runtime/runtime-supervisor.ts';
import { createEncoderWatch, type EncoderPlacement } from './encoder-placements.ts';
import { historyTimes } from './run-results.ts';

/**
 * One entry of the timeline. Times come from `now` when a message arrives, or from ComfyUI's
 * history when `finish` ends a node. `nodeIds` goes with `cached` entries, `value` and `max` with
 * `progress`.
 */
export interface TelemetryEvent {
  at: number;
  kind: string;
  nodeId?: string;
  nodeIds?: string[];
  value?: number;
  max?: number;
}

/**
 * What `runtimeFacts` could make of the supervisor's state; a field whose value it did not
 * recognise has none here.
 */
export interface RuntimeFacts {
  pid?: number;
  generation?: number;
  readyAt?: number;
  port?: number;
  ownership?: string;
  status?: string;
  accelerator?: string;
  memoryStrategy?: string;
}

/**
 * One such object is changed in place for the whole run. Snapshots and writes get clones of it.
 */
export interface ComfyRunTelemetry {
  schemaVersion: 1;
  runId: string;
  projectId: string;
  promptId: string;
  socketState: string;
  /** The first time of each. */
  milestones: Record<string, number>;
  events: TelemetryEvent[];
  droppedEvents: number;
  historyTimes?: Record<string, number>;
  runtime?: RuntimeFacts;
  encoderPlacements?: EncoderPlacement[];
  persistenceFailed?: true;
}

/** A socket of the platform, or one like it. */
export interface ProgressSocket {
  on(event: 'open' | 'close' | 'error' | 'message', listener: (...args: never[]) => void): unknown;
  close(): void;
}

/**
 * Without `persist` nothing is written, and without `socketFactory` `connect` settles on
 * `unavailable`; the rest works as usual.
 */
export interface TelemetryOptions {
  runId: string;
  projectId: string;
  endpoint: { mode: string; origin: string };
  socketFactory?: (address: string) => ProgressSocket;
  persist?(telemetry: ComfyRunTelemetry): Promise<unknown>;
  now?(): number;
}

/**
 * Returns the function that ends the observation, which `close` calls.
 */
export type ObserveOutput = (
  process: { kind: 'comfyui'; pid: number; generation: number },
  listener: (output: RuntimeOutput) => void,
) => () => void;
export type RunTelemetry = ReturnType<typeof createComfyRunTelemetry>;

/**
 * Also the most node ids that one `cached` event may carry.
 */
export const MAX_EVENTS = 128;
const MAX_EARLY_MESSAGES = 32;
const MAX_MESSAGE_BYTES = 65_536;
/**
 * Sets the step between the progress events that are kept, see `note`.
 */
const MAX_SAMPLES = 32;
const MAX_PROGRESS = 100_000;
/**
 * How long `connect` holds up the run while the socket has neither opened nor failed.
 */
const SOCKET_MS = 750;
/** Nodes of a subgraph are called "57:3". */
const NODE_ID = /^[A-Za-z0-9_:-]{1,128}$/;
const ENDS = ['execution_success', 'execution_error', 'execution_interrupted'];
const TOLD = ['executing', 'progress', 'execution_cached', ...ENDS];
const OWNERSHIPS = ['managed', 'external'];
const STATUSES = ['ready', 'starting', 'external', 'error', 'stopped', 'crashed', 'stopping'];
const ACCELERATORS = ['amd-rocm', 'nvidia-cuda', 'directml', 'cpu'];
const MEMORY = ['manual-disable-smart-memory', 'fast-disk', 'manual-vram', 'comfy-default'];

export const newTelemetry = (runId: string, projectId: string, promptId = ''): ComfyRunTelemetry => ({
  schemaVersion: 1,
  runId,
  projectId,
  promptId,
  socketState: promptId ? 'not-observed' : 'not-connected',
  milestones: {},
  events: [],
  droppedEvents: 0,
});

/**
 * Collects everything in one `telemetry` object. Messages may arrive before the prompt has an id,
 * so they wait in `early` until `bindPromptId`. `recordRuntime` has to come before
 * `observeRuntimeOutput`, which reads the process from it.
 */
export function createComfyRunTelemetry(options: TelemetryOptions) {
  const { runId, projectId, endpoint, socketFactory, persist, now = Date.now } = options;
  const telemetry = newTelemetry(runId, projectId);
  const early: { text: string; at: number }[] = [];
  let activeNode: string | undefined;
  let isClosed = false;
  let isDirty = false;
  let writing: Promise<void> | undefined;
  let socket: ProgressSocket | undefined;
  let endOutput = () => {};
  const { promise: ended, resolve: tellEnded } = Promise.withResolvers<void>();

  /** One write at a time: what happened meanwhile goes with the next. */
  function save(): void {
    // Before the prompt id is bound nothing is stored, though it is collected; the save in
    // `bindPromptId` then writes all of it.
    if (!persist || !telemetry.promptId) return;
    isDirty = true;
    // `isDirty` is set first so that `write` awaits at least once. Otherwise it would clear
    // `writing` before this assignment, and the finished promise would block each later write.
    writing ??= write(persist);
  }
  async function write(store: NonNullable<typeof persist>): Promise<void> {
    while (isDirty) {
      isDirty = false;
      // The clone keeps changes made during the write out of what is being stored. A rejected
      // write is not repeated by itself: the flag shows in snapshots and goes along with the next
      // write, if one follows.
      await store(clone(telemetry)).catch(() => {
        telemetry.persistenceFailed = true;
      });
    }
    // At once: a call that comes after the last look has to start the next write.
    writing = undefined;
  }

  function mark(stage: string): void {
    if (!/^[a-z_]{2,40}$/.test(stage)) return;
    // A stage that is marked again keeps its first time.
    telemetry.milestones[stage] ??= now();
    save();
  }

  // Drops the oldest event when full: after 130 events the last 128 remain and `droppedEvents` is
  // 2. It does not save, so callers have to.
  function append(kind: string, at: number, more: Partial<TelemetryEvent> = {}): void {
    telemetry.events.push({ at, kind, ...more });
    if (telemetry.events.length > MAX_EVENTS) {
      telemetry.events.shift();
      telemetry.droppedEvents += 1;
    }
  }

  function beginNode(at: number, nodeId: string): void {
    activeNode = nodeId;
    append('node_start', at, { nodeId });
  }

  // Does nothing when no node is active, so callers need not check.
  function endNode(at: number): void {
    if (activeNode !== undefined) append('node_end', at, { nodeId: activeNode });
    activeNode = undefined;
  }

  // Binary messages count as empty and are dropped. The size is checked before parsing, and in
  // bytes, as a character may take several.
  function receive(message: unknown, isBinary = false, at = now()): void {
    const text = isBinary ? '' : String(message ?? '');
    if (isClosed || text === '' || Buffer.byteLength(text) > MAX_MESSAGE_BYTES) return;
    let told: JsonObject;
    try {
      told = objectOf(JSON.parse(text));
    } catch {
      return;
    }
    const data = objectOf(told.data);
    // The second test passes only if `objectOf` handed back the very value it was given, so a
    // message whose `data` is no object ends here.
    if (!TOLD.includes(textOf(told.type)) || told.data !== data) return;
    // Nobody can tell yet whether the message belongs to this run. It is kept as text with its
    // arrival time, and goes through `receive` again once the id is known. From the 33rd on they
    // are dropped.
    if (!telemetry.promptId) {
      if (early.length < MAX_EARLY_MESSAGES) early.push({ text, at });
      return;
    }
    // A message that names another prompt is dropped; one that names none is accepted.
    if (data.prompt_id !== undefined && data.prompt_id !== telemetry.promptId) return;
    note(textOf(told.type), data, at);
    save();
  }

  function note(type: string, data: JsonObject, at: number): void {
    const nodeId = NODE_ID.test(String(data.node ?? '')) ? String(data.node) : undefined;
    if (type === 'executing') {
      // An explicit null means that the graph is done. A node that is absent or malformed must not
      // be taken for that, so it is ignored.
      if (data.node !== null && nodeId === undefined) return;
      // ComfyUI tells when a node begins, not when it ends, so the next `executing` message ends
      // the one before.
      endNode(at);
      if (nodeId === undefined) {
        append('graph_end', at);
        tellEnded();
      } else beginNode(at, nodeId);
    } else if (type === 'progress') {
      const { value, max } = data;
      const isProgress =
        isWholeNumber(value) &&
        isWholeNumber(max) &&
        max >= 1 &&
        max <= MAX_PROGRESS &&
        value >= 0 &&
        value <= max;
      if (!isProgress) return;
      // Its beginning was told before anybody listened.
      if (activeNode === undefined && nodeId !== undefined) beginNode(at, nodeId);
      // Keeps the first step, the last and every nth between. With a `max` of 100 the step is
      // ceil(100 / 32) = 4, so 1, 4, 8 and so on to 100 are kept, and 0 if it is told. This leaves
      // room among the events for other kinds.
      const isSample = value === 1 || value === max || value % Math.ceil(max / MAX_SAMPLES) === 0;
      const node = nodeId ?? activeNode;
      if (isSample) append('progress', at, { value, max, ...(node !== undefined && { nodeId: node }) });
    } else if (type === 'execution_cached') {
      const nodeIds = listOf(data.nodes)
        .map(String)
        .filter((id) => NODE_ID.test(id));
      append('cached', at, { nodeIds: nodeIds.slice(0, MAX_EVENTS) });
    } else {
      // One of `ENDS`. It ends the active node but does not resolve `ended`; that takes an
      // `executing` message with a null node.
      endNode(at);
      append(type, at);
    }
  }

  async function close(): Promise<void> {
    if (!isClosed) {
      // Set before the socket is closed, so that its `close` event no longer changes the state.
      // Further calls skip this block and merely save and wait.
      isClosed = true;
      endOutput();
      if (telemetry.socketState !== 'closed') socket?.close();
      // States such as `error` or `unavailable` stay, since they tell why little was observed.
      if (telemetry.socketState === 'open') telemetry.socketState = 'closed';
      telemetry.milestones.collector_closed ??= now();
    }
    // `writing` settles when nothing is left to write, so the last state has been handed to the
    // store by the time `close` returns.
    save();
    await writing;
  }

  function setSocketState(state: string): void {
    telemetry.socketState = state;
    save();
  }

  return Object.freeze({
    mark,
    receive,
    close,
    /** As soon as ComfyUI says so. By then its history tells the outcome. */
    ended,
    snapshot: () => clone(telemetry),

    recordRuntime(state: unknown): void {
      telemetry.runtime = runtimeFacts(objectOf(state));
      save();
    },

    /** Learns on which devices the text encoders lie: ComfyUI only writes it to its log. */
    observeRuntimeOutput(observe: ObserveOutput | undefined, graph: ComfyPromptGraph): void {
      const { pid, generation, ownership } = telemetry.runtime ?? {};
      // Output can be matched only to a managed process whose pid and generation were recorded.
      if (isClosed || !observe || ownership !== 'managed' || !pid || !generation) return;
      const watch = createEncoderWatch(graph);
      try {
        endOutput = observe({ kind: 'comfyui', pid, generation }, (output) => {
          // Lines of another process or generation are left out. The rest are credited to the node
          // active at that moment, so without one there is nothing to credit them to.
          const isOurs = output.pid === pid && output.generation === generation;
          if (isClosed || !telemetry.promptId || activeNode === undefined || !isOurs) return;
          const placements = watch(activeNode, output);
          if (placements) telemetry.encoderPlacements = placements;
          if (placements) save();
        });
      } catch {
        // The run goes on without it.
      }
    },

    async connect(clientId: string): Promise<void> {
      const url = URL.parse(endpoint.origin);
      const isLocal = endpoint.mode === 'local-comfyui' && isLoopbackHost(url?.hostname ?? '');
      // The id goes into the address unescaped, so it may hold nothing but 36 hex digits and
      // hyphens.
      if (isClosed || !isLocal || !socketFactory || !/^[0-9a-f-]{36}$/i.test(clientId)) {
        return setSocketState('unavailable');
      }
      setSocketState('connecting');
      mark('ws_connect_start');
      const { promise: decided, resolve } = Promise.withResolvers<void>();
      try {
        socket = socketFactory(`${endpoint.origin.replace(/^http/, 'ws')}/ws?clientId=${clientId}`);
        socket.on('message', ((data: unknown, isBinary: boolean) => receive(data, isBinary)) as never);
        socket.on('open', () => {
          if (!isClosed) setSocketState('open');
          mark('ws_open');
          resolve();
        });
        for (const [event, state] of [
          ['close', 'closed'],
          ['error', 'error'],
        ] as const) {
          // Both settle the wait too, so a refused connection does not cost the whole `SOCKET_MS`.
          socket.on(event, () => {
            if (!isClosed) setSocketState(state);
            resolve();
          });
        }
      } catch {
        return setSocketState('unavailable');
      }
      // When time runs out the run goes on, but the socket is kept: it may still open, and its
      // messages still count.
      const timer = setTimeout(resolve, SOCKET_MS);
      await decided;
      clearTimeout(timer);
    },

    bindPromptId(promptId: string): void {
      if (!validComfyPromptId(promptId)) return;
      // Set before the replay, or `receive` would put the messages back into `early`. They keep
      // the times at which they arrived.
      telemetry.promptId = promptId;
      for (const { text, at } of early.splice(0)) receive(text, false, at);
      save();
    },

    async finish(entry: JsonObject): Promise<void> {
      const times = historyTimes(entry);
      telemetry.historyTimes = times;
      // Ends a node whose end no message told, at the time the history gives for the outcome, or
      // now if it gives none. This has to come before `close`, whose save writes it.
      endNode(ENDS.map((end) => times[end]).find((time) => time !== undefined) ?? now());
      mark('history_terminal');
      await close();
    },
  });
}

/**
 * Takes over single known values instead of the state itself, so no other text of the supervisor
 * gets into the stored telemetry.
 */
function runtimeFacts(state: JsonObject): RuntimeFacts {
  // Anything but a positive whole number up to `most` becomes undefined: a port of 70000 is left
  // out.
  const number = (value: unknown, most = Number.MAX_SAFE_INTEGER) =>
    isPositiveWhole(value) && value <= most ? (value as number) : undefined;
  const known = (value: unknown, values: string[]) => values.find((each) => each === value);
  const { providers, health } = state;
  // The providers' word goes before that of the health check. Either may be a plain name or an
  // object that has it under `backend`.
  const reported = objectOf(providers).accelerator ?? objectOf(health).accelerator;
  return withoutAbsent({
    pid: number(state.pid),
    generation: number(state.generation),
    readyAt: number(state.readyAt),
    port: number(state.port, 65_535),
    ownership: known(state.ownership, OWNERSHIPS),
    status: known(state.status, STATUSES),
    accelerator: known(typeof reported === 'string' ? reported : objectOf(reported).backend, ACCELERATORS),
    memoryStrategy: known(objectOf(providers).memoryStrategy, MEMORY),
  });
}
