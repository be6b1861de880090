// A script is cut into its shots, and each becomes a clip of the canvas.
import type { CanvasDocument, CanvasEdge, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { nodesById } from '../document/document-index.ts';
import { readScriptNodeBody } from '../document/legacy-script.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { placedNode } from '../geometry/node-place.ts';
import { findPositionBeside, rectsInMode } from '../geometry/node-placement.ts';
import { resolveNodePorts } from '../links/node-ports.ts';

export interface Shot {
  index: number;
  text: string;
  startSec?: number;
  endSec?: number;
}

const HEADER = /【镜头\s*(\d+)([^】]*)】/;
const RANGE = /(\d+):(\d+)\s*[-–—~至]+\s*(\d+):(\d+)/;
const CLIP_SIZE = { width: 440, height: 600 };
const CLIP_SECONDS = 5;
const CLIPS_PER_COLUMN = 5;
const GAP = { across: 80, down: 120 };
const MAX_TITLE = 24;

export function parseShotScript(text: string): Shot[] {
  if (!HEADER.test(text)) {
    return text
      .split(/\n\s*\n/)
      .map((paragraph) => paragraph.trim())
      .filter((paragraph) => paragraph !== '')
      .map((paragraph, at) => ({ index: at + 1, text: paragraph }));
  }
  return text.split(/(?=【镜头\s*\d)/).flatMap((piece) => {
    const header = HEADER.exec(piece);
    if (!header) return [];
    const times = RANGE.exec(header[2]!)?.slice(1).map(Number);
    return {
      index: Number(header[1]),
      text: piece.replace(HEADER, '').trim(),
      ...(times && { startSec: times[0]! * 60 + times[1]!, endSec: times[2]! * 60 + times[3]! }),
    };
  });
}

/** The text of a node that can be cut into shots; empty for any other. */
export function shotScriptOf(node: CanvasNode): string {
  const written = dataOf(node).text ?? '';
  return readScriptNodeBody(node) ?? (node.type === 'text' && HEADER.test(written) ? written : '');
}

/** A column of clips beside the script, each linked from it. The same document when there is nothing to cut. */
export function splitScriptIntoClips(document: CanvasDocument, scriptId: string): CanvasDocument {
  const script = nodesById(document).get(scriptId);
  const shots = script ? parseShotScript(shotScriptOf(script)) : [];
  if (!script || shots.length === 0) return document;
  const mode = canvasModeOf(document);
  const { x, y } = nodePosition(script, mode);
  const { width, height } = nodeBoxSize(script, mode);
  const before = document.nodes.filter(({ type }) => type === 'clip').length;
  const column = Math.floor(before / CLIPS_PER_COLUMN) + 1;
  // A clip may be higher than its script, and others may stand where the column would begin.
  const step = Math.max(height, CLIP_SIZE.height) + GAP.down;
  const whole = { width: CLIP_SIZE.width, height: shots.length * step };
  const wanted = { x: x + (width + GAP.across) * column, y };
  const top = findPositionBeside(wanted, whole, rectsInMode(document, mode));
  const clips = shots.map((shot, at) => {
    const position = { x: top.x, y: top.y + at * step };
    return clipOf(shot, before + at + 1, at, placedAt(position, mode));
  });
  const output = portOf(script, 'outputs');
  const edges = clips.flatMap((clip, at): CanvasEdge[] => {
    const input = portOf(clip, 'inputs');
    if (!output || !input) return [];
    return [
      {
        id: `edge_${script.id}_${clip.id}_${at}`,
        sourceNodeId: script.id,
        sourcePortId: output,
        targetNodeId: clip.id,
        targetPortId: input,
        dataType: 'script',
        type: 'script_link',
        semanticType: 'derivation',
        animated: true,
      } as CanvasEdge,
    ];
  });
  return {
    ...document,
    nodes: [...document.nodes, ...clips],
    edges: [...document.edges, ...edges],
    lastModified: Date.now(),
  };
}

const placedAt =
  (position: Point, mode: 'freeform' | 'workflow') =>
  (node: CanvasNode): CanvasNode =>
    placedNode(node, mode, { position });

function clipOf(shot: Shot, number: number, at: number, place: (node: CanvasNode) => CanvasNode): CanvasNode {
  const { startSec = (number - 1) * CLIP_SECONDS, endSec, text } = shot;
  const isTimed = shot.startSec !== undefined && endSec !== undefined && endSec > startSec;
  const duration = isTimed ? endSec - startSec : CLIP_SECONDS;
  const endTime = startSec + duration;
  const random = (below: number) => Math.floor(Math.random() * below);
  return place({
    id: `clip_${Date.now()}_${random(10_000)}_${at}`,
    type: 'clip',
    position: { x: 0, y: 0 },
    size: CLIP_SIZE,
    zIndex: 2,
    data: {
      clipIndex: number,
      startTime: startSec,
      endTime,
      duration,
      clipTitle: `镜头 ${shot.index}: ${text.split('\n', 1)[0]!.slice(0, MAX_TITLE) || '时序分段'}`,
      extensionMode: number === 1 ? 't2v_base' : 'continuation',
      cameraMotion: '智能运镜 (Smooth Pan)',
      prompt: text || `[${startSec}s - ${endTime}s] Cinematic scene progression.`,
      negativePrompt: 'blurry, low quality, distorted, watermark',
      ratio: '16:9',
      resolution: '2K',
      status: 'idle',
      progress: 0,
      seed: random(999_999),
      enableAudio: true,
      denoise: 0.92,
    },
  });
}

const portOf = (node: CanvasNode, side: 'inputs' | 'outputs'): string | undefined =>
  resolveNodePorts(node)[side].find(({ dataType }) => dataType === 'script')?.id;
