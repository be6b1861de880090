import * as s from '../schema.ts';

const word = s.otherwise('', s.text);
const text = s.optional(s.text);

/** An input of the graph that a connected node fills. */
export const SOURCE_BINDING = s.record({
  sourceNodeId: word,
  node_id: word,
  parameter: word,
  kind: word,
  role: text,
  /** What the input takes by the review of a product, where ComfyUI doesn't say it. */
  reviewedUploadKind: text,
});
export type ComfySourceBinding = s.Of<typeof SOURCE_BINDING>;
