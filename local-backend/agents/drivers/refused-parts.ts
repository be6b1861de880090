// Not every endpoint takes all that a request may hold. What one has refused is left out for it from then on, as long as the server runs.
import { type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import type { HttpTurnPlan } from './provider-driver.ts';

/** Members of a request that only help. */
const OPTIONAL = [
  'response_format',
  'stream_options',
  'reasoning_effort',
  'max_completion_tokens',
  'tool_choice',
] as const;

/** `roles`: one system message at the beginning, and speakers in turn; `system`: none at all. */
export type RequestPart = (typeof OPTIONAL)[number] | 'tools' | 'roles' | 'system';
export type RefusedParts = ReadonlySet<RequestPart>;

/** Statuses that speak of the request itself. Templates that can't be filled count as errors of the server. */
const REFUSALS = [400, 404, 422, 500, 501];
const UNKNOWN_FIELD =
  /(?:unknown|unrecogni[sz]ed|unexpected|unsupported|extra|additional)\S* (?:\w+ )?(?:field|param|propert|argument|input|keyword|key)|extra_forbidden|not permitted/i;
/** Only what says so plainly: whoever has refused one bad tool takes others. */
const TOOLS =
  /(?:not|n't|no endpoints?[^.]*) support[^.]*(?:tool|function)|(?:tool|function)[^.]*(?:not supported|unsupported|not (?:available|enabled))|tool-call-parser/i;
const ROLES =
  /system (?:message|role|prompt)s?\b[^.]*(?:must|only|begin|first|support|allow)|alternat|after role|role '?system|jinja|chat template/i;
/** It knows the member, and wants less of it. */
const TOO_MUCH = /too (?:large|big|many|long)|at most|exceed|maximum|greater than|less than/i;

/** What may be at fault, as it says why it has refused the request. */
export function blamedParts(refusal: string, body: JsonObject, refused: RefusedParts): RequestPart[] {
  const optional = OPTIONAL.filter((part) => part in body);
  const named = TOO_MUCH.test(refusal) ? [] : optional.filter((part) => refusal.includes(part));
  if (named.length > 0) return named;
  if (ROLES.test(refusal) && !refused.has('system')) return [refused.has('roles') ? 'system' : 'roles'];
  if (listOf(body.tools).length > 0 && TOOLS.test(refusal)) return ['tools'];
  return UNKNOWN_FIELD.test(refusal) ? optional : [];
}

export interface RefusalMemory {
  of(plan: HttpTurnPlan): RefusedParts;
  /** Whether the request may be sent again, with less in it. */
  learn(plan: HttpTurnPlan, body: JsonObject, status: number, refusal: string): boolean;
}

export function createRefusalMemory(): RefusalMemory {
  const known = new Map<string, RefusedParts>();
  const keyOf = ({ endpoint, model }: HttpTurnPlan) => JSON.stringify([endpoint, model]);
  const of = (plan: HttpTurnPlan): RefusedParts => known.get(keyOf(plan)) ?? new Set();
  return Object.freeze({
    of,
    learn(plan: HttpTurnPlan, body: JsonObject, status: number, refusal: string) {
      const blamed = REFUSALS.includes(status) ? blamedParts(refusal, body, of(plan)) : [];
      if (blamed.length > 0) known.set(keyOf(plan), new Set([...of(plan), ...blamed]));
      return blamed.length > 0;
    },
  });
}
