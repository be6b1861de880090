/*
 * Shows the first frame of a drawing on a canvas, with a button that opens its editor and toolbar
 * tools that download its script or make a film. The stored scene is normalized first, and the
 * result feeds the preview, the editor and the film alike. A scene that is refused is replaced by
 * an empty one for display only, so the ways to open or export it are shut while `refusal` is set.
 */
import { FileDown, Film, PenLine } from 'lucide-react';
import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import {
  DRAWING_ANIMATION_PRESET,
  type DrawingScene,
  defaultDrawingScene,
  normalizeDrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../../canvas-view/cards/node-kind-view.ts';
import { DownloadAgainst } from '../../../downloads/download-control.tsx';
import { useUnsolved } from '../../../downloads/use-downloads.ts';
import { openDrawingAnimationEditor } from '../../../drawing/editor/open-drawing-animation-editor.ts';
import {
  drawDrawingSceneFrame,
  useDrawingSceneImages,
} from '../../../drawing/preview/drawingAnimationPreview.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { saveStoredFile } from '../../../media/name-outside.ts';
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { useAttempt } from '../../../ui/controls/use-attempt.ts';
import { renderNodeFrame } from '../../frame/node-frame.tsx';
import { useAutoNodeSize } from '../../frame/use-auto-node-size.ts';
import { NodeOperationStatus } from '../../media/node-operation-status.tsx';
import { CardActionBar } from '../../toolbar/card-action-bar.tsx';
import { NodeToolbarTools } from '../../toolbar/node-toolbar-tools.tsx';
import { drawingFilmOf } from './save-drawing-film.ts';
import './drawing-animation-node-card.css';

const PREFIX = 'canvas.drawing';
const SAVE_SCRIPT = { id: 'save-script', label: '下载脚本包', icon: FileDown, readOnlySafe: true };
const SAVE_FILM = { id: 'save-film', label: '保存为视频', icon: Film };
const PINNED = [SAVE_SCRIPT.id, SAVE_FILM.id];

/** A drawing at its first moment, and the way into its editor. */
export function DrawingAnimationNodeCard(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing, inputs, host, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const { drawingScene, motionProject, title: given, narrationSource } = dataOf(node);
  const isOverFilm = narrationSource !== undefined;
  // Memoized so that `scene` keeps its identity between renders; the drawing effect below depends
  // on it.
  const { scene, refusal } = useMemo(() => shownScene(drawingScene), [drawingScene]);
  const { pictures, error } = useDrawingSceneImages(scene, projectId);
  const { isBusy, problem: lastProblem, attempt } = useAttempt();
  const problem = useUnsolved(lastProblem);
  const surface = useRef<HTMLCanvasElement>(null);
  useAutoNodeSize(node);
  // Runs before the browser paints, so the canvas isn't seen blank after a change. It draws time 0
  // again when the pictures change.
  useLayoutEffect(() => {
    if (surface.current) drawDrawingSceneFrame(surface.current, scene, 0, pictures, undefined, isOverFilm);
  }, [scene, pictures, isOverFilm]);

  // Undefined where the host can't generate media; the film tool is then not offered.
  const saveFilm = drawingFilmOf({ editing, host }, node);
  const open = () => {
    // Checked here too, because a double click on the frame calls this without passing the
    // disabled button. After a refusal `scene` is the default sheet, and the editor would open
    // that instead of the stored drawing.
    if (!locked && !refusal)
      openDrawingAnimationEditor({ node, projectId, canvasId, editing, inputs, saveFilm }, scene);
  };
  // A node without a script gets an empty key, which keeps the script tool out of `offered`.
  const { assetId: assetKey = '', name: scriptName = '' } = motionProject ?? {};
  const saveScript = () =>
    attempt(async () => {
      const content = await readProjectAssetBlob({ projectId, assetKey });
      await saveStoredFile(content, scriptName, projectId, assetKey);
    });
  // A refusal comes first, since it explains why the sheet is empty; then a picture error, then
  // the last failed action.
  const told = refusal ?? (error || problem);
  /** It knows by itself how long it is and how fast. */
  const isScript = motionProject !== undefined && scene.layers.length === 0;
  const body = (
    <div className="drawing-card">
      <div className="drawing-card-preview">
        <canvas
          ref={surface}
          role="img"
          aria-label={t('绘图动画预览')}
          data-over-film={isOverFilm || undefined}
          style={{ aspectRatio: `${scene.width} / ${scene.height}` }}
        />
      </div>
      {told && <p role="alert">{t(told)}</p>}
      <DownloadAgainst problem={problem} />
      <NodeOperationStatus node={node} />
      <footer>
        <span>
          {!isScript && t('{duration} 秒 · {fps} fps', { duration: scene.duration, fps: scene.fps })}
        </span>
        <Button
          className="nodrag"
          size="s"
          icon={PenLine}
          disabled={locked || refusal !== null}
          actionId={`${PREFIX}.open`}
          onClick={open}
        >
          {t('编辑动画')}
        </Button>
      </footer>
    </div>
  );
  // A node with a script but no way to generate offers only the download; a plain drawing on a
  // host that can generate offers only the film.
  const offered = [...(assetKey && projectId ? [SAVE_SCRIPT] : []), ...(saveFilm ? [SAVE_FILM] : [])];
  // `saveFilm!` holds because its tool is listed only when the function exists. Both tools are off
  // during an attempt and after a refusal, when a film would show the default sheet.
  const tools = (toolbar: RefObject<HTMLDivElement | null>) => (
    <>
      {offered.length > 0 && (
        <NodeToolbarTools
          actionPrefix={PREFIX}
          owner="drawing"
          tools={offered}
          pinned={PINNED}
          defaultPinned={PINNED}
          showNames
          toolbarRef={toolbar}
          disabled={locked || isBusy || refusal !== null}
          activeTool={null}
          onPick={(tool) => void (tool === SAVE_FILM.id ? attempt(() => saveFilm!(scene)) : saveScript())}
        />
      )}
      <CardActionBar node={node} actionPrefix={PREFIX} content=".drawing-card-preview > canvas" />
    </>
  );
  const { name } = DRAWING_ANIMATION_PRESET;
  const title = given || name;
  // Only the preset's own name is translated; a title that the user gave is shown as written.
  return renderNodeFrame(props, title === name ? t(name) : title, PenLine, body, 'file', {
    onDoubleClick: open,
    renderToolbarTools: tools,
  });
}

/** A drawing that can't be shown stays as it is stored; an empty sheet stands for it. */
function shownScene(stored: unknown): { scene: DrawingScene; refusal: Failure | null } {
  // Nothing stored means a new drawing and is no refusal. Only a scene that
  // `normalizeDrawingScene` throws on reaches the catch.
  try {
    return { scene: normalizeDrawingScene(stored ?? defaultDrawingScene()), refusal: null };
  } catch (error) {
    // Only the returned value is replaced; nothing is written to the node, so the stored scene
    // survives.
    return { scene: defaultDrawingScene(), refusal: failureOf(error) };
  }
}
