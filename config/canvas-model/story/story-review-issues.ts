/*
 * Answers with one finding at most, checking from the outside in: the head, the arc with its
 * points, repeated shots, and last whether the analysis is current. For that last step the arc is
 * built again from the stored points and compared with the stored one. If building throws, the arc
 * counts as invalid.
 */
import { type Failure, finding } from '../../contracts/failure.ts';
import { validArcShape, validReviewHead } from './story-review.ts';
import { buildTensionArc, isValidTensionPoint } from './tension-arc.ts';

/** The first fault of the document's story review; its stored analysis must follow from its points. */
export function storyReviewIssues({ storyReview: review }: { storyReview?: unknown }): Failure[] {
  if (review === undefined) return [];
  if (!validReviewHead(review)) return [finding('story_review_head_invalid')];
  const arc = review.tensionArc;
  if (!validArcShape(arc) || !arc.points.every(isValidTensionPoint))
    return [finding('story_review_arc_invalid')];
  const shotIds = arc.points.map(({ shotId }) => shotId);
  if (new Set(shotIds).size < shotIds.length) return [finding('story_review_shot_repeated')];
  try {
    const built = buildTensionArc(shotIds, arc.points);
    // Comparing the warnings as JSON makes their order and the order of their keys count.
    const isCurrent =
      built.maxIntensity === arc.maxIntensity &&
      built.climaxShotId === arc.climaxShotId &&
      JSON.stringify(built.warnings) === JSON.stringify(arc.warnings);
    return isCurrent ? [] : [finding('story_review_out_of_date')];
  } catch {
    return [finding('story_review_arc_invalid')];
  }
}
