import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';

/** Some models can't help saying a word before or after it. */
export function jsonObjectIn(reply: string): JsonObject | undefined {
  const inner = reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1);
  return parseWholeJsonObject(reply) ?? parseWholeJsonObject(inner) ?? undefined;
}
