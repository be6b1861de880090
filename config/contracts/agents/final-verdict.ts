// With which a request ends: whether it was done, whether that was checked, and which results prove it.
import { hasOnly, isBoolean, isNonBlank } from '../json-values.ts';

export interface AgentFinalVerdict {
  readonly kind: 'final';
  readonly outcome: 'completed' | 'blocked';
  readonly verified: boolean;
  readonly text: string;
  /** Places in the run's list of results. */
  readonly evidenceIndexes: readonly number[];
  readonly acknowledgedFailureIndexes: readonly number[];
}

const places = Object.freeze({ type: 'array', items: Object.freeze({ type: 'integer', minimum: 0 }) });
export const FINAL_VERDICT_MEMBERS = [
  'kind',
  'outcome',
  'verified',
  'text',
  'evidenceIndexes',
  'acknowledgedFailureIndexes',
] as const;

/** Goes to providers as it stands. */
export const AGENT_FINAL_OUTPUT_SCHEMA = Object.freeze({
  type: 'object',
  properties: Object.freeze({
    kind: Object.freeze({ type: 'string', enum: Object.freeze(['final']) }),
    outcome: Object.freeze({ type: 'string', enum: Object.freeze(['completed', 'blocked']) }),
    verified: Object.freeze({ type: 'boolean' }),
    text: Object.freeze({ type: 'string' }),
    evidenceIndexes: places,
    acknowledgedFailureIndexes: places,
  }),
  required: Object.freeze(FINAL_VERDICT_MEMBERS),
  additionalProperties: false,
});

export function isAgentFinalProtocol(value: unknown): value is AgentFinalVerdict {
  if (!hasOnly(value, FINAL_VERDICT_MEMBERS)) return false;
  const { kind, outcome, verified, text, evidenceIndexes, acknowledgedFailureIndexes } = value;
  return (
    kind === 'final' &&
    (outcome === 'completed' || outcome === 'blocked') &&
    isBoolean(verified) &&
    isNonBlank(text) &&
    Array.isArray(evidenceIndexes) &&
    Array.isArray(acknowledgedFailureIndexes)
  );
}
