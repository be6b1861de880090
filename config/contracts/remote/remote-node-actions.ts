// What a paired phone asks a desktop window to do with a node, since the work needs what only a desktop has.
import type { Failure } from '../failure.ts';
import { type Of, object, oneOf, optional, record, textLike } from '../schema.ts';

/** Stands where an event has its project: windows that take such work follow it like one. */
export const REMOTE_NODE_ACTION_CHANNEL = 'desktop-remote-node-actions';
/** Brings the `requestId` of the new job. */
export const REMOTE_NODE_ACTION_EVENT = 'remote.node-action';
/** Room for recorded sound in Base64. */
export const REMOTE_AUDIO_PAYLOAD_LIMIT = 16 * 1024 * 1024;

export const REMOTE_NODE_ACTIONS = Object.freeze([
  'generate',
  'generate-clip',
  'reference-image',
  'image-to-model',
  'promote',
  'add-to-clip',
  'voice-audition',
  'voice-adjustment',
  'voice-library-save',
  'audio-candidate-save',
  'sound-effect-capability',
  'sound-effect-generate',
  'sound-effect-save',
  'video-frame-inputs',
  'video-effect-shot',
  'video-narration',
  'open-node-editor',
  'open-model-storyboard',
  'render-stored-motion',
  'comfy-node-catalog',
  'comfy-node-run',
  'text-document',
  'sound-library-add',
] as const);
/** How the desktop's work ended is unknown: who asks again might pay twice. */
export const UNKNOWN_REMOTE_OUTCOMES: readonly string[] = [
  'remote_action_unanswered',
  'remote_action_outcome_unknown',
  'remote_action_record_gone',
];

export type RemoteNodeAction = (typeof REMOTE_NODE_ACTIONS)[number];

const SCOPE_ID = textLike(/^[A-Za-z0-9][A-Za-z0-9:_-]{0,127}$/);

export const REMOTE_NODE_ACTION_COMMAND = record({
  projectId: SCOPE_ID,
  canvasId: optional(SCOPE_ID),
  nodeId: optional(SCOPE_ID),
  action: oneOf(...REMOTE_NODE_ACTIONS),
  payload: optional(object),
});
export type RemoteNodeActionCommand = Of<typeof REMOTE_NODE_ACTION_COMMAND>;

/** What the phone reads while it waits. */
export type RemoteNodeActionView =
  | { readonly status: 'waiting' | 'running' }
  | { readonly status: 'succeeded'; readonly value?: unknown }
  | { readonly status: 'failed'; readonly error: string; readonly failure?: Failure };

/** A job as the window that claimed it gets it. The lease goes back with the receipt. */
export interface ClaimedNodeAction {
  readonly command: RemoteNodeActionCommand;
  readonly lease: string;
}
