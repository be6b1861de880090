/*
 * Checks the story review stored in a canvas document and answers with an empty list or a single
 * message. The checks go from the outer fields to the tension points and then to the analysis, and
 * each relies on those before it. The analysis is not trusted as stored: it is built again from
 * the points and compared with what the document holds.
 */
import { isFiniteNumber, isObject } from '../../config/contracts/json-values.ts';
import { buildTensionArc, isValidTensionPoint } from './tension-arc.ts';

const MAX_POINTS = 500;
const MAX_WARNINGS = 200;

/** The first fault of the document's story review; its stored analysis must follow from its points. */
export function storyReviewIssues({ storyReview: review }: { storyReview?: unknown }): string[] {
  // A document without a review is valid; the checks below are for one that has it.
  if (review === undefined) return [];
  if (
    !isObject(review) ||
    review.schema !== 'story-review.v1' ||
    !Number.isSafeInteger(review.revision) ||
    (review.revision as number) < 1 ||
    (review.timelineAuthority !== 'canvas' && review.timelineAuthority !== 'clip-studio') ||
    !isFiniteNumber(review.updatedAt) ||
    review.updatedAt < 0
  ) {
    return ['storyReview 元数据无效'];
  }
  const arc = review.tensionArc;
  if (
    !isObject(arc) ||
    arc.schema !== 'dramatic-tension-arc.v1' ||
    !Array.isArray(arc.points) ||
    arc.points.length < 1 ||
    arc.points.length > MAX_POINTS ||
    !arc.points.every(isValidTensionPoint) ||
    !Array.isArray(arc.warnings) ||
    arc.warnings.length > MAX_WARNINGS
  ) {
    return ['storyReview 张力曲线无效'];
  }
  const shotIds = arc.points.map(({ shotId }) => shotId);
  // A set drops repeated ids: three points with the ids a, b and a leave a set of two, and 2 < 3
  // reports the fault.
  if (new Set(shotIds).size < shotIds.length) return ['storyReview Shot 身份重复'];
  try {
    // The points serve both as the order of the shots and as their values. If they cannot be built
    // into an arc, the throw is answered with the same message as a malformed curve.
    const built = buildTensionArc(shotIds, arc.points);
    const isCurrent =
      built.maxIntensity === arc.maxIntensity &&
      built.climaxShotId === arc.climaxShotId &&
      JSON.stringify(built.warnings) === JSON.stringify(arc.warnings);
    // The warnings were compared as JSON text, so another order of them, or of the members within
    // one, also counts as outdated.
    return isCurrent ? [] : ['storyReview 派生分析结果已过期'];
  } catch {
    return ['storyReview 张力曲线无效'];
  }
}
