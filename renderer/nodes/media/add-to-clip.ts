/** The stage puts the media of a card onto the timeline of the clip editor. Whoever takes it prevents the event's default. */
export const ADD_TO_CLIP_EVENT = 'canvas:add-to-clip-node';

export interface AddedToClip {
  readonly nodeId: string;
  /** In seconds: a part of it. */
  readonly trim?: unknown;
}

export const addToClip = (nodeId: string): boolean =>
  window.dispatchEvent(
    new CustomEvent<AddedToClip>(ADD_TO_CLIP_EVENT, { cancelable: true, detail: { nodeId } }),
  );
