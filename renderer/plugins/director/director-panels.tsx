/*
 * Draws the top bar and the scene list of the director stage and defines the function type through
 * which the scene is edited. Both components keep no state: what they show comes in through props
 * and each click goes out through a callback, so the caller decides what happens. In the list,
 * everything shares a single selection by id, the primary camera included. Locking the stage
 * disables undo, redo and adding, while selecting, switching the view and exporting a picture stay
 * possible.
 */
import { Camera, ChevronDown, Download, Film, Redo2, Undo2, UserPlus } from 'lucide-react';
import { LEAD_NAME } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import { type DirectorScene, PRIMARY_CAMERA } from '../../../config/contracts/plugins/director/scene.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import type { SceneOperations } from './director-editor.ts';
import type { DirectorView } from './stage/director-viewport.ts';
import { propName } from './stage/prop-catalogue.ts';

/**
 * Operations come as a list or as a function that builds the list from the scene. The promise
 * yields ids, and the workspace takes finding its new id among them as the sign that the thing was
 * added.
 */
export type EditScene = (operations: SceneOperations, description: string) => Promise<string[]>;

/**
 * The const assertion keeps both values as literals, so that onView can be given a DirectorView
 * and not just any string.
 */
const VIEWS = [
  { value: 'director', label: '导演视图' },
  { value: 'camera', label: '机位视图' },
] as const;
const ID = 'canvas.director-stage';

interface DirectorTopBarProps {
  view: DirectorView;
  /**
   * Reaches only undo and redo; the exports do not depend on it.
   */
  readOnly: boolean;
  /**
   * Disables one video button and marks the other as busy, as both start the same export.
   */
  isRecording: boolean;
  onView: (view: DirectorView) => void;
  onHistory: (action: 'undo' | 'redo') => void;
  onSnapshot: () => void;
  onExportVideo: () => void;
}

export function DirectorTopBar(props: DirectorTopBarProps) {
  const { view, readOnly, isRecording, onView, onHistory, onSnapshot, onExportVideo } = props;
  const t = useTranslate();
  return (
    <header className="stage-top">
      <span className="stage-top-title">
        {t('场景')} <ChevronDown aria-hidden="true" size={14} />
      </span>
      <SegmentedChoice label="视图" value={view} items={VIEWS} onChange={onView} actionId={`${ID}.view`} />
      <span className="stage-top-space" />
      <IconButton
        icon={Undo2}
        label="撤销"
        disabled={readOnly}
        actionId={`${ID}.undo`}
        onClick={() => onHistory('undo')}
      />
      <IconButton
        icon={Redo2}
        label="重做"
        disabled={readOnly}
        actionId={`${ID}.redo`}
        onClick={() => onHistory('redo')}
      />
      <IconButton icon={Camera} label="导出图片" actionId={`${ID}.export-picture`} onClick={onSnapshot} />
      <IconButton
        icon={Film}
        label="导出视频"
        disabled={isRecording}
        actionId={`${ID}.export-video`}
        onClick={onExportVideo}
      />
      <Button
        look="primary"
        size="s"
        icon={Download}
        busy={isRecording}
        actionId={`${ID}.export`}
        onClick={onExportVideo}
      >
        {t('导出')}
      </Button>
    </header>
  );
}

interface DirectorScenePanelProps {
  scene: DirectorScene;
  selectedId: string | null;
  /**
   * Locks the buttons that add things. Entries can still be selected, so a locked scene can be
   * looked through.
   */
  readOnly: boolean;
  /**
   * Also receives PRIMARY_CAMERA, whose row is there even if scene.cameras is absent.
   */
  onSelect: (id: string) => void;
  onAddCharacter: () => void;
  onAddProp: () => void;
  onAddPath: () => void;
}

/** What is on the stage, by its names. */
export function DirectorScenePanel(props: DirectorScenePanelProps) {
  const { scene, selectedId, readOnly, onSelect, onAddCharacter, onAddProp, onAddPath } = props;
  const t = useTranslate();
  // The scene's props are renamed because that name is taken by the component's own. Lists with a
  // default may be absent from a scene and then add no rows.
  const { actors, props: things, camPaths = [], codeModels = [], cameras = [] } = scene;
  // Builds a row for a thing of any kind; the caller puts the symbol and the name into the text.
  // An actor still called LEAD_NAME is translated for display, other actor names appear as stored.
  const entry = (id: string, text: string) => (
    <li key={id}>
      <button
        type="button"
        aria-pressed={selectedId === id}
        data-scene-entity={id}
        onClick={() => onSelect(id)}
      >
        {text}
      </button>
    </li>
  );
  // The primary camera has a fixed row and is filtered out of scene.cameras, or it could be listed
  // twice. Another camera without a label is listed by its id.
  return (
    <aside className="stage-scene" aria-label={t('场景')}>
      <div className="stage-scene-title">
        <h2>{t('场景')}</h2>
        <IconButton
          icon={UserPlus}
          label="添加角色"
          disabled={readOnly}
          actionId={`${ID}.add-character`}
          onClick={onAddCharacter}
        />
      </div>
      <div className="stage-scene-adds">
        <Button size="s" disabled={readOnly} onClick={onAddCharacter}>
          {t('角色')}
        </Button>
        <Button size="s" disabled={readOnly} actionId={`${ID}.add-prop`} onClick={onAddProp}>
          ◇ {t('道具')}
        </Button>
        <Button size="s" disabled={readOnly} actionId={`${ID}.add-path`} onClick={onAddPath}>
          {t('路径')}
        </Button>
      </div>
      <h3>▾ {t('场景集合')}</h3>
      <ul>
        {actors.map(({ id, name }) => entry(id, `♙ ${name === LEAD_NAME ? t(name) : name}`))}
        {things.map((thing) => entry(thing.id, `◇ ${propName(thing, t)}`))}
        {codeModels.map(({ id, label }) => entry(id, `◈ ${label}`))}
        {camPaths.map(({ id, label }) => entry(id, `⌁ ${label}`))}
      </ul>
      <h3>▾ {t('摄像机')}</h3>
      <ul>
        {entry(PRIMARY_CAMERA, `▣ ${t('主摄像机')}`)}
        {cameras
          .filter(({ id }) => id !== PRIMARY_CAMERA)
          .map(({ id, label }) => entry(id, `▣ ${label ?? id}`))}
      </ul>
    </aside>
  );
}
