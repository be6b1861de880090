// The tools by which an agent hands work to helpers of its own, and how long what it says to them may be.
import type { JsonObject } from '../json-values.ts';

export const CHILD_AGENT_LIMITS = Object.freeze({ role: 80, goal: 4000, message: 4000, childId: 100 });
export const CHILD_AGENT_WAIT = Object.freeze({ defaultMs: 60_000, maximumMs: 120_000 });

type Field = keyof typeof CHILD_AGENT_LIMITS;

export function childAgentText(value: unknown, field: Field): string {
  const text = String(value || '').trim();
  if (text === '' || text.length > CHILD_AGENT_LIMITS[field]) throw new Error(`INVALID_PARAMS:${field}`);
  return text;
}

export function childAgentWaitMs(value: unknown): number {
  const wished = value === undefined ? Number.NaN : Number(value);
  const ms = Number.isNaN(wished) ? CHILD_AGENT_WAIT.defaultMs : wished;
  return Math.min(Math.max(ms, 0), CHILD_AGENT_WAIT.maximumMs);
}

export function childAgentInputSchemas() {
  const text = (field: Field) => ({ type: 'string', minLength: 1, maxLength: CHILD_AGENT_LIMITS[field] });
  const closed = (properties: JsonObject, required: readonly string[] = []) => ({
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    additionalProperties: false,
  });
  const childId = text('childId');
  const whole = (minimum: number) => ({ type: 'integer', minimum });
  return {
    delegate: closed({ role: text('role'), goal: text('goal') }, ['role', 'goal']),
    child_status: closed({
      childId: { type: 'string', maxLength: CHILD_AGENT_LIMITS.childId },
      offset: whole(0),
      length: whole(1),
    }),
    child_cancel: closed({ childId }, ['childId']),
    send_message: closed({ childId, message: text('message') }, ['childId', 'message']),
    followup: closed({ childId, goal: text('goal') }, ['childId', 'goal']),
    wait: closed({ childId, timeoutMs: { ...whole(0), maximum: CHILD_AGENT_WAIT.maximumMs } }, ['childId']),
  };
}
