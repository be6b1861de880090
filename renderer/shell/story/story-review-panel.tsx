/*
 * Works out the story from the canvas document on each render and sends every edit back through
 * one story object. The document yields an authority, then a projection, then the shots in that
 * authority's order; these fill the timeline table, while tension inputs and points fill the
 * tension view. Edits made in a row go through `change`, which does not wait for the one before,
 * and the header and warning buttons go through `attempt`; both report into the same `problem`.
 * The chosen shot is the only choice held here, and both views and the action controls share it.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { useCallback, useMemo, useRef, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { countFrozenClips, countOutdatedClips } from '../../../config/canvas-model/story/newest-media.ts';
import {
  authoritativeShots,
  buildStoryTimelineProjection,
  itemsByShot,
  type TimelineAuthority,
} from '../../../config/canvas-model/story/story-timeline.ts';
import { tensionReviewInputs } from '../../../config/canvas-model/story/tension-review.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useCanvasDocument, useCanvasSelection } from '../../canvas-view/cards/use-canvas-document.ts';
import { useCanvasStore } from '../../canvas-view/use-canvas-store.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { ShotActionControls } from './shot-action-controls.tsx';
import { authorityOf, createStoryDocument } from './story-document.ts';
import { StoryTimelineTable } from './story-timeline-table.tsx';
import { TensionView } from './tension-view.tsx';
import { type TensionPoints, useTensionPoints } from './use-tension-points.ts';
import './story-review.css';

export interface StoryReviewPanelProps {
  canvas: CanvasStore;
  /**
   * Decides which list the choice is looked up in, and whether the reviewed card counts for the
   * tension inputs.
   */
  view: 'timeline' | 'tension';
  /** The card whose inputs are reviewed. */
  nodeId?: string;
  /** Shows a card on the canvas. */
  onFocus: (nodeId: string) => void;
  /**
   * Without it, or when the chosen shot has no item on the canvas, the action controls get no
   * handler for regenerating.
   */
  onRegenerate?: (nodeId: string) => Promise<unknown>;
}

/**
 * The values go to `saveTimelineAuthority` unchanged, so they have to stay members of
 * `TimelineAuthority`.
 */
const AUTHORITIES: readonly { value: TimelineAuthority; label: string }[] = [
  { value: 'canvas', label: '以画布为准' },
  { value: 'clip-studio', label: '以剪辑台为准' },
];
/**
 * Pixels per row. No row is measured, so positions are multiples of this: row 20 starts at 880.
 * The styled row height has to agree with it, or the rows shown drift away from the scroll
 * position.
 */
const ROW_HEIGHT = 44;

/** The story of a canvas, shot by shot: its order and times, or its tension. Each change is stored at once. */
export function StoryReviewPanel({ canvas, view, nodeId, onFocus, onRegenerate }: StoryReviewPanelProps) {
  const t = useTranslate();
  const document = useCanvasDocument(canvas);
  const selection = useCanvasSelection(canvas);
  const status = useCanvasStore(canvas, (state) => state.status);
  // Bound to the store, not to the document, so an edit of the document does not replace it.
  const story = useMemo(() => createStoryDocument(canvas), [canvas]);
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  /** Each of them counts, also while the one before is still being stored. */
  const change = useCallback(
    (work: () => Promise<unknown>) => {
      // An old message goes before the new work starts, so what is shown afterwards belongs to a
      // change made since.
      setProblem(null);
      work().catch((error) => setProblem(failureOf(error)));
    },
    [setProblem],
  );
  // Read from the document, not kept as state: the switch follows whatever is stored, also when
  // the change came from elsewhere.
  const authority = authorityOf(document);
  const projection = buildStoryTimelineProjection(document);
  const shots = authoritativeShots(projection, authority);
  // Stops edits only. Showing a card on the canvas stays possible in both views.
  const disabled = document.canvasLocked === true || status === 'booting' || status === 'unavailable';
  // An id whose card is gone or is of another type counts as no card; the ratings then come from
  // the story review of the document alone.
  const reviewed = nodeId && nodesById(document).get(nodeId)?.type === 'story_tension' ? nodeId : undefined;
  const inputs = tensionReviewInputs(document, view === 'tension' ? reviewed : undefined, authority);
  // Kept as an id, so the choice outlives a new projection. An id that is no longer among the
  // items simply finds nothing below.
  const [chosenShot, setChosenShot] = useState<string>();
  const scroller = useRef<HTMLDivElement>(null);
  // Runs in the tension view as well, where its rows are not used, because hooks have to be called
  // in the same order on each render.
  const rows = useVirtualizer({
    count: shots.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  });
  const inSight = rows.getVirtualItems();
  // With rows 12 to 30 in sight, overscan included, the table gets `slice(12, 31)` and `start` 12.
  // With none in sight the slice is `(0, 0)`, so the table has no rows yet.
  const first = inSight[0]?.index ?? 0;

  // `saved` holds only what is stored, `points` also the ratings remembered from earlier. Whether
  // the review is complete is judged by `saved`, so remembered ratings still ask to be stored.
  const { points, saved } = useTensionPoints(document, reviewed);
  // Takes the whole map, not one rating: a single changed point has to be merged into `points`
  // first, or the others are missing from what is handed over.
  const savePoints = (next: TensionPoints) => story.saveTensionReview(inputs, next, reviewed);

  // Sends the complete new order. The table disables the outer arrows, which this relies on: a
  // step of -1 from index 0 would insert at -1, which counts from the end.
  const move = useCallback(
    (index: number, step: 1 | -1) => {
      const shotIds = shots.map(({ shotId }) => shotId);
      const [moved] = shotIds.splice(index, 1);
      // The target counts in the list without the moved shot, which fits both directions: for a,
      // b, c, moving index 0 by 1 leaves b, c and inserts at 1, giving b, a, c.
      shotIds.splice(index + step, 0, moved!);
      change(() => story.edit({ kind: 'reorder', shotIds }, '调整镜头顺序'));
    },
    [shots, story, change],
  );

  const items = view === 'timeline' ? shots : inputs.items;
  // All shots in the clip editor have its card: only a row says which of them is meant.
  const selected = items.filter((item) => selection.includes(item.nodeId));
  // A chosen row wins. Otherwise the canvas selection counts only if it means exactly one item:
  // selecting a card that holds three shots chooses none of them.
  const chosen =
    items.find(({ shotId }) => shotId === chosenShot) ?? (selected.length === 1 ? selected[0] : undefined);
  const drifts = projection.warnings.filter(({ code }) => code === 'PROJECTION_DRIFT').length;
  // Walks all nodes, so it is repeated only for a new document and not for each scroll or choice.
  const { outdated, frozen } = useMemo(() => {
    // Adds up clips, not nodes: one card with two such clips and another with one give 3.
    const sum = (count: (node: CanvasNode) => number) =>
      document.nodes.reduce((total, node) => total + count(node), 0);
    return { outdated: sum((node) => countOutdatedClips(document, node)), frozen: sum(countFrozenClips) };
  }, [document]);
  // Whatever is not a drift is shown with the sentence about ambiguous material and its first id
  // as the clip, so a new warning code would need a branch of its own.
  const ambiguous = projection.warnings.filter(({ code }) => code !== 'PROJECTION_DRIFT');
  // Changes a copy for display. Edits must keep using the stored item, and the table gets the raw
  // shots because it converts titles itself.
  const shownItem = <Item extends { title: string }>(item: Item): Item => ({
    ...item,
    title: shownNodeTitle(item.title, 'clip', t),
  });
  // Built from all projected items, not just the leading shots, so a warning can name a clip of
  // either source. A missing or empty title falls back to the clip id.
  const titles = new Map(projection.items.map(shownItem).map(({ clipId, title }) => [clipId, title]));
  // The chosen item may come from the clip editor, whose node is the editor's card. Regenerating
  // needs the node on the canvas that stands for the same shot.
  const onCanvas =
    chosen &&
    itemsByShot(projection)
      .get(chosen.shotId)
      ?.find(({ source }) => source === 'canvas');
  // One shot without a stored rating is enough to offer saving. An empty list counts as reviewed.
  const isReviewed = inputs.items.every(({ shotId }) => saved.has(shotId));
  return (
    <section className="story-review" aria-label={t(view === 'timeline' ? '故事时间线' : '戏剧张力')}>
      <header>
        <h2>{t(view === 'timeline' ? '故事时间线' : '戏剧张力')}</h2>
        <SegmentedChoice
          label="时间线依据"
          value={authority}
          items={AUTHORITIES}
          disabled={disabled || isBusy}
          actionId="shell.story.authority"
          onChange={(next) => void attempt(() => story.saveTimelineAuthority(next, points))}
        />
        {view === 'tension' && items.length > 0 && !isReviewed && (
          <Button
            look="primary"
            disabled={disabled}
            busy={isBusy}
            actionId="shell.story.save-tension"
            onClick={() => void attempt(() => savePoints(points))}
          >
            {t('保存审阅')}
          </Button>
        )}
      </header>
      {problem && (
        <p className="ui-message" role="alert">
          {t(problem)}
        </p>
      )}
      {drifts > 0 && (
        <p className="story-warning">
          {t('{count} 个镜头在画布和剪辑台中的时间不同。', { count: drifts })}
          <Button
            size="s"
            disabled={disabled}
            actionId="shell.story.align"
            onClick={() => void attempt(() => story.align())}
          >
            {t(authority === 'canvas' ? '按画布对齐' : '按剪辑台对齐')}
          </Button>
        </p>
      )}
      {outdated > 0 && (
        <p className="story-warning">
          {t('{count} 个片段的镜头已有新内容。', { count: outdated })}
          <Button
            size="s"
            disabled={disabled}
            actionId="shell.story.renew"
            onClick={() => void attempt(() => story.renew())}
          >
            {t('换成新内容')}
          </Button>
        </p>
      )}
      {frozen > 0 && (
        <p className="story-warning">
          {t('{count} 个片段比视频长，画面会停在最后一帧。重新生成镜头可补足长度。', { count: frozen })}
        </p>
      )}
      {ambiguous.map(({ ids: [clipId = ''] }) => (
        <p className="story-warning" key={clipId}>
          {t('片段“{name}”的素材用在多处，无法判断属于哪个镜头。', { name: titles.get(clipId) || clipId })}
        </p>
      ))}
      {view === 'tension' &&
        inputs.warnings.map((warning) => (
          <p className="story-warning" key={t(warning)}>
            {t(warning)}
          </p>
        ))}
      {items.length === 0 ? (
        <EmptyState
          title="还没有镜头"
          description={view === 'timeline' ? '把剧本拆成镜头，或在画布上添加视频后再来审阅。' : undefined}
        />
      ) : (
        <div className="story-rows" ref={scroller}>
          {view === 'timeline' ? (
            <div style={{ paddingTop: inSight[0]?.start ?? 0, minHeight: rows.getTotalSize() }}>
              <StoryTimelineTable
                items={shots.slice(first, (inSight.at(-1)?.index ?? -1) + 1)}
                start={first}
                count={shots.length}
                selectedNodeIds={selection}
                chosen={chosen?.shotId}
                onChoose={setChosenShot}
                disabled={disabled}
                onMove={move}
                onFocus={onFocus}
                onEdit={(edit, summary) => change(() => story.edit(edit, summary))}
              />
            </div>
          ) : (
            <TensionView
              items={inputs.items.map(shownItem)}
              points={points}
              disabled={disabled}
              onPoint={(point) => change(() => savePoints(new Map(points).set(point.shotId, point)))}
              onFocus={onFocus}
              onChoose={setChosenShot}
            />
          )}
        </div>
      )}
      {chosen && (
        <ShotActionControls
          key={chosen.shotId}
          item={shownItem(chosen)}
          disabled={disabled}
          onShorten={
            shots.some(({ shotId }) => shotId === chosen.shotId)
              ? (durationSec) =>
                  story.edit({ kind: 'update', shotId: chosen.shotId, durationSec }, `缩剪 ${chosen.title}`)
              : undefined
          }
          onRegenerate={onCanvas && onRegenerate && (() => onRegenerate(onCanvas.nodeId))}
        />
      )}
    </section>
  );
}
