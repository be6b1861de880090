/** The stage puts the media of cards onto the timeline of the clip editor. Whoever takes them prevents the event's default. */
export const ADD_TO_CLIP_EVENT = 'canvas:add-to-clip-node';

export interface AddedToClip {
  readonly nodeIds: readonly string[];
  /** In seconds: a part of a single one. */
  readonly trim?: unknown;
}

export const addToClip = (...nodeIds: string[]): boolean =>
  window.dispatchEvent(
    new CustomEvent<AddedToClip>(ADD_TO_CLIP_EVENT, { cancelable: true, detail: { nodeIds } }),
  );
