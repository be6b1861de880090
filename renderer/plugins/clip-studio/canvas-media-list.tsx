/*
 * Lists the media that a canvas document holds and turns a press or a drag on a row into an
 * insertion through the callbacks of its host. `mediaOf` builds the entries from the cards, one
 * for each asset, and the component draws the entries it is given. Clicks go to `onInsert` and
 * drags, by way of `carry`, to `onDrop`; both promises pass through `follow`, which keeps the row
 * busy until they settle. The list of ids on their way is the only state held here.
 */
import { PanelLeftClose, Plus } from 'lucide-react';
import { useState } from 'react';
import { cardMedium } from '../../../config/canvas-model/kinds/card-medium.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasDocument, Point } from '../../../config/contracts/canvas-document.ts';
import {
  mediumIdOf,
  type TimelineMediaEntry,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { AssetRowThumbnail } from '../../canvas-view/assets/asset-row-thumbnail.tsx';
import { assetRowLabelOfNode } from '../../canvas-view/assets/asset-rows.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { isWebPage } from '../../media/resources/web-page-card.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { carry } from './carry.ts';
import { mediumPath } from './media-exchange.ts';
import { nameParts } from './name-parts.ts';

interface CanvasMediaListProps {
  document: CanvasDocument;
  media: readonly TimelineMediaEntry[];
  projectId: string;
  readOnly: boolean;
  /** Ends once it can be seen in the film. */
  onInsert: (medium: TimelineMediaEntry, by: 'pointer' | 'keyboard') => Promise<void>;
  /** Dragged to a point of the window; nothing where it can't land. */
  onDrop: (medium: TimelineMediaEntry, point: Point) => Promise<void> | undefined;
  onClose: () => void;
}

/** The films, pictures and sounds of the canvas. A press puts one into the film, and each can be dragged to its place there. */
export function CanvasMediaList(props: CanvasMediaListProps) {
  const { document, media, projectId, readOnly, onInsert, onDrop, onClose } = props;
  const t = useTranslate();
  const hasPages = document.nodes.some(isWebPage);
  const [coming, setComing] = useState<readonly string[]>([]);
  // Hands the promise on, since `carry` leaves the dragged copy standing until it settles. A drop
  // that can't land gives undefined, and the row never becomes busy.
  const follow = ({ id }: TimelineMediaEntry, arrival: Promise<void> | undefined) => {
    if (!arrival) return undefined;
    setComing((before) => [...before, id]);
    // Takes out one occurrence and not all: a medium pressed twice stands here as ['a', 'a'], and
    // the first arrival leaves ['a'], so the row stays busy until the second. A failed insertion
    // is taken out as well.
    return arrival.finally(() => setComing((before) => before.toSpliced(before.indexOf(id), 1)));
  };
  return (
    <aside className="clip-editor-media" aria-label={t('画布上的素材')}>
      <header>
        <h2>{t('画布上的素材')}</h2>
        <IconButton icon={PanelLeftClose} label="收起素材" onClick={onClose} />
      </header>
      {media.length === 0 && <p>{t('画布上还没有视频、图片或声音。也可以把文件拖进剪辑台。')}</p>}
      <ul>
        {media.map((medium) => {
          const label = shownNodeTitle(medium.name, medium.type, t);
          // A click that comes from the keyboard has a `detail` of 0, one from the pointer at
          // least 1; this is how the click handler tells the two apart.
          return (
            <li key={medium.assetId}>
              <button
                type="button"
                disabled={readOnly}
                aria-label={t('加入视频：{name}', { name: label })}
                title={label}
                onPointerDown={(press) => carry(press, (point) => follow(medium, onDrop(medium, point)))}
                aria-busy={coming.includes(medium.id) || undefined}
                onClick={({ detail }) =>
                  void follow(medium, onInsert(medium, detail > 0 ? 'pointer' : 'keyboard'))
                }
              >
                <AssetRowThumbnail
                  row={{ assetId: medium.assetId, kind: medium.type }}
                  projectId={projectId}
                />
                <ShortName name={label} />
                {coming.includes(medium.id) ? <Spinner /> : <Icon icon={Plus} size="menu" />}
              </button>
            </li>
          );
        })}
      </ul>
      {hasPages && <p>{t('网页要先用它的工具录制成视频，才能放进剪辑台。')}</p>}
    </aside>
  );
}

function ShortName({ name }: { name: string }) {
  const { begin, end } = nameParts(name);
  return (
    <span className="clip-editor-name">
      {begin && <span>{begin}</span>}
      <span>{end}</span>
    </span>
  );
}

/** From top to bottom, as one reads them; each file once. */
export function mediaOf({ nodes }: CanvasDocument, projectId: string): TimelineMediaEntry[] {
  // The height decides, and the horizontal place only between cards at exactly the same height:
  // (300, 0), (0, 40), (100, 0) become (100, 0), (300, 0), (0, 40). The document's own array stays
  // as it was.
  const inOrder = nodes.toSorted(
    (one, other) => one.position.y - other.position.y || one.position.x - other.position.x,
  );
  const media = new Map<string, TimelineMediaEntry>();
  for (const node of inOrder) {
    const medium = cardMedium(node);
    // Of several cards with the same asset the first in reading order gives the name and the
    // duration.
    if (!medium?.assetId || media.has(medium.assetId)) continue;
    const { assetId, type, duration = 0, name = assetRowLabelOfNode(node) } = medium;
    const path = mediumPath(projectId, assetId);
    media.set(assetId, { id: mediumIdOf(assetId), assetId, name, type, path, duration, available: true });
  }
  return [...media.values()];
}
