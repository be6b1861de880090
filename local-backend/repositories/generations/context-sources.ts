// What else a generation depends on when the texts that are connected to its node go into it: those texts, the groups they
// come through, and the groups around the node.

import {
  readCanvasNodeText,
  resolveConnectedInputSources,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { SourceOptions } from './source-state.ts';

export function withContextTextSources<Options extends SourceOptions>(
  document: CanvasDocument,
  sourceNodeId: string,
  options: Options,
): Options {
  const byId = new Map(document.nodes.map((node) => [node.id, node]));
  const parentOf = (id: string) => byId.get(id)?.parentId || undefined;
  const sources = new Set(options.sourceNodeIds);
  const groups = new Set<string>();
  for (const { node, edge } of resolveConnectedInputSources(document, sourceNodeId)) {
    if (edge.targetPortId === 'in_source_frame') continue;
    if (readCanvasNodeText(node) !== '') sources.add(node.id);
    if (byId.get(edge.sourceNodeId)?.type !== 'group') continue;
    groups.add(edge.sourceNodeId);
    for (let id = parentOf(node.id); id !== undefined && !groups.has(id); id = parentOf(id)) groups.add(id);
  }
  for (const id of groups) sources.add(id);
  const around = new Set<string>();
  for (let id = parentOf(sourceNodeId); id !== undefined && !around.has(id); id = parentOf(id))
    around.add(id);
  return { ...options, sourceNodeIds: [...sources, ...around], membershipGroupIds: [...groups] };
}
