/*
 * Describes cards that hold writing: the current kind, and an older one that can still be opened.
 * Both take their words and their size through the same two functions, so a card is measured by
 * the very text it gives as readable. Only the first has a catalog entry, ports and a check of its
 * data.
 */
import type { Size } from '../../contracts/canvas-document.ts';
import { isText, isTextUpTo } from '../../contracts/json-values.ts';
import type { NodeData } from '../../contracts/node-data/node-data.ts';
import { type AutoSizeOptions, NODE_WIDTH, type NodeKind, port } from './node-kind.ts';
import { textCardSize } from './text-measure.ts';

export const MAX_TEXT_LENGTH = 1_000_000;

const DEFAULT_SIZE: Size = { width: NODE_WIDTH, height: 300 };

export const textKind: NodeKind = {
  id: 'text',
  catalog: { label: '文本', category: 'content', createsAsset: true },
  newData: () => ({ title: '文本', text: '', status: 'idle' }),
  isValidData: (data) => isText(data.title) && isTextUpTo(data.text, MAX_TEXT_LENGTH),
  size: DEFAULT_SIZE,
  autoSize: writtenSize,
  ports: { inputs: [port('input', '素材', 'asset')], outputs: [port('output', '文本', 'script')] },
  isFreeOfMedia: true,
  isWrittenInPlace: true,
  readable: (data) => ({ text: writtenText(data), notes: data.annotations?.length ?? 0 }),
};

/** What earlier versions kept of a script; it opens as a text. */
export const scriptKind: NodeKind = {
  id: 'script',
  size: DEFAULT_SIZE,
  autoSize: writtenSize,
  text: ['rawScript', 'sceneSummary'],
  isWrittenInPlace: true,
  readable: (data) => ({ text: writtenText(data) }),
};

/**
 * An empty text counts as absent, so text '' with rawScript 'A' reads as 'A'.
 */
const writtenText = ({ text, rawScript }: NodeData): string => text || rawScript || '';

function writtenSize(data: NodeData, { contentHeight }: AutoSizeOptions): Size {
  const written = writtenText(data);
  if (written === '') return { width: NODE_WIDTH, height: data.status === 'generating' ? 260 : 300 };
  const content = contentHeight ?? data.displayContentHeight;
  // A height of 0 or less counts as not measured and leads on to the estimate. A measured 90.2
  // becomes 91 and then 140; 900 becomes 720.
  if (content !== undefined && content > 0) {
    return { width: NODE_WIDTH, height: Math.max(140, Math.min(720, Math.ceil(content))) };
  }
  return textCardSize(written, NODE_WIDTH, 140, 720);
}
