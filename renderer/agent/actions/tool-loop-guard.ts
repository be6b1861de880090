// A model that learns nothing new asks for the same thing again and again. Three times it may, among its last twelve calls.
import { isObject, isText } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';

export interface GuardVerdict {
  readonly ok: boolean;
  readonly code?: 'AGENT_LOOP_BLOCKED';
  readonly fingerprint: string;
  readonly scopedFingerprint: string;
}

export interface ToolLoopGuard {
  /** An admitted call counts; a refused one doesn't. */
  check(method: string, params: unknown, loopScope?: string): GuardVerdict;
  /** What these have read may have changed, so they may read it again. */
  noteStateChange(methods: readonly string[]): void;
  /** For a request that goes on after a reload. */
  snapshot(): string[];
  restore(calls: readonly unknown[]): void;
}

const WINDOW = 12;
const REPEATS = 3;
const KEPT = 50;
const MAX_ASKED = 200;

export function createToolLoopGuard(): ToolLoopGuard {
  let calls: string[] = [];
  return Object.freeze({
    check(method: string, params: unknown, loopScope = 'request') {
      const fingerprint = callFingerprint(method, params);
      const scopedFingerprint = `${loopScope}|${fingerprint}`;
      const earlier = calls.slice(-WINDOW).filter((call) => call === scopedFingerprint);
      if (earlier.length >= REPEATS) {
        return { ok: false, code: 'AGENT_LOOP_BLOCKED', fingerprint, scopedFingerprint } as const;
      }
      calls.push(scopedFingerprint);
      return { ok: true, fingerprint, scopedFingerprint };
    },
    noteStateChange(methods: readonly string[]) {
      const begins = methods.map((method) => `${method}:`);
      calls = calls.filter((call) => {
        const fingerprint = call.slice(call.indexOf('|') + 1);
        return !begins.some((begin) => fingerprint.startsWith(begin));
      });
    },
    snapshot: () => [...calls],
    restore(given: readonly unknown[]) {
      calls = given.filter(isText).slice(-KEPT);
    },
  });
}

/** The same for two calls that ask for the same thing, however they write it. It is kept with each step: a long one is digested. */
export function callFingerprint(method: string, params: unknown): string {
  const asked = JSON.stringify(normalForm(params)) ?? '';
  return `${method}:${asked.length > MAX_ASKED ? sha256Hex(asked) : asked}`;
}

function normalForm(value: unknown): unknown {
  if (isText(value)) return normalText(value);
  if (Array.isArray(value)) return value.map(normalForm);
  if (!isObject(value)) return value;
  const members = Object.entries(value).sort(([one], [other]) => one.localeCompare(other));
  return Object.fromEntries(members.map(([name, member]) => [name, normalForm(member)]));
}

const normalText = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[\s\p{P}\p{S}]+/gu, ' ')
    .trim()
    .replaceAll(/(?<!\d)(\d+) *(?:seconds?|sec|s|秒)\b/g, '$1s');
