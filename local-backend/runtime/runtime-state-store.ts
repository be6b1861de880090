// What is known of each supervised process, and which of two writers is the later one.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { withoutAbsent } from '../../config/contracts/json-values.ts';
import { optionalBytes } from '../files/optional-file.ts';

export interface RuntimeState {
  readonly name: string;
  /** "external": started by somebody else and only observed. */
  readonly ownership: 'managed' | 'external';
  readonly status: RuntimeStatus;
  /** The task that wrote the state: a later one makes the writes of earlier ones void. */
  readonly generation: number;
  readonly restartCount: number;
  /** Milliseconds since the epoch; 0 when nothing was ever written. */
  readonly updatedAt: number;
  readonly command?: string;
  readonly port?: number;
  readonly pid?: number;
  readonly startupPhase?: 'checking-port' | 'waiting-readiness';
  readonly errorCode?: string;
  /** Why a process had to be ended that then could not be. */
  readonly causeCode?: string;
  readonly ownerPid?: number;
  readonly exitCode?: number | null;
  readonly exitSignal?: string | null;
  readonly terminationError?: string;
  readonly detail?: string;
  readonly readyAt?: number;
  readonly protocolVersion?: string;
  readonly providers?: Readonly<Record<string, unknown>>;
  readonly models?: Readonly<Record<string, unknown>>;
  readonly lastError?: string;
  readonly stderrTail?: string;
  /** Of a start, and how long it has taken. */
  readonly startedAt?: number;
  readonly elapsedMs?: number;
}

export type RuntimeStatus = 'stopped' | 'starting' | 'ready' | 'stopping' | 'error' | 'crashed' | 'external';
/** A field that is given as undefined is removed. */
export type RuntimeStatePatch = Partial<Omit<RuntimeState, 'name' | 'generation' | 'updatedAt'>>;

export interface RuntimeStateStore {
  snapshot(name: string): RuntimeState;
  /** The states that were ever written, by name. */
  all(): RuntimeState[];
  generation(name: string): number | undefined;
  intent(name: string): number | undefined;
  nextGeneration(name: string): number;
  nextIntent(name: string): number;
  /** Answers the state as it is then; an outdated generation changes nothing. */
  set(name: string, generation: number, patch: RuntimeStatePatch): RuntimeState;
}

/** They belong to one status and go with it. */
const TRANSIENT_FIELDS = [
  'errorCode',
  'causeCode',
  'ownerPid',
  'exitCode',
  'exitSignal',
  'terminationError',
  'detail',
  'readyAt',
  'protocolVersion',
  'providers',
  'models',
  'lastError',
  'stderrTail',
  'startupPhase',
  'startedAt',
  'elapsedMs',
] as const satisfies (keyof RuntimeState)[];
const JOURNAL_LINES = 200;

export function createRuntimeStateStore({
  archiveDirectory,
  now,
}: {
  archiveDirectory: string;
  now: () => number;
}): RuntimeStateStore {
  const states = new Map<string, RuntimeState>();
  const generations = new Map<string, number>();
  const intents = new Map<string, number>();
  const draw = (counters: Map<string, number>, name: string) => {
    const next = (counters.get(name) ?? 0) + 1;
    counters.set(name, next);
    return next;
  };
  const snapshot = (name: string): RuntimeState =>
    states.get(name) ?? {
      name,
      ownership: 'managed',
      status: 'stopped',
      generation: 0,
      restartCount: 0,
      updatedAt: 0,
    };

  return Object.freeze({
    snapshot,
    all: () => [...states.values()].sort((a, b) => (a.name < b.name ? -1 : 1)),
    generation: (name: string) => generations.get(name),
    intent: (name: string) => intents.get(name),
    nextGeneration: (name: string) => draw(generations, name),
    nextIntent: (name: string) => draw(intents, name),
    set(name: string, generation: number, patch: RuntimeStatePatch) {
      if (generation !== generations.get(name)) return snapshot(name);
      const kept = Object.entries(snapshot(name)).filter(
        ([field]) => !patch.status || !(TRANSIENT_FIELDS as readonly string[]).includes(field),
      );
      const fields = { ...Object.fromEntries(kept), ...patch, name, generation, updatedAt: now() };
      const state = Object.freeze(withoutAbsent(fields)) as RuntimeState;
      states.set(name, state);
      journal(archiveDirectory, state);
      return state;
    },
  });
}

/** For diagnostics only, so a failure to write it never holds up a process. */
function journal(archiveDirectory: string, state: RuntimeState): void {
  const file = join(archiveDirectory, `${state.name}.jsonl`);
  try {
    mkdirSync(archiveDirectory, { recursive: true });
    const lines = readLines(file).slice(1 - JOURNAL_LINES);
    writeFileSync(file, `${[...lines, JSON.stringify(state)].join('\n')}\n`);
  } catch {}
}

const readLines = (file: string): string[] =>
  (optionalBytes(file)?.toString('utf8') ?? '').split(/\r?\n/).filter(Boolean);
