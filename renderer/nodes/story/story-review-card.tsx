/*
 * Draws the canvas card of a story review and opens the review from it. The view in the node's
 * data picks the icon, the fallback title and the summary. A double click and the toolbar button
 * share one open function, which asks openedOnDesktop first and dispatches the window event only
 * when that did not take over.
 */
import { ChartSpline, GanttChart } from 'lucide-react';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { openedOnDesktop } from '../../backend/open-on-desktop.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { NodeDeleteButton } from '../toolbar/node-action-bar.tsx';
import { openStoryReviewNode } from './open-story-review.ts';
import './story-review-card.css';

/** Names a review of the story and says what came of it; the review itself opens over the canvas. */
export function StoryReviewCanvasNode(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { remove } = useNodeEdits(node.id);
  const { view, title: own, tensionArc } = dataOf(node);
  // Any view other than 'timeline' counts as tension, so a node without a view still gets a
  // complete card.
  const isTimeline = view === 'timeline';
  const icon = isTimeline ? GanttChart : ChartSpline;
  const title = own || (isTimeline ? '故事时间线' : '戏剧张力');
  const open = () => {
    if (openedOnDesktop(editing, node.id)) return;
    openStoryReviewNode(isTimeline ? 'timeline' : 'tension', node.id);
  };
  // A tension card shows numbers only once tensionArc is stored; until then it asks for a script
  // or text to be connected.
  const summary = isTimeline
    ? t('审阅镜头顺序、时长、字幕与转场')
    : tensionArc
      ? t('已审阅 {count} 段 · 最高张力 {max}', {
          count: tensionArc.points.length,
          max: tensionArc.maxIntensity,
        })
      : t('连接剧本或文本后审阅张力走向');
  const body = (
    <div className="story-review-card">
      <Icon icon={icon} size="hero" />
      <strong>{t(title)}</strong>
      <p>{summary}</p>
    </div>
  );
  return renderNodeFrame(props, title, icon, body, node.type, {
    onDoubleClick(event) {
      // Handlers further up would otherwise receive the double click as well.
      event.stopPropagation();
      open();
    },
    renderToolbarTools: () => (
      <>
        <Button
          size="s"
          icon={icon}
          actionId={`canvas.${node.type}-node.open`}
          onClick={(event) => {
            event.stopPropagation();
            open();
          }}
        >
          {t('打开{name}', { name: t(title) })}
        </Button>
        <NodeDeleteButton actionPrefix={`canvas.${node.type}-node`} disabled={locked} onDelete={remove} />
      </>
    ),
  });
}
