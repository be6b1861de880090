import type { NodeData } from '../../../../config/contracts/node-data/node-data.ts';

const UNDER_WAY = ['queued', 'generating', 'error'];

/** How a picture is doing: its node and the result that it shows may say different things. */
export function imageNodeStatus(data: NodeData): string {
  const shown = data.slots?.[data.currentSlotIndex ?? 0]?.status;
  const told = UNDER_WAY.find((status) => data.status === status || shown === status);
  if (told) return told;
  return data.status === 'ready' && shown === 'ready' ? 'ready' : 'idle';
}
