// What a ComfyUI workflow makes, told by the nodes that hand out its results.
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';

/** What is saved decides before what is only shown. */
const RESULTS = [/save|export|combine/i, /preview/i];
/** A film may bring single frames along, and a 3D model pictures of itself. */
const KINDS: readonly [CloudMediaKind, RegExp][] = [
  ['3d', /glb|3d|mesh/i],
  ['video', /video|webm|animated/i],
  ['audio', /audio|music|speech/i],
  ['image', /image/i],
];

export function workflowMediaKind(nodeTypes: readonly string[]): CloudMediaKind | undefined {
  for (const result of RESULTS) {
    const types = nodeTypes.filter((type) => result.test(type));
    const kind = KINDS.find(([, pattern]) => types.some((type) => pattern.test(type)));
    if (kind) return kind[0];
  }
  return undefined;
}
