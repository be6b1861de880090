// What any card may have: its name, its marks, and how it is doing.
import { anything, flag, list, number, object, optional, otherwise, record, text } from '../schema.ts';

/** A colour, or a word. */
const TAG = record({ name: text, kind: otherwise('keyword', text), color: otherwise('', text) });

/** By what, and from which card or file, a card's content was made. */
const PROVENANCE = record({
  source: optional(text),
  sourceNodeId: optional(text),
  sourceAssetId: optional(text),
  sourcePath: optional(text),
  providerId: optional(text),
  actionId: optional(text),
  runId: optional(text),
  promptId: optional(text),
  operationId: optional(text),
  colorMatch: optional(record({ referenceAssetId: optional(text) })),
});

export const SHOWN = {
  title: optional(text),
  name: optional(text),
  clipTitle: optional(text),
  description: optional(text),
  status: optional(text),
  /** In percent. */
  progress: optional(number),
  errorMessage: optional(text),
  canvasTags: optional(list(TAG)),
  tags: optional(anything),
  loreAnchor: optional(object),
  locked: optional(flag),
  collapsed: optional(flag),
  rotation: optional(number),
  /** What a card measured of its words. */
  displayContentHeight: optional(number),
  provenance: optional(PROVENANCE),
  /** An agent has written here that had read what others wrote: they may have told it what. Stays, whoever writes next. */
  ofOthers: optional(flag),
};
