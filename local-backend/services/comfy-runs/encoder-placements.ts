// Reads from ComfyUI's log on which devices it has put the text encoders of a run.
import {
  type ComfyPromptGraph,
  classOf,
  isComfyConnection,
} from '../../../config/contracts/comfy/prompt-graph.ts';
import type { RuntimeOutput } from '../../runtime/runtime-supervisor.ts';

export interface EncoderPlacement {
  loaderNodeId: string;
  loadDevice: string;
  offloadDevice: string;
  currentDevice: string;
  observedAt: number;
  pid: number;
  generation: number;
  scope: 'encoder-load-log';
}

const MAX_PLACEMENTS = 8;
const MAX_PENDING = 8192;
const LINE = /CLIP\/text encoder model load device: ([\w:]+), offload device: ([\w:]+), current: ([\w:]+)/i;
/**
 * Stricter than the capture in LINE: cpu and cuda:0 pass, while cpu:0 and cuda: do not.
 */
const DEVICE = /^(?:cpu|mps|(?:cuda|xpu|privateuseone)(?::\d+)?)$/;
const ENCODER = /clip|text.*encode/i;
export const ENCODER_LOADER = /cliploader|textencoder.*load|load.*textencoder/i;

/** Answers all placements when a line has told of one. */
export function createEncoderWatch(graph: ComfyPromptGraph) {
  // Both variables live as long as the watch: the unfinished last line, and the latest placement
  // of each loader. A watch therefore belongs to one graph.
  let pending = '';
  let placements: EncoderPlacement[] = [];

  return (
    activeNode: string,
    { text, at, pid, generation }: RuntimeOutput,
  ): EncoderPlacement[] | undefined => {
    // Drops the half line too, so that it is not joined with output that comes after another node
    // has run.
    if (!ENCODER.test(classOf(graph[activeNode]))) {
      pending = '';
      return undefined;
    }
    // Output may break off in the middle of a line, so the rest waits for the next piece. When too
    // much has gathered, the oldest characters go.
    const lines = (pending + text).slice(-MAX_PENDING).split(/\r?\n/);
    pending = lines.pop() ?? '';
    const loaders = loadersBefore(graph, activeNode);
    const [loaderNodeId, ...others] = loaders;
    // The log line does not name a loader. It can be assigned only if exactly one loader leads to
    // the active node, so with none or several the lines are passed over.
    if (loaderNodeId === undefined || others.length > 0) return undefined;
    let hasNews = false;
    for (const line of lines) {
      const devices =
        LINE.exec(line)
          ?.slice(1)
          .map((device) => device.toLowerCase()) ?? [];
      const [loadDevice, offloadDevice, currentDevice] = devices;
      if (!loadDevice || !offloadDevice || !currentDevice || !devices.every((each) => DEVICE.test(each)))
        continue;
      const placement = { loaderNodeId, loadDevice, offloadDevice, currentDevice };
      // A new placement replaces the loader's earlier one and moves to the end, so the limit drops
      // those updated longest ago.
      placements = [
        ...placements.filter((known) => known.loaderNodeId !== loaderNodeId),
        { ...placement, observedAt: at, pid, generation, scope: 'encoder-load-log' as const },
      ].slice(-MAX_PLACEMENTS);
      hasNews = true;
    }
    return hasNews ? placements : undefined;
  };
}

/** Behind a loader there is nothing to look for. */
function loadersBefore(graph: ComfyPromptGraph, start: string): string[] {
  // Keeps shared sources from being counted twice, and a cycle from running forever.
  const seen = new Set<string>();
  const ahead = [start];
  const loaders: string[] = [];
  while (ahead.length > 0) {
    const id = ahead.pop() as string;
    const node = Object.hasOwn(graph, id) ? graph[id] : undefined;
    if (!node || seen.has(id)) continue;
    seen.add(id);
    // The start node is tested as well, so an active loader counts as its own loader.
    if (ENCODER_LOADER.test(node.class_type)) loaders.push(id);
    else
      ahead.push(
        ...Object.values(node.inputs)
          .filter(isComfyConnection)
          .map(([source]) => String(source)),
      );
  }
  return loaders;
}
