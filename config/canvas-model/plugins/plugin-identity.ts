// Which cards belong to a plug-in.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';

const PREFIX = 'plugin:';

/** Cards of earlier versions had a kind of their own for each editor. */
const FORMER_TYPES: Readonly<Record<string, string>> = {
  'plugin:3d-director-stage': 'director_stage',
  'plugin:clip-studio': 'clip_studio',
  'plugin:comfyui': 'comfyui',
};

export const normalizePluginId = (id: string): string => (id.startsWith(PREFIX) ? id : `${PREFIX}${id}`);

export const barePluginId = (id: string): string => (id.startsWith(PREFIX) ? id.slice(PREFIX.length) : id);

export function nodeMatchesPlugin(node: CanvasNode, pluginId: string): boolean {
  if (node.type !== 'file') {
    return Object.hasOwn(FORMER_TYPES, pluginId) && FORMER_TYPES[pluginId] === node.type;
  }
  const data = dataOf(node);
  return (
    data.model === 'plugin' &&
    normalizePluginId(data.pluginId ?? '') === normalizePluginId(barePluginId(pluginId))
  );
}

/** Answers may overtake each other: an older one must not win. */
export function isCurrentPluginStateReply(
  projectId: string,
  leastRevision: number,
  reply: { projectId?: unknown; revision?: unknown } | null | undefined,
): boolean {
  return (
    reply?.projectId === projectId &&
    Number.isSafeInteger(reply.revision) &&
    Number(reply.revision) >= leastRevision
  );
}
