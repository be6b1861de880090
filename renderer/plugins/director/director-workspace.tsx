/*
 * Puts the whole stage screen together and ties it to the editor. Scene, selection, view and
 * playback are read from editor.state and handed to the panels, whose callbacks lead back into the
 * editor; its next state then draws the screen anew. Adding a thing takes one route: a fresh id is
 * made, the operations go out as a single edit, and the thing is selected once that edit reports
 * the id. Read-only mode and a running recording both lock editing, but not selection.
 */
import { MousePointer2, Move, Rotate3d, Route, UserPlus } from 'lucide-react';
import { type RefObject, useRef } from 'react';
import { useStore } from 'zustand';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import type { HalfWritten } from '../editing/half-written.ts';
import type { DirectorEditor } from './director-editor.ts';
import { DirectorInspector } from './director-inspector.tsx';
import { DirectorScenePanel, DirectorTopBar } from './director-panels.tsx';
import { DirectorTimelinePanel } from './director-timeline.tsx';
import type { DirectorViewport, GizmoMode } from './stage/director-viewport.ts';
import { useStageKeys } from './use-stage-keys.ts';

interface DirectorWorkspaceProps {
  editor: DirectorEditor;
  canvasRef: RefObject<HTMLCanvasElement | null>;
  /**
   * A function, because there may be no viewport at a given moment. It is called when the
   * inspector asks for the current view.
   */
  viewport: () => DirectorViewport | null;
  readOnly: boolean;
  writtenPaths: HalfWritten<string>;
}

const GIZMOS: readonly { mode: GizmoMode; label: string; icon: typeof Move }[] = [
  { mode: 'select', label: '选择', icon: MousePointer2 },
  { mode: 'translate', label: '移动', icon: Move },
  { mode: 'rotate', label: '旋转', icon: Rotate3d },
];
const ID = 'canvas.director-stage';
/**
 * Source text for a new path: the camera starts at 0 1.6 5, looks at 0 1 0 and orbits to the right
 * by 90 in 4 s. The label is put between the quotes as it stands. Since the path has a source, the
 * inspector offers it as text.
 */
const firstPath = (label: string) => `campath "${label}"
  look at 0 1 0
  easing easeInOut
  from 0 1.6 5 fov 50
  orbit right 90 4s`;

/** The whole screen of the stage. */
export function DirectorWorkspace(props: DirectorWorkspaceProps) {
  const { editor, canvasRef, viewport, readOnly, writtenPaths } = props;
  const t = useTranslate();
  // There is no selector, so any change of the editor's state renders the workspace again, and the
  // handlers below use the scene of their render.
  const { scene, status, selectedId, view, gizmo, timeMs, playing, isRecording } = useStore(editor.state);
  // Both are taken off the editor, just as setView, select and setTime are passed on as bare
  // callbacks. These functions must therefore not rely on being called as its methods.
  const { edit, runSurface } = editor;
  // A recording locks the stage as read-only mode does. The timeline is given isRecording alone,
  // so a read-only stage can still be played.
  const isFixed = readOnly || isRecording;
  /** Two things of one millisecond need two names. */
  const lastId = useRef(0);
  const newId = (kind: string) => {
    // If the last number was 1000 and the clock still says 1000, the next is 1001. The numbers
    // also keep rising when the clock is set back.
    lastId.current = Math.max(Date.now(), lastId.current + 1);
    return `${kind}_${lastId.current}`;
  };
  const add = async (operations: Parameters<typeof edit>[0], id: string, description: string) => {
    // If the edit does not report the id, the selection stays as it was and does not point at a
    // thing that was never added.
    if ((await edit(operations, description)).includes(id)) editor.select(id);
  };
  const addCharacter = () => {
    const id = newId('actor');
    // Each newcomer stands 0.9 further along negative x, so with two actors present the third gets
    // -1.8 and does not start inside another one's default place.
    const position = { x: scene.actors.length * -0.9, y: 0, z: 0 };
    const name = `${t('角色')} ${scene.actors.length + 1}`;
    void add([{ type: 'add_character', id, name, position }], id, '添加角色');
  };
  const addProp = () => {
    const id = newId('prop');
    const position = { x: 1, y: 0, z: 0 };
    void add([{ type: 'add_prop', id, assetId: 'crate', label: t('道具箱'), position }], id, '添加道具');
  };
  const addPath = () => {
    const id = newId('path');
    // Camera clips alone count, since motions may run at the same time as a camera path.
    const played =
      scene.camTimeline?.tracks.filter(({ kind }) => kind === 'camera').flatMap(({ clips }) => clips) ?? [];
    // The new path begins where the last camera clip ends: 0 + 4000 and 5000 + 3000 give 8000. The
    // leading 0 covers a scene without such clips, where Math.max would return -Infinity.
    const start = Math.max(0, ...played.map((clip) => clip.start + clip.duration));
    const name = `${t('镜头路径')} ${(scene.camPaths?.length ?? 0) + 1}`;
    // The path comes before the clip, which refers to it by id. Both travel in one edit.
    const operations = [
      { type: 'set_path', id, source: firstPath(name), name },
      { type: 'add_clip', kind: 'camera', pathId: id, start },
    ];
    void add(operations, id, '添加镜头路径');
  };
  const stage = useRef<HTMLDivElement>(null);
  // Disabled buttons do not stop the keyboard, so the lock is checked here as well.
  useStageKeys(stage, (action) => !isFixed && void editor.step(action));
  // Does not look at the lock, so a picture can be taken in read-only mode too.
  const snapshot = () => void runSurface('scene.snapshot', { maxDim: 1280 }, '场景快照');

  return (
    <div
      ref={stage}
      className="stage"
      data-plugin-editor="3d-director-stage"
      data-scene-object-count={scene.actors.length + scene.props.length + (scene.codeModels?.length ?? 0)}
      data-selected-entity-id={selectedId ?? ''}
    >
      <DirectorTopBar
        view={view}
        readOnly={isFixed}
        isRecording={isRecording}
        onView={editor.setView}
        onHistory={(action) => void editor.step(action)}
        onSnapshot={snapshot}
        onExportVideo={() => void editor.exportVideo()}
      />
      <DirectorScenePanel
        scene={scene}
        selectedId={selectedId}
        readOnly={isFixed}
        onSelect={editor.select}
        onAddCharacter={addCharacter}
        onAddProp={addProp}
        onAddPath={addPath}
      />
      <div className="stage-middle">
        <div className="stage-tabs">
          <strong>{t(view === 'camera' ? '机位视图' : '导演视图')}</strong>
          <span role="status" title={textOf(status, t)}>
            {textOf(status, t)}
          </span>
        </div>
        <div className="stage-viewport">
          <canvas ref={canvasRef} aria-label={t('导演台场景实时预览')} />
          <div className="stage-tools" role="toolbar" aria-label={t('视口工具')}>
            {GIZMOS.map(({ mode, label, icon }) => (
              <IconButton
                key={mode}
                icon={icon}
                label={label}
                pressed={gizmo === mode}
                disabled={isFixed && mode !== 'select'}
                actionId={`${ID}.gizmo.${mode}`}
                onClick={() => editor.setGizmo(mode)}
              />
            ))}
            <IconButton icon={UserPlus} label="添加角色" disabled={isFixed} onClick={addCharacter} />
            <IconButton icon={Route} label="添加镜头路径" disabled={isFixed} onClick={addPath} />
          </div>
          {view === 'camera' && (
            <div className="stage-frame" aria-hidden="true">
              <span>{t(scene.title || '导演台')}</span>
            </div>
          )}
        </div>
        <DirectorTimelinePanel
          scene={scene}
          timeMs={timeMs}
          playing={playing}
          disabled={isRecording}
          onTime={editor.setTime}
          onPlaying={(next) => (next ? editor.play() : editor.stop())}
        />
      </div>
      <DirectorInspector
        scene={scene}
        selectedId={selectedId}
        readOnly={isFixed}
        onEdit={edit}
        writtenPaths={writtenPaths}
        runSurface={(method, params, label) => void runSurface(method, params, label)}
        viewpoint={() => viewport()?.viewpoint()}
      />
    </div>
  );
}

/** What was done is named in the user's language too. */
function textOf(status: Said, t: ReturnType<typeof useTranslate>): string {
  // A plain string is itself the text to translate.
  if (typeof status === 'string') return t(status);
  const { values = {} } = status;
  // Strings among the values are translated before they are put into the sentence; other values,
  // such as numbers, pass as they are. The result goes into a new object, so the status held in
  // the editor's state is not changed.
  const spoken = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === 'string' ? t(value) : value,
  ]);
  return t({ ...status, values: Object.fromEntries(spoken) });
}
