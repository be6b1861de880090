// Processes compare and digest the state of a plug-in as text, so equal states must have one text.
import { isPlainObject } from './plain-json.ts';

/** Members are sorted at every depth; nothing is answered for a value that JSON cannot hold. */
export function canonicalPluginStateJSON(value: unknown): string | undefined {
  return JSON.stringify(value, (_, member) => (isPlainObject(member) ? sorted(member) : member));
}

// An object keeps members named like list indexes in front of all others, in numeric order.
function sorted(object: Record<string, unknown>): Record<string, unknown> {
  const names = Object.keys(object).sort();
  return Object.fromEntries(names.map((name) => [name, object[name]]));
}
