/*
 * Offers the choice between canvas, timeline and tension as soon as the document holds something
 * of a story.
 */
import { clipEditorState } from '../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { useFromCanvas } from '../../canvas-view/cards/use-canvas-document.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import type { StoryView } from '../stage/story-view-preference.ts';

const VIEWS: readonly { value: StoryView; label: string }[] = [
  { value: 'canvas', label: '画布' },
  { value: 'timeline', label: '时间线' },
  { value: 'tension', label: '张力' },
];

/**
 * A clip, a node type starting with `story_`, or clip editor state on a node of another type is
 * enough; the search ends at the first hit.
 */
const tellsStory = ({ nodes }: CanvasDocument): boolean =>
  nodes.some((node) => node.type === 'clip' || node.type.startsWith('story_') || clipEditorState(node));

export interface StoryViewSwitchProps {
  canvas: CanvasStore;
  view: StoryView;
  onView: (view: StoryView) => void;
}

/** Who makes no film never sees it. */
export function StoryViewSwitch({ canvas, view, onView }: StoryViewSwitchProps) {
  const isStory = useFromCanvas(canvas, tellsStory);
  // In another view the switch stays even after the last story node is gone, since it is the way
  // back to the canvas.
  if (!isStory && view === 'canvas') return null;
  return (
    <SegmentedChoice
      label="查看方式"
      value={view}
      items={VIEWS}
      actionId="shell.story-view"
      onChange={onView}
    />
  );
}
