// A window's claim to be the only one that has something made for a card.
import { type Of, record, text } from './schema.ts';

export const NODE_CLAIM = record({
  projectId: text,
  canvasId: text,
  nodeId: text,
  /** One generation of one window. */
  holder: text,
});
export type NodeClaim = Of<typeof NODE_CLAIM>;

/** Without being renewed it ends after this long. Browsers wake a hidden page once a minute at least. */
export const CLAIM_MS = 90_000;
export const CLAIM_RENEWAL_MS = 20_000;
