// A shipped workflow can't know which models a person has. "checkpoints/*" asks for any file of that folder.

import { type ComfyPromptGraph, classOf } from './prompt-graph.ts';

export const isAnyModelFile = (name: unknown): name is string =>
  typeof name === 'string' && /^[\w-]+\/\*$/.test(name);

/** The inputs of a graph that ask for one. */
export const openModelInputs = (graph: ComfyPromptGraph) =>
  Object.entries(graph).flatMap(([node_id, node]) =>
    Object.entries(node.inputs)
      .filter(([, value]) => isAnyModelFile(value))
      .map(([parameter, value]) => ({ node_id, parameter, class_type: classOf(node), value })),
  );

/** Models of films, sounds and 3D objects lie in the same folder. Their names mostly tell. */
const OF_OTHER_MEDIA =
  /video|[it]2v|svd|ltx|wan[-_. ]?2|mochi|cosmos|audio|music|ace[-_ ]?step|hunyuan[-_ ]?3d|zero123|sv3d/i;

export const makesPictures = (modelFile: string): boolean => !OF_OTHER_MEDIA.test(modelFile);
