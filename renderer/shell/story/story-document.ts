// How the reviews of a story are written: on the newest state of the canvas, each change as one step that can be undone.

import { withNewestMedia } from '../../../config/canvas-model/story/newest-media.ts';
import {
  authoritativeShots,
  buildStoryTimelineProjection,
  type TimelineAuthority,
} from '../../../config/canvas-model/story/story-timeline.ts';
import {
  alignStoryTimingToAuthority,
  applyStoryTimelineEdits,
  type StoryTimelineEdit,
} from '../../../config/canvas-model/story/story-timeline-edits.ts';
import { buildTensionArc, MAX_SHOTS } from '../../../config/canvas-model/story/tension-arc.ts';
import {
  defaultTensionPoint,
  type TensionReviewInputs,
  tensionReviewText,
} from '../../../config/canvas-model/story/tension-review.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { StoryReview, TensionPoint } from '../../../config/contracts/story-vocabulary.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { showAlert } from '../../ui/notices/alerts.ts';

/**
 * A document without a review yet goes by the canvas.
 */
export const authorityOf = ({ storyReview }: CanvasDocument): TimelineAuthority =>
  storyReview?.timelineAuthority ?? 'canvas';

/**
 * A refused save shows an alert and answers false. The two save methods reject instead when there
 * are no shots to save, so callers have to handle both.
 */
export interface StoryDocument {
  edit(edit: StoryTimelineEdit, summary: string): Promise<boolean>;
  align(): Promise<boolean>;
  /** The clip editor takes what the cards of its clips show now. */
  renew(): Promise<boolean>;
  saveTimelineAuthority(
    authority: TimelineAuthority,
    points: ReadonlyMap<string, TensionPoint>,
  ): Promise<boolean>;
  saveTensionReview(
    inputs: Pick<TensionReviewInputs, 'items' | 'inputNodeIds'>,
    points: ReadonlyMap<string, TensionPoint>,
    tensionNodeId?: string,
  ): Promise<boolean>;
}

export function createStoryDocument(canvas: CanvasStore): StoryDocument {
  // The one way out for all five methods. Lock and status are checked on the canvas as it is now,
  // not on the document passed in.
  async function handleCommitStoryDocument(
    document: CanvasDocument,
    action: string,
    summary: string,
  ): Promise<boolean> {
    // The alert isn't waited for, so the caller has its false at once and not after somebody
    // closes the notice.
    const refuse = (reason: Parameters<typeof showAlert>[0]) => {
      void showAlert(reason);
      return false;
    };
    if (canvas.getDocument().canvasLocked) return refuse('画布编辑已锁定；未保存故事审阅。');
    const { status } = canvas.getState();
    if (status === 'booting' || status === 'unavailable')
      return refuse('项目保存服务不可用；未保存故事审阅。');
    const payload = { storyReviewRevision: document.storyReview?.revision };
    try {
      // The await matters: returning the bare promise would let a rejected commit slip past the
      // catch, and the caller would get an exception in place of an alert and false.
      return await canvas.commitCanonicalDocument(document, { action, summary, payload });
    } catch (error) {
      return refuse(failureOf(error));
    }
  }

  function reviewed(
    document: CanvasDocument,
    timelineAuthority: TimelineAuthority,
    tensionArc: StoryReview['tensionArc'],
  ): CanvasDocument {
    const updatedAt = Date.now();
    // The first review gets revision 1. lastModified grows even if the clock has gone back: with
    // 1000 stored and a clock at 900 it becomes 1001, with a clock at 5000 it becomes 5000.
    // updatedAt is the plain clock time.
    const revision = (document.storyReview?.revision ?? 0) + 1;
    return {
      ...document,
      storyReview: { schema: 'story-review.v1', revision, timelineAuthority, tensionArc, updatedAt },
      lastModified: Math.max((document.lastModified ?? 0) + 1, updatedAt),
    };
  }

  return Object.freeze({
    async edit(edit: StoryTimelineEdit, summary: string) {
      const document = canvas.getDocument();
      const next = applyStoryTimelineEdits(document, authorityOf(document), [edit]);
      return handleCommitStoryDocument(next, 'story.timeline.edit', summary);
    },
    async align() {
      const document = canvas.getDocument();
      const next = alignStoryTimingToAuthority(document, authorityOf(document));
      return handleCommitStoryDocument(next, 'story.timeline.align', '对齐故事时间线');
    },
    async renew() {
      const document = canvas.getDocument();
      // Each node is looked up against the document as it was read, so the outcome for one node
      // doesn't depend on those renewed before it.
      const nodes = document.nodes.map((node) => withNewestMedia(document, node));
      const next = {
        ...document,
        nodes,
        lastModified: Math.max((document.lastModified ?? 0) + 1, Date.now()),
      };
      return handleCommitStoryDocument(next, 'story.media.renew', '剪辑台换成镜头的新内容');
    },
    async saveTimelineAuthority(authority, points) {
      const document = canvas.getDocument();
      // The shots are taken by the authority being chosen, not by the one stored so far. Without
      // any, this throws before anything is committed.
      const shots = authoritativeShots(buildStoryTimelineProjection(document), authority);
      if (shots.length === 0) throw new Error('story_without_shots');
      // Which of the two counts is a matter of all shots, however many of them a review keeps.
      const arc = arcOf(shots.slice(0, MAX_SHOTS), points);
      const summary = `选择 ${authority} 作为故事时间线权威`;
      return handleCommitStoryDocument(
        reviewed(document, authority, arc),
        'story.timeline.authority',
        summary,
      );
    },
    async saveTensionReview({ items, inputNodeIds: connected }, points, tensionNodeId) {
      if (items.length === 0) throw new Error('story_review_without_shots');
      const document = canvas.getDocument();
      const arc = arcOf(items, points);
      // Replaces the arc but keeps the authority the document already had.
      const next = reviewed(document, authorityOf(document), arc);
      const outputText = tensionReviewText(items, arc);
      const inputNodeIds = [...connected];
      const { updatedAt } = next.storyReview!;
      // Only a node with both this id and the type 'story_tension' takes the result; without a
      // tensionNodeId none matches and the review alone is saved. Node and review go into the same
      // commit and carry the same updatedAt.
      const nodes = next.nodes.map((node) =>
        node.id === tensionNodeId && node.type === 'story_tension'
          ? { ...node, data: { ...node.data, inputNodeIds, tensionArc: arc, outputText, updatedAt } }
          : node,
      );
      const summary = `保存戏剧张力审阅（${items.length} 段）`;
      return handleCommitStoryDocument({ ...next, nodes }, 'story.tension.review', summary);
    },
  } satisfies StoryDocument);
}

/**
 * Both lists follow the order of the items, so an id and its point share an index. A shot without
 * a point gets the default one, and points for shots that aren't among the items are left out.
 */
const arcOf = (items: readonly { shotId: string }[], points: ReadonlyMap<string, TensionPoint>) =>
  buildTensionArc(
    items.map(({ shotId }) => shotId),
    items.map(({ shotId }) => points.get(shotId) ?? defaultTensionPoint(shotId)),
  );
