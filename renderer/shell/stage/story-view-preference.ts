/*
 * Remembers for each project which story view was shown and for which node, in state and in
 * localStorage. Stored values are read at the first render and when the project changes; an effect
 * writes each new preference back. Window events steer it too: one sets a timeline or tension view
 * with its node, the other returns to the canvas.
 */
import { useEffect, useState } from 'react';
import { textOf } from '../../../config/contracts/json-values.ts';
import { OPEN_STORY_REVIEW_EVENT } from '../../nodes/story/open-story-review.ts';
import { CANVAS_OPEN_EVENT } from '../projects/canvas-directory.ts';

/**
 * Also the check on what storage returns: a value outside this list is read as 'canvas'.
 */
const STORY_VIEWS = ['canvas', 'timeline', 'tension'] as const;
export type StoryView = (typeof STORY_VIEWS)[number];

interface StoryPreference {
  projectId: string;
  storyView: StoryView;
  storyReviewNodeId?: string;
}

const viewKey = (projectId: string) => `quillion.story-view.v1:${projectId}`;
const nodeKey = (projectId: string) => `quillion.story-review-node.v1:${projectId}`;

/** How a project's story was last looked at, and on which node. */
export function useStoryViewPreference(projectId: string) {
  const [kept, setPreference] = useState(() => readStoryPreference(projectId));
  // For another project the stored preference is read during this render, so the old project's
  // view is not shown first. Setting the state makes React render again at once; the ids then
  // match, which ends the repetition.
  const preference = kept.projectId === projectId ? kept : readStoryPreference(projectId);
  if (preference !== kept) setPreference(preference);
  const { storyView, storyReviewNodeId } = preference;

  useEffect(() => writeStoryPreference(preference), [preference]);
  useEffect(() => {
    const onOpen = (event: Event) => {
      const { view, nodeId } = (event as CustomEvent).detail ?? {};
      if (view !== 'timeline' && view !== 'tension') return;
      setPreference({ projectId, storyView: view, storyReviewNodeId: textOf(nodeId) || undefined });
    };
    // Who asks for a canvas wants to see it.
    const onCanvas = (event: Event) => {
      if ((event as CustomEvent).detail?.projectId !== projectId) return;
      // The node is kept, so that going back to the timeline or tension view finds it again.
      setPreference((before) => ({ ...before, storyView: 'canvas' }));
    };
    window.addEventListener(OPEN_STORY_REVIEW_EVENT, onOpen);
    window.addEventListener(CANVAS_OPEN_EVENT, onCanvas);
    return () => {
      window.removeEventListener(OPEN_STORY_REVIEW_EVENT, onOpen);
      window.removeEventListener(CANVAS_OPEN_EVENT, onCanvas);
    };
  }, [projectId]);
  return {
    storyView,
    storyReviewNodeId,
    setStoryView: (view: StoryView) => setPreference((before) => ({ ...before, storyView: view })),
  };
}

export function readStoryPreference(projectId: string, storage?: Pick<Storage, 'getItem'>): StoryPreference {
  try {
    // Access to localStorage can itself throw where storage is blocked, so it has to stand inside
    // the try.
    const store = storage ?? localStorage;
    const stored = store.getItem(viewKey(projectId));
    return {
      projectId,
      storyView: STORY_VIEWS.find((view) => view === stored) ?? 'canvas',
      storyReviewNodeId: store.getItem(nodeKey(projectId)) || undefined,
    };
  } catch {
    return { projectId, storyView: 'canvas' };
  }
}

function writeStoryPreference({ projectId, storyView, storyReviewNodeId }: StoryPreference): void {
  try {
    localStorage.setItem(viewKey(projectId), storyView);
    // Without a node the key is removed, or an older node would come back at the next read.
    if (storyReviewNodeId) localStorage.setItem(nodeKey(projectId), storyReviewNodeId);
    else localStorage.removeItem(nodeKey(projectId));
  } catch {
    // It then holds for this window alone.
  }
}
