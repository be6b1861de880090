// What ComfyUI tells of some of its nodes. With thousands of models, what it tells of all is up to a hundred megabytes long.
import type { NodeCatalogue } from '../../config/contracts/comfy/comfy-input-constraints.ts';
import { objectOf } from '../../config/contracts/json-values.ts';

const ALL = '/object_info';
/** More are quicker asked for at once. */
const MOST_ASKED = 150;
const AT_A_TIME = 8;

/** A type that ComfyUI doesn't have is missing in the answer. `ask` answers the JSON of a path. */
export async function readNodeDefinitions(
  ask: (path: string) => Promise<unknown>,
  types: Iterable<string>,
): Promise<NodeCatalogue> {
  const wanted = [...new Set(types)];
  const whole = async () => objectOf(await ask(ALL));
  if (wanted.length > MOST_ASKED || wanted.some((type) => /^$|^\.|[/\\]/.test(type))) return whole();
  const found: [string, unknown][] = [];
  const left = wanted.values();
  const readOn = async () => {
    for (const type of left) {
      const answer = objectOf(await ask(`${ALL}/${encodeURIComponent(type)}`));
      if (Object.hasOwn(answer, type)) found.push([type, answer[type]]);
    }
  };
  try {
    await Promise.all(Array.from({ length: AT_A_TIME }, readOn));
  } catch {
    // Some servers between here and ComfyUI know its main routes only. One that doesn't answer fails once more.
    return whole();
  }
  return Object.fromEntries(found);
}
