// What a card comes to on a phone: its words, its results, and the picture that stands for it.
import { isNonEmptyText, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';

export interface MobileNodeSlot {
  id: string;
  round: number;
  status: string;
  assetId?: string;
  url?: string;
  prompt?: string;
  error?: string;
}

interface Read {
  type: string;
  data: object;
}

const WRITTEN = ['prompt', 'text', 'content', 'script', 'body', 'markdown', 'description', 'note'];
const EVEN_EMPTY = ['prompt', 'text', 'content', 'script'];
const ADDRESSES = ['previewImageUrl', 'thumbnailUrl', 'imageUrl', 'videoUrl', 'audioUrl', 'url'];
const SHOWABLE = /^(?:https?:|data:|blob:|\/files\/|\/api\/)/;

/** The field that holds what the user writes in the node. */
export function mobileNodeTextField(node: Read): { field: string; value: string } {
  const data = objectOf(node.data);
  const field =
    WRITTEN.find((name) => isNonEmptyText(data[name])) ??
    EVEN_EMPTY.find((name) => typeof data[name] === 'string') ??
    (node.type === 'text' || node.type === 'audio' ? 'text' : 'prompt');
  return { field, value: textOf(data[field]) };
}

export const mobileNodeSlots = ({ data }: Read): MobileNodeSlot[] =>
  listOf(objectOf(data).slots)
    .map(objectOf)
    .map((slot, index) => ({
      id: textOf(slot.id) || `slot-${index}`,
      round: Number(slot.round) || index + 1,
      status: textOf(slot.status) || 'idle',
      ...Object.fromEntries(
        ['assetId', 'url', 'prompt', 'error'].flatMap((name) =>
          typeof slot[name] === 'string' ? [[name, slot[name]]] : [],
        ),
      ),
    }));

export function mobileNodeMediaKind(node: Read): 'image' | 'video' | 'audio' | 'none' {
  const kind = (['image', 'video', 'audio'] as const).find((each) => each === node.type);
  if (kind) return kind;
  const data = objectOf(node.data);
  if (isNonEmptyText(data.videoUrl)) return 'video';
  if (isNonEmptyText(data.audioUrl)) return 'audio';
  return isNonEmptyText(data.previewImageUrl) ? 'image' : 'none';
}

export function mobileNodePreviewUrl(node: Read): string {
  const slots = mobileNodeSlots(node);
  const data = objectOf(node.data);
  const current = slots[Number(data.currentSlotIndex)] ?? slots[0];
  const candidates = [current?.url, ...ADDRESSES.map((name) => data[name])];
  return candidates.map(textOf).find((address) => SHOWABLE.test(address)) ?? '';
}
