// Makes whole nodes of any kind, with the data that the store asks of them.

import { type AutoSizeOptions, autoNodeSize } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import {
  DEFAULT_GROUP_SIZE,
  defaultNodeSize,
} from '../../../config/canvas-model/kinds/node-default-sizes.ts';
import type { CanvasNode, Point, Size } from '../../../config/contracts/canvas-document.ts';
import { randomUUID } from '../../../config/contracts/random-uuid.ts';

type Data = Record<string, unknown>;

export interface NewNodeOptions extends AutoSizeOptions {
  id?: string;
}

const DEFAULT_DATA: Readonly<Record<string, () => Data>> = {
  text: () => ({ title: '文本', text: '', status: 'idle' }),
  image: () => ({ status: 'idle', slots: [], currentSlotIndex: 0 }),
  image_edit: () => ({ status: 'idle', slots: [], currentSlotIndex: 0 }),
  video: () => ({ status: 'idle', slots: [], currentSlotIndex: 0 }),
  audio: () => ({ status: 'idle', duration: 0 }),
  audio_edit: () => ({ status: 'idle', duration: 0 }),
  voice_change: () => ({ status: 'idle', duration: 0 }),
  file: () => ({ status: 'missing' }),
  group: () => ({ title: '分组', color: 'ivory', collapsed: false }),
  table: () => ({ columns: ['列 1', '列 2'], rows: [['', '']] }),
  placeholder: () => ({ status: 'generating', progress: 0 }),
  story_timeline: () => ({ view: 'timeline', title: '故事时间线' }),
  story_tension: () => ({ view: 'tension', title: '戏剧张力' }),
  output: () => ({
    title: '母带输出',
    resolution: '1080P',
    fps: 30,
    codec: 'h264',
    exportFormat: 'mp4',
    bitrate: '',
  }),
};

export function newNodeId(): string {
  return randomUUID();
}

export function createCanvasNode(
  type: string,
  position: Point = { x: 0, y: 0 },
  data: Data = {},
  { id = newNodeId() }: NewNodeOptions = {},
): CanvasNode {
  const size: Size = { ...defaultNodeSize(type) };
  return { id, type, position: { ...position }, size, data: { ...DEFAULT_DATA[type]?.(), ...data } };
}

/** The node as it is put on a canvas: as large as its content asks. */
export function newNodeGeometry(
  type: string,
  position?: Point,
  data?: Data,
  options: NewNodeOptions = {},
): CanvasNode {
  const node: CanvasNode = { ...createCanvasNode(type, position, data, options), sizeMode: 'auto' };
  const size = type === 'group' ? DEFAULT_GROUP_SIZE : (autoNodeSize(node, options) ?? node.size);
  return { ...node, size: { ...size } };
}
