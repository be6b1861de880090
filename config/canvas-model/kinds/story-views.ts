// The two views of a story that stand on the canvas.
import { isNonBlank } from '../../contracts/json-values.ts';
import { MAX_TITLE_LENGTH } from './data-rules.ts';
import { NODE_WIDTH, type NodeKind } from './node-kind.ts';
import { textCardSize } from './text-measure.ts';

/**
 * The shared view is spread first, so the catalog below replaces its catalog as a whole; that is
 * why label and category are repeated.
 */
export const storyTimelineKind: NodeKind = {
  ...storyView('story_timeline', 'timeline', '故事时间线'),
  catalog: { label: '故事时间线', category: 'structure', showInAddMenu: false },
  links: 'none',
};

export const storyTensionKind = storyView('story_tension', 'tension', '戏剧张力');

function storyView(id: string, view: string, label: string): NodeKind {
  return {
    id,
    catalog: { label, category: 'structure' },
    newData: () => ({ view, title: label }),
    // The stored view must match too, so data of one story view is not valid for the other.
    isValidData: (data) =>
      data.view === view && isNonBlank(data.title) && data.title.length <= MAX_TITLE_LENGTH,
    size: { width: NODE_WIDTH, height: 176 },
    // Without any text the estimate is 87 units, which the minimum raises to 176.
    autoSize: (data) => textCardSize(data.outputText ?? '', NODE_WIDTH, 176, 500),
    text: ['outputText'],
  };
}
