/*
 * Shows one drawing in a modal dialog and joins stage, tools, panels and timeline. Two scenes run
 * side by side: `scene` is the stored one, and `latest` adds what is still being edited, so the
 * stage, the panels and saving read `latest`. Changes go through `editing`, either as a preview
 * that is finished or cancelled, or whole through `apply`, which can refuse. Selection, tool and
 * panel are kept here so that stage, timeline and shortcuts agree on them. Saving and handing over
 * finish an open edit first and run in `work`, which locks the editor and tells the outcome.
 */
import { ArrowDown, ArrowUp, Pause, Play, Repeat, Trash2 } from 'lucide-react';
import { type ReactNode, useCallback, useDeferredValue, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { type DrawingScene, normalizeDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { DownloadAgainst } from '../../downloads/download-control.tsx';
import { useUnsolved } from '../../downloads/use-downloads.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { ImageSourceOption } from '../../media/connected-input-index.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { confirmAction } from '../../ui/notices/alerts.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { useFocusTrap, useRestoreFocus, useSurface } from '../../ui/surfaces/focus.ts';
import { surfaceRoot } from '../../ui/surfaces/surface-root.ts';
import { MotionProjectPanel } from '../motion/motion-project-panel.tsx';
import type { MotionBinding, MotionPlace } from '../motion/save-motion-project.ts';
import { useMotionProject } from '../motion/use-motion-project.ts';
import { DrawingSounds } from '../preview/drawing-sounds.tsx';
import { useDrawingSceneImages, useDrawingScenePlayback } from '../preview/drawingAnimationPreview.ts';
import { DrawingStage, type DrawingTool, type MarkShape } from './drawing-stage.tsx';
import { drawingStill } from './drawing-still.ts';
import { DrawingTimeline } from './drawing-timeline.tsx';
import { EditorHeader } from './editor-header.tsx';
import { EditorTools } from './editor-tools.tsx';
import type { FilmUnderDrawing } from './film-below.tsx';
import { layerUnder } from './layer-hit.ts';
import { LayerPanel } from './layer-panel.tsx';
import { MarkPanel } from './mark-panel.tsx';
import type { DrawingRevisionMark } from './revision-marks.ts';
import {
  type AddedLayerType,
  FIRST_PEN,
  newLayer,
  withLayerMoved,
  withNewLayer,
  withoutLayer,
} from './scene-edits.ts';
import { ScenePanel } from './scene-panel.tsx';
import type { SoundSourceOption } from './sound-sources.ts';
import { useEditorKeys } from './use-editor-keys.ts';
import { usePlaying } from './use-playing.ts';
import { useRevisionMarks } from './use-revision-marks.ts';
import { useSceneEditing } from './use-scene-editing.ts';
import './drawing-animation-editor.css';

export interface DrawingAnimationEditorProps {
  title: string;
  projectId: string;
  /** As it is stored, normalised. */
  scene: DrawingScene;
  /** It lies over this film. */
  film?: FilmUnderDrawing | undefined;
  /** Of the card. */
  place: MotionPlace;
  motionProject?: MotionBinding;
  /** The canvas may not be changed. */
  disabled: boolean;
  /**
   * Not called in this component: `useSceneEditing` gets the whole props and with them this
   * callback.
   */
  onChange: (scene: DrawingScene) => void;
  /**
   * Gets the picture together with the scene and the moment it was drawn from. A rejection ends up
   * as an error notice in the editor.
   */
  onSaveStill: (file: File, scene: DrawingScene, time: number) => Promise<void>;
  /** Absent where no film can be made. */
  onSaveFilm?: (scene: DrawingScene) => Promise<void>;
  /** The pictures that a layer can show. */
  pictures: readonly ImageSourceOption[];
  /** The sounds that it can play. */
  sounds: readonly SoundSourceOption[];
  /** Brings a picture into the project; answers its asset. */
  onImportPicture?: (file: File) => Promise<string>;
  /** Absent while there is nothing to step to. */
  onUndo?: () => void;
  onRedo?: () => void;
  /** Hands the drawing to the agent, which goes on from there. Absent where nobody takes it. */
  onContinue?: (scene: DrawingScene) => Promise<void>;
  /** Hands the marks over as a request. Absent where nobody takes it. */
  onRequestRevision?: (marks: readonly DrawingRevisionMark[]) => void;
  onClose: () => void;
  /** Notices of the workspace that must not stay behind the editor. */
  children?: ReactNode;
}

type Panel = 'layer' | 'scene' | 'marks' | 'motion';
type Notice = { text: Said; isError: boolean };

/**
 * These names are stored in the layer as they stand and translated only when shown, as the
 * timeline does with `t(layer.name)`. The `Record` makes the compiler ask for a name when a type
 * is added. Drawn strokes get their name on the stage.
 */
const LAYER_NAMES: Record<AddedLayerType, string> = {
  rect: '矩形',
  ellipse: '椭圆',
  text: '文字',
  image: '图片',
};

/** Draws and animates one scene. It hands every accepted change over whole and writes nothing itself. */
export function DrawingAnimationEditor(props: DrawingAnimationEditorProps) {
  const { title, scene, disabled, pictures, onClose } = props;
  const t = useTranslate();
  const root = useRef<HTMLDivElement>(null);
  // `failure` outranks every other message at the bottom of the editor, see `told`.
  const { latest, failure, editing } = useSceneEditing(props);
  const playing = usePlaying(latest);
  const { time, isPlaying, seek } = playing;
  // The stage comes first while a stroke is drawn.
  const tracks = useDeferredValue(latest);
  // Its `pictures` are looked up by asset id. A layer whose picture is not in there yet holds back
  // the saving of a still.
  const images = useDrawingSceneImages(latest, props.projectId);
  // Playback gets the stored scene, as `DrawingSounds` does further down, while the stage draws
  // `latest`.
  useDrawingScenePlayback(scene, isPlaying, time, playing.loops);
  // Empty for none. The id can also name a layer that is not in the scene, for instance after an
  // undo took it away. Then `layer` is undefined and `place` is -1, which turns the layer buttons
  // off.
  const [selected, setSelected] = useState('');
  const [tool, setTool] = useState<DrawingTool>('select');
  const [panel, setPanel] = useState<Panel>('layer');
  const [markShape, setMarkShape] = useState<MarkShape>('point');
  const revision = useRevisionMarks(scene);
  const motion = useMotionProject(props.place, props.motionProject);
  // Stays until the next task ends or the stored scene changes.
  const [notice, setNotice] = useState<Notice | null>(null);
  const [isSaving, setSaving] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was told belongs to the drawing before
  useEffect(() => setNotice(null), [scene]);

  const layer = latest.layers.find(({ id }) => id === selected);
  // The index in drawing order, where the last layer is the topmost. That is why moving up adds 1
  // and is off at `length - 1`, and moving down is off at 0.
  const place = latest.layers.findIndex(({ id }) => id === selected);
  // With a stroke selected, the next one takes over its colour and width; otherwise the pen starts
  // from `FIRST_PEN`.
  const pen = layer?.type === 'path' ? layer : FIRST_PEN;
  // Kept the same between renders until the tool changes, because the memoised tracks of the
  // timeline take it as a prop. While marking, a selection leaves the marks panel open, and an
  // empty id leaves any panel as it is.
  const select = useCallback(
    (id: string) => {
      setSelected(id);
      if (id && tool !== 'mark') setPanel('layer');
    },
    [tool],
  );
  // Choosing the tool already in use goes back to selecting. From `select`, `mark` opens the marks
  // panel; `mark` once more gives `select` and the layer panel. `draw` shows the layer panel too.
  const choose = (next: DrawingTool) => {
    // An open edit belongs to the old tool, so it is closed before the tool changes.
    editing.finish();
    setTool(next === tool ? 'select' : next);
    setPanel(next === 'mark' && tool !== 'mark' ? 'marks' : 'layer');
  };
  // The layer is built first so that its id is known for the selection. If `apply` refuses,
  // selection, tool and panel stay as they were.
  const add = (type: AddedLayerType, assetId?: string) => {
    const added = newLayer(latest, type, LAYER_NAMES[type], t('输入文字'), assetId);
    if (!editing.apply((scene) => withNewLayer(scene, added))) return;
    setTool('select');
    setSelected(added.id);
    setPanel('layer');
    if (type === 'text') write();
  };
  /** A new text or mark is there to be written on. */
  const write = () =>
    requestAnimationFrame(() => {
      // The field appears only after React has rendered the panel, hence the wait for a frame.
      // Just the open panel is mounted, so a query for the other field finds nothing and is
      // skipped. `select` marks the placeholder text, so that typing replaces it.
      root.current?.querySelector<HTMLInputElement>('[data-action-ui-id="canvas.drawing.text"]')?.select();
      root.current?.querySelector<HTMLElement>('[data-action-ui-id="canvas.drawing.note"]')?.focus();
    });
  const remove = () => {
    // The selection is dropped only when the layer really went; after a refusal it still names a
    // layer.
    if (editing.apply((scene) => withoutLayer(scene, selected))) setSelected('');
  };
  /** One thing at a time, and what fails is told. */
  const work = async (task: () => Promise<Notice | null>) => {
    // Locks stage, tools, panels and shortcuts through `isLocked` until the task has ended.
    setSaving(true);
    // The tasks are async functions, so even an error thrown straight away arrives here as a
    // rejection. It becomes a notice, and the lock is taken off below as after a success. A task
    // that answers null clears the previous notice.
    const done = await task().catch((error) => ({ text: failureOf(error), isError: true }));
    setNotice(done);
    setSaving(false);
  };
  // Also true for a drawing without image layers. While it is false the header gets no
  // `onSaveStill`, so no picture is saved with a layer missing.
  const areImagesReady = latest.layers.every(
    (each) => each.type !== 'image' || images.pictures.has(each.assetId),
  );
  const saveStill = () =>
    work(async () => {
      editing.finish();
      // `latest` comes from the render in which the button was pressed, so it holds the open edit
      // that `finish` has just closed. File and callback get this same scene and therefore match.
      const shown = normalizeDrawingScene(latest);
      const file = await drawingStill(shown, time, images.pictures);
      // The browser could not encode the canvas. Nothing was thrown, so the error has to be told
      // here.
      if (!file) return { text: '无法保存当前画面', isError: true };
      await props.onSaveStill(file, shown, time);
      return { text: '已保存当前画面为图片，可在新图片节点使用 AI多宫格。', isError: false };
    });

  const saveFilm = () =>
    work(async () => {
      editing.finish();
      // The `!` holds because the header gets `saveFilm` only when `onSaveFilm` is there.
      // `handOver` relies on the same rule.
      await props.onSaveFilm!(normalizeDrawingScene(latest));
      return { text: '视频已保存在绘图旁边。', isError: false };
    });

  const handOver = () =>
    work(async () => {
      editing.finish();
      await props.onContinue!(normalizeDrawingScene(latest));
      return null;
    });

  /** What a motion project was turned into takes the place of the drawing. */
  const takeLayers = async (converted: DrawingScene): Promise<boolean> => {
    // An empty drawing has nothing to lose and is replaced without a question.
    const isMeant =
      latest.layers.length === 0 ||
      (await confirmAction({
        title: '转换为图层',
        text: '用转换结果替换本节点的图层？VMG 文件会保留。',
        confirmLabel: '替换图层',
      }));
    if (!isMeant) return false;
    // Must be through before the layers are replaced: if it rejects, the drawing is still the old
    // one.
    await motion.keep();
    // The updater ignores the scene it is given, as the conversion replaces everything. A refusal
    // answers false and leaves time, marks and selection alone.
    if (!editing.apply(() => converted)) return false;
    seek(0);
    // The marks point at places in the drawing that was just replaced.
    revision.clear();
    setTool('select');
    // The last layer is the topmost. A conversion without layers selects nothing.
    setSelected(converted.layers.at(-1)?.id ?? '');
    setPanel('layer');
    showToast('已转换为Fabrio图层，可在时间线继续编辑。');
    return true;
  };

  // Lets work outside the editor ask whether an edit is still open and have it finished. What the
  // registration returns serves as the cleanup of the effect, so it runs on closing and before
  // registering again for another project.
  useEffect(
    () =>
      registerPersistenceParticipant({
        scope: { projectId: props.projectId },
        label: '绘图动画',
        dirty: editing.isUnfinished,
        checkpoint: editing.finish,
      }),
    [editing, props.projectId],
  );
  // What is not finished is the first to be taken back.
  const undo = () => void (editing.cancel() || props.onUndo?.());
  // `disabled` comes from outside and can last; `isSaving` ends with the task.
  const isLocked = disabled || isSaving;
  useEditorKeys(root, {
    scene: latest,
    time,
    selected,
    disabled: isLocked,
    editing,
    onTool: choose,
    onPlay: playing.toggle,
    onSeek: seek,
    onRemove: remove,
    onUndo: undo,
    onRedo: () => props.onRedo?.(),
  });
  // Both are on for as long as the editor is mounted, since it is rendered only while open.
  useRestoreFocus(true, root);
  useFocusTrap(true, root);
  useSurface(true, {
    onEscape() {
      // An open field gives up what was typed; the next press leaves it.
      if (editing.cancel()) return;
      // Each press undoes one step. With a half-drawn stroke it takes four: the stroke is given
      // up, the tool goes back to `select`, the selection is cleared, and the editor closes.
      if (tool !== 'select') setTool('select');
      else if (selected) setSelected('');
      else onClose();
    },
  });

  // The most pressing message wins: a failed edit, then the outcome of the last task, then a
  // picture that could not be loaded.
  const told = useUnsolved<Said>(failure ?? notice?.text ?? (images.error || null));
  // Without a notice, all that can be left to tell is a failed edit or a picture error, so that
  // counts as an error too. Only a notice of success is read out as a mere status.
  const isError = failure !== null || notice?.isError === true || !notice;
  // The dialog hangs under `surfaceRoot()` in the page, but React events still bubble to the
  // component that renders the editor.
  return createPortal(
    <div
      ref={root}
      className="drawing-editor"
      data-surface=""
      data-action-ui-id="canvas.drawing.editor"
      role="dialog"
      aria-modal="true"
      aria-label={`${t('绘图动画')} ${t(title)}`}
      tabIndex={-1}
    >
      <EditorHeader
        title={title}
        isReadOnly={disabled}
        isSaving={isSaving}
        onUndo={props.onUndo && undo}
        onRedo={props.onRedo}
        onSaveStill={areImagesReady ? saveStill : undefined}
        onSaveFilm={props.onSaveFilm && saveFilm}
        onContinue={props.onContinue && handOver}
        isEmpty={latest.layers.length === 0}
        onClose={onClose}
      />
      <DrawingSounds projectId={props.projectId} scene={scene} time={time} isPlaying={isPlaying} />
      <EditorTools
        tool={tool}
        onTool={choose}
        onAdd={add}
        pictures={pictures}
        onPicture={
          props.onImportPicture &&
          ((file) =>
            void work(async () => {
              // The layer needs the asset id, so it is added only after the import. A failed
              // import adds none and is told by `work`.
              add('image', await props.onImportPicture!(file));
              return null;
            }))
        }
        disabled={isLocked}
      />
      <DrawingStage
        scene={latest}
        time={time}
        pictures={images.pictures}
        selected={selected}
        onSelect={select}
        tool={tool}
        pen={{ color: pen.color, strokeWidth: pen.strokeWidth }}
        markShape={markShape}
        marks={revision.marks}
        markDraft={revision.draft}
        onMark={revision.setDraft}
        disabled={isLocked}
        isPlaying={isPlaying}
        film={props.film}
        onSeek={seek}
        editing={editing}
        onWrite={write}
      >
        <IconButton
          icon={isPlaying ? Pause : Play}
          label={isPlaying ? '暂停' : '播放'}
          actionId="canvas.drawing.play"
          onClick={playing.toggle}
        />
        <IconButton icon={Repeat} label="循环播放" pressed={playing.loops} onClick={playing.toggleLoop} />
        <output className="drawing-clock" aria-label={t('当前时间')}>
          {time.toFixed(2)} / {latest.duration.toFixed(2)}
        </output>
      </DrawingStage>
      <aside className="drawing-editor-panel">
        <Tabs
          label="设置"
          value={panel}
          items={[
            { value: 'layer', label: '图层', actionId: 'canvas.drawing.panel-layer' },
            { value: 'scene', label: '动画', actionId: 'canvas.drawing.panel-scene' },
            {
              value: 'marks',
              label: '标记',
              count: revision.marks.length || undefined,
              actionId: 'canvas.drawing.panel-marks',
            },
            { value: 'motion', label: '脚本', actionId: 'canvas.drawing.panel-motion' },
          ]}
          onChange={(next) => setPanel(next as Panel)}
        />
        <div className="drawing-editor-fields">
          {panel === 'layer' && (
            <LayerPanel
              key={selected}
              scene={latest}
              time={time}
              selected={selected}
              pictures={pictures}
              disabled={isLocked}
              editing={editing}
            />
          )}
          {panel === 'scene' && (
            <ScenePanel
              scene={latest}
              time={time}
              disabled={isLocked}
              editing={editing}
              sounds={props.sounds}
            />
          )}
          {panel === 'motion' && (
            <MotionProjectPanel
              place={props.place}
              motion={motion}
              disabled={disabled}
              onLayers={takeLayers}
            />
          )}
          {panel === 'marks' && (
            <MarkPanel
              revision={revision}
              onPlace={() => {
                const { draft } = revision;
                // The layer is sought at the time of the mark, which need not be the moment on
                // show. The reach of 4 is in units of the scene here; the stage divides its own by
                // the zoom.
                if (draft) revision.place(layerUnder(latest, draft.time, draft.start, 4));
              }}
              onSeek={seek}
              shape={markShape}
              onShape={setMarkShape}
              onSend={props.onRequestRevision && (() => props.onRequestRevision!(revision.marks))}
            />
          )}
        </div>
      </aside>
      <DrawingTimeline
        scene={tracks}
        selected={selected}
        time={time}
        onSeek={seek}
        onSelect={select}
        hasSourceVideo={props.film !== undefined}
        sounds={props.sounds}
        layerControls={
          <div className="drawing-layer-controls">
            <IconButton
              icon={ArrowUp}
              label="上移一层"
              disabled={isLocked || place < 0 || place === latest.layers.length - 1}
              onClick={() => editing.apply((scene) => withLayerMoved(scene, selected, 1))}
            />
            <IconButton
              icon={ArrowDown}
              label="下移一层"
              disabled={isLocked || place <= 0}
              onClick={() => editing.apply((scene) => withLayerMoved(scene, selected, -1))}
            />
            <IconButton
              icon={Trash2}
              label="删除图层"
              disabled={isLocked || place < 0}
              actionId="canvas.drawing.remove-layer"
              onClick={remove}
            />
          </div>
        }
      />
      {told && (
        <div className="drawing-editor-notice" role={isError ? 'alert' : 'status'}>
          {t(told)}
          <DownloadAgainst problem={told} />
        </div>
      )}
      <div className="drawing-editor-notices">{props.children}</div>
    </div>,
    surfaceRoot(),
  );
}
