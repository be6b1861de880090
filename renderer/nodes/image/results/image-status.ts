import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';

const UNDER_WAY = ['queued', 'generating', 'error'];

/** How a picture is doing: its node and the result that it shows may say different things. */
export function imageNodeStatus(data: Readonly<Record<string, unknown>>): string {
  const slot = objectOf(listOf(data.slots)[Number(data.currentSlotIndex) || 0]);
  const told = UNDER_WAY.find((status) => data.status === status || slot.status === status);
  if (told) return told;
  return data.status === 'ready' && slot.status === 'ready' ? 'ready' : 'idle';
}
