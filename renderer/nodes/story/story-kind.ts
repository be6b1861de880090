/*
 * Ties both story review types to one card component, which tells them apart by their data.
 */
import { ChartSpline } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { StoryReviewCanvasNode } from './story-review-card.tsx';

export const storyKindView: NodeKindView = {
  kinds: ['story_tension', 'story_timeline'],
  icon: ChartSpline,
  Card: StoryReviewCanvasNode,
};
