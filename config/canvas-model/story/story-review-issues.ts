import { validArcShape, validReviewHead } from './story-review.ts';
import { buildTensionArc, isValidTensionPoint } from './tension-arc.ts';

/** The first fault of the document's story review; its stored analysis must follow from its points. */
export function storyReviewIssues({ storyReview: review }: { storyReview?: unknown }): string[] {
  if (review === undefined) return [];
  if (!validReviewHead(review)) return ['storyReview 元数据无效'];
  const arc = review.tensionArc;
  if (!validArcShape(arc) || !arc.points.every(isValidTensionPoint)) return ['storyReview 张力曲线无效'];
  const shotIds = arc.points.map(({ shotId }) => shotId);
  if (new Set(shotIds).size < shotIds.length) return ['storyReview Shot 身份重复'];
  try {
    const built = buildTensionArc(shotIds, arc.points);
    const isCurrent =
      built.maxIntensity === arc.maxIntensity &&
      built.climaxShotId === arc.climaxShotId &&
      JSON.stringify(built.warnings) === JSON.stringify(arc.warnings);
    return isCurrent ? [] : ['storyReview 派生分析结果已过期'];
  } catch {
    return ['storyReview 张力曲线无效'];
  }
}
