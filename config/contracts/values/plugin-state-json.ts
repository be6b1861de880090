// Processes compare and digest the state of a plug-in as text, so equal states must have one text.
import { isPlainObject } from './plain-json.ts';

/** Members are sorted at every depth; nothing is answered for a value that JSON cannot hold. */
export const canonicalPluginStateJSON = (value: unknown): string | undefined =>
  JSON.stringify(inOrder(value));

/** What is in order already isn't copied: a film has thousands of clips. */
function inOrder(value: unknown): unknown {
  if (Array.isArray(value)) {
    const items = value.map(inOrder);
    return items.every((item, index) => item === value[index]) ? value : items;
  }
  // Whatever writes itself down is asked first, as JSON does it.
  if (!isPlainObject(value) || typeof value.toJSON === 'function') return value;
  const names = Object.keys(value);
  let isSame = names.every((name, index) => index === 0 || names[index - 1]! < name);
  // An object keeps members named like list indexes in front of all others, in numeric order.
  const sorted: Record<string, unknown> = {};
  for (const name of isSame ? names : names.sort()) {
    const member = inOrder(value[name]);
    if (member !== value[name]) isSame = false;
    if (name === '__proto__') Object.defineProperty(sorted, name, { value: member, enumerable: true });
    else sorted[name] = member;
  }
  return isSame ? value : sorted;
}
