/*
 * Describes the node that holds a finished film: its first settings, its one video input and the
 * size it takes once the film's measures are known.
 */
import type { Size } from '../../contracts/canvas-document.ts';
import { mediaSize } from './media-size.ts';
import { NODE_WIDTH, type NodeKind, port } from './node-kind.ts';

const PENDING_SIZE: Size = { width: NODE_WIDTH, height: 420 };
const CONTROLS_HEIGHT = 174;

export const outputKind: NodeKind = {
  id: 'output',
  catalog: { label: '母带输出', category: 'modeling', createsAsset: true, showInAddMenu: false },
  newData: () => ({
    title: '母带输出',
    resolution: '1080P',
    fps: 30,
    codec: 'h264',
    exportFormat: 'mp4',
    bitrate: '',
  }),
  size: PENDING_SIZE,
  autoSize(_, options, node) {
    // A film of 350 × 200 makes the node 350 × 374, leaving room for the controls. Without a film
    // size the pending size stays.
    const film = mediaSize(node, options);
    return film ? { ...film, height: film.height + CONTROLS_HEIGHT } : PENDING_SIZE;
  },
  ports: { inputs: [port('in_video_stream', '成片', 'video')], outputs: [] },
  media: {
    kind: 'video',
    addressField: 'finalVideoUrl',
    readyStatus: 'completed',
    missingStatus: 'failed',
  },
  showsGenerations: true,
};
