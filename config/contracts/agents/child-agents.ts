// How long what an agent says to helpers of its own may be, and how long it waits for them.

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
