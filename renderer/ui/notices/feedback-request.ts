export interface FeedbackRequest {
  category: string;
  source: string;
  reason: string;
}

export const OPEN_FEEDBACK_EVENT = 'quillion:open-feedback';

/** Where something went wrong one can put it into words. */
export function reportProblem(about: { source: string; reason: string; status?: string }): void {
  const detail = { category: 'problem', ...about };
  window.dispatchEvent(new CustomEvent(OPEN_FEEDBACK_EVENT, { detail }));
}
