/** The shell shows the review of this card in place of the canvas. */
export const OPEN_STORY_REVIEW_EVENT = 'fabrio:open-story-review';

export const openStoryReviewNode = (view: 'timeline' | 'tension', nodeId: string): boolean =>
  window.dispatchEvent(new CustomEvent(OPEN_STORY_REVIEW_EVENT, { detail: { view, nodeId } }));
