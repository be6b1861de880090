/*
 * Lets the user pick a pose, a garment or both from the libraries, and frame one person in the
 * picture by dragging. On generating, the choices are turned into files, attached to the project
 * one after another, and handed to onGenerate as a draft of asset ids. Frames are kept as
 * fractions of the picture from 0 to 1, so they hold at whatever size it is shown. The catalogue
 * hook supplies the tiles, and its failures appear in the same place as those of generating.
 */
import { Search, Sparkles, X } from 'lucide-react';
import { type PointerEvent, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../../config/contracts/failure.ts';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import type { ImageReferenceDraft } from '../../../media/references/image-reference-draft.ts';
import { imageLibraryReferenceFile } from '../../../media/references/reference-files.ts';
import {
  garmentPlacementRect,
  type ReferenceBox,
  renderSubjectLayoutReference,
} from '../../../media/references/reference-layout.ts';
import {
  imageReferenceLibrary,
  imageReferenceMatches,
  loadImageReferenceCatalog,
  REFERENCE_KINDS,
  type ReferenceEntry,
  type ReferenceKind,
} from '../../../media/references/reference-library.ts';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import { attachFile } from '../../../model/importing/attach-file.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { useAttempt } from '../../../ui/controls/use-attempt.ts';
import { ImageReferenceTile, referenceName } from './image-reference-tile.tsx';
import './image-reference-panel.css';

export interface ImageReferencePanelProps {
  node: CanvasNode;
  disabled: boolean;
  onClose: () => void;
  /** Ends when the new picture is on its way. */
  onGenerate: (draft: ImageReferenceDraft) => Promise<unknown>;
}

const PREFIX = 'canvas.image-reference';
/**
 * Object.entries widens the keys to string, hence the cast back to ReferenceKind.
 */
const KINDS = Object.entries(REFERENCE_KINDS).map(([value, label]) => ({
  value: value as ReferenceKind,
  label,
}));
/** Height and width of the pictures of garments. */
const GARMENT = { height: 4, width: 3 };
/** A press that hardly moves takes the frame away. */
const LEAST_FRAME = 0.03;
/**
 * Angles are kept in radians, and the slider works in whole degrees: 1.5708 becomes 90, and its
 * onChange turns 90 back into radians.
 */
const degrees = (angle: number) => Math.round((angle * 180) / Math.PI);

/**
 * At most one entry for each kind; a pose and a garment can be chosen together.
 */
type Chosen = Partial<Record<ReferenceKind, ReferenceEntry>>;

/** Chooses the pose or the clothes that the person in a picture takes over. */
export function ImageReferencePanel({ node, disabled, onClose, onGenerate }: ImageReferencePanelProps) {
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const { url } = useProjectAssetObjectUrl(editing.projectId, node);
  // The frame is drawn on this picture.
  const [original] = useState(() => currentProjectMediaAssetId(node));
  // Filled once url is there, as the image is not rendered before; the generate button is off
  // until then too.
  const picture = useRef<HTMLImageElement>(null);
  const [kind, setKind] = useState<ReferenceKind>('pose');
  const [query, setQuery] = useState('');
  const [chosen, setChosen] = useState<Chosen>({});
  // Null means the angle that the library gives the chosen pose. It belongs to that pose and is
  // reset when the choice of pose changes.
  const [angle, setAngle] = useState<number | null>(null);
  const [subject, setSubject] = useState<ReferenceBox | null>(null);
  // In percent, as the slider shows it; 90 goes into the placement as 0.9.
  const [scale, setScale] = useState(90);
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  // setProblem is a dependency of the effect in this hook, so it has to stay the same function
  // between renders.
  const entries = useReferenceCatalog(kind, setProblem);
  // Filtering may lag behind the typing, so the search field stays quick while many tiles are
  // rendered anew.
  const wanted = useDeferredValue(query);
  const shown = useMemo(
    () => entries.filter((entry) => imageReferenceMatches(entry, wanted)),
    [entries, wanted],
  );
  // The choice and the frame cannot be changed while a draft is being prepared, but the panel can
  // still be closed.
  const isOff = disabled || isBusy;

  // Present once there is a frame, a garment and a picture. The garment is centred on the frame.
  // The two products turn its 4 to 3 in pixels into a proportion between fractions of the picture:
  // at 1200 by 1600 both are 4800, since a 3:4 garment covers equal shares of the width and height
  // of a 3:4 picture. The size slider and the garment's outline depend on this value.
  const garment =
    subject && chosen.clothing && picture.current
      ? garmentPlacementRect(
          subject,
          { x: subject.x + subject.width / 2, y: subject.y + subject.height / 2, scale: scale / 100 },
          GARMENT.height * picture.current.naturalWidth,
          GARMENT.width * picture.current.naturalHeight,
        )
      : undefined;

  // Runs inside attempt, which supplies isBusy and problem. A failure while making or attaching a
  // file skips the remaining steps, and onGenerate is not called.
  const generate = async () => {
    await attempt(async () => {
      // Attaches a file to the project and keeps its asset id, which is what the draft refers to.
      const keep = async (file: File) => (await attachFile(editing, 'image', file)).assetId;
      const { pose, clothing } = chosen;
      // The awaits run in the order written: pose, clothing, layout. Keys without a choice are
      // left out rather than set to undefined. The original is the asset that the node had when
      // the panel was mounted, so generateReferenceImage can refuse the draft if the node has
      // another picture by now.
      const draft: ImageReferenceDraft = {
        original,
        ...(pose && {
          pose: await keep(await imageLibraryReferenceFile(pose, angleOf(pose, angle))),
          poseLibraryId: pose.id,
        }),
        ...(clothing && {
          clothing: await keep(await imageLibraryReferenceFile(clothing, 0)),
          clothingLibraryId: clothing.id,
        }),
        ...(subject && {
          layout: await keep(await renderSubjectLayoutReference(picture.current!, subject, garment)),
        }),
      };
      await onGenerate(draft);
    });
  };
  return (
    <section className="image-tool-panel image-reference" aria-label={t('姿势与服装')}>
      <header data-floating-panel-drag-handle="">
        <h2>{t('姿势与服装')}</h2>
        <IconButton icon={X} label="关闭" actionId={`${PREFIX}.close`} onClick={onClose} />
      </header>
      <div className="image-reference-body">
        <figure>
          <SubjectFrame subject={subject} garment={garment} disabled={isOff} onChange={setSubject}>
            {url && <img ref={picture} src={url} alt={t('原图')} draggable={false} />}
          </SubjectFrame>
          <figcaption>{t('图中有多人时，拖出一个框标明要编辑的人。')}</figcaption>
        </figure>
        <div className="image-reference-library">
          <div className="image-reference-search">
            <SegmentedChoice
              label="参考类型"
              value={kind}
              items={KINDS}
              actionId={PREFIX}
              onChange={setKind}
            />
            <label>
              <Icon icon={Search} size="menu" />
              <input
                type="search"
                aria-label={t('搜索参考')}
                placeholder={t('搜索')}
                value={query}
                onChange={(event) => setQuery(event.target.value)}
              />
            </label>
          </div>
          <div className="image-reference-tiles">
            {shown.map((entry) => (
              <ImageReferenceTile
                key={entry.id}
                entry={entry}
                angle={angleOf(entry, chosen.pose === entry ? angle : null)}
                selected={chosen[kind] === entry}
                disabled={isOff}
                onPick={() => {
                  // The angle was turned for the former pose; kept, it would twist the next one.
                  // Picking a garment leaves it alone.
                  if (kind === 'pose') setAngle(null);
                  // A second press on the chosen tile clears it. The choice of the other kind
                  // stays.
                  setChosen({ ...chosen, [kind]: chosen[kind] === entry ? undefined : entry });
                }}
              />
            ))}
            {shown.length === 0 && <p>{t('没有符合的参考。')}</p>}
          </div>
          {kind === 'pose' && chosen.pose && (
            <CanvasParameterSlider
              label="观看角度"
              inline
              value={degrees(angleOf(chosen.pose, angle))}
              min={-180}
              max={180}
              step={5}
              disabled={isOff}
              formatValue={(value) => `${value}°`}
              onChange={(value) => setAngle((value * Math.PI) / 180)}
            />
          )}
          {kind === 'clothing' && garment && (
            <CanvasParameterSlider
              label="服装大小"
              inline
              value={scale}
              min={20}
              max={200}
              disabled={isOff}
              formatValue={(value) => `${value}%`}
              onChange={setScale}
            />
          )}
        </div>
      </div>
      <footer>
        {problem ? (
          <p role="alert">{t(problem)}</p>
        ) : (
          <p role="status">
            {[chosen.pose, chosen.clothing]
              .flatMap((entry) => (entry ? referenceName(entry, t) : []))
              .join(' + ')}
          </p>
        )}
        <Button
          look="primary"
          icon={Sparkles}
          busy={isBusy}
          disabled={isOff || !url || !(chosen.pose || chosen.clothing)}
          actionId={`${PREFIX}.generate`}
          onClick={() => void generate()}
        >
          {t('生成图片')}
        </Button>
      </footer>
    </section>
  );
}

/** A pose is seen as its library has it, until the user turns it. */
const angleOf = (entry: ReferenceEntry, own: number | null): number =>
  own ?? ('angle' in entry ? entry.angle : 0);

/**
 * Gives the entries at hand for a kind at once and replaces them when its catalogue has loaded.
 * Pass a stable onFailure: it is a dependency of the effect, so a new function on every render
 * would start the loading again each time.
 */
function useReferenceCatalog(
  kind: ReferenceKind,
  onFailure: (said: Said) => void,
): readonly ReferenceEntry[] {
  // The kind is stored with the entries, so that poses are not shown as clothing in the render
  // right after a switch.
  const [loaded, setLoaded] = useState<{ kind: ReferenceKind; entries: readonly ReferenceEntry[] } | null>(
    null,
  );
  useEffect(() => {
    // Set when the kind changes or the panel goes away, so that a late answer neither replaces
    // newer entries nor reports its failure.
    let isOver = false;
    loadImageReferenceCatalog(kind).then(
      (entries) => !isOver && setLoaded({ kind, entries }),
      (error) => !isOver && onFailure(failureOf(error)),
    );
    return () => {
      isOver = true;
    };
  }, [kind, onFailure]);
  // Also what remains when loading fails, so the tiles do not vanish with it.
  return loaded?.kind === kind ? loaded.entries : imageReferenceLibrary[kind];
}

/**
 * Both boxes are in fractions of the framed element. The subject is owned by the parent; onChange
 * gets each step of a drag, and null when the frame is taken away.
 */
interface SubjectFrameProps {
  subject: ReferenceBox | null;
  garment?: ReferenceBox;
  disabled: boolean;
  onChange: (subject: ReferenceBox | null) => void;
  children: React.ReactNode;
}

/** A frame is drawn around the person by dragging. */
function SubjectFrame({ subject, garment, disabled, onChange, children }: SubjectFrameProps) {
  // Where the drag began; null means that none is under way. A ref is enough, because nothing
  // rendered depends on it.
  const start = useRef<{ x: number; y: number }>(null);
  // The pointer's place as a fraction of the element, measured at each event because its position
  // on the screen can change. Held between 0 and 1: 50 pixels left of the edge counts as 0.
  const placeOf = ({ currentTarget, clientX, clientY }: PointerEvent<HTMLDivElement>) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const within = (value: number) => Math.min(1, Math.max(0, value));
    return { x: within((clientX - left) / width), y: within((clientY - top) / height) };
  };
  // Judges the frame that the last move left. At 0.4 wide and 0.02 high the smaller side is below
  // 0.03, so the frame goes. A press without any move leaves an earlier frame as it was. A
  // cancelled drag ends the same way.
  const end = () => {
    start.current = null;
    if (subject && Math.min(subject.width, subject.height) < LEAST_FRAME) onChange(null);
  };
  return (
    <div
      className="image-reference-subject"
      onPointerDown={(event) => {
        if (disabled || event.button !== 0) return;
        // Without the capture, moves and the release outside the element would not arrive here,
        // and the drag would not end.
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = placeOf(event);
      }}
      onPointerMove={(event) => {
        // Moves arrive while the pointer merely hovers as well; those draw nothing.
        if (!start.current) return;
        const [from, to] = [start.current, placeOf(event)];
        const [width, height] = [Math.abs(to.x - from.x), Math.abs(to.y - from.y)];
        // The corner is the lesser of both places, so dragging works in every direction: from
        // (0.6, 0.2) to (0.2, 0.7) gives x 0.2, y 0.2, width 0.4, height 0.5.
        onChange({ x: Math.min(from.x, to.x), y: Math.min(from.y, to.y), width, height });
      }}
      onPointerUp={end}
      onPointerCancel={end}
    >
      {children}
      {subject && <i style={placed(subject)} />}
      {garment && <i data-garment="" style={placed(garment)} />}
    </div>
  );
}

/**
 * Percentages let the outlines follow the element when its size changes: x 0.25 becomes 25%.
 */
const placed = ({ x, y, width, height }: ReferenceBox) => ({
  left: `${x * 100}%`,
  top: `${y * 100}%`,
  width: `${width * 100}%`,
  height: `${height * 100}%`,
});
