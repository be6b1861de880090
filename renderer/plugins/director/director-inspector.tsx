/*
 * Edits whatever is selected on the director stage through form fields. The selected id is looked
 * up among actors, props and camera paths, then compared with the primary camera, and the first
 * match decides the group of fields; with no match the surroundings are edited. The fields do not
 * change the scene themselves: a committed value becomes a list of operations with a description
 * and goes to onEdit, and the result returns through the scene prop. Vector edits are sent as
 * functions of the scene, so they build on the state they are handed and not on the rendered one.
 */
import { ClipboardCheck, Grid3x3, Trash2, Video } from 'lucide-react';
import { LEAD_NAME } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import {
  DIRECTOR_POSE_ALIASES,
  DIRECTOR_POSE_OPTIONS,
} from '../../../config/contracts/directorPoseBaselines.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { BUILTIN_MOTIONS } from '../../../config/contracts/plugins/director/motions.ts';
import {
  type DirectorActor,
  type DirectorCameraPath,
  type DirectorProp,
  type DirectorScene,
  PRIMARY_CAMERA,
  type Vector,
} from '../../../config/contracts/plugins/director/scene.ts';
import { DIRECTOR_VIEWS } from '../../../config/contracts/plugins/director-stage-methods.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { ColourField } from '../../ui/controls/inline-fields.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import type { HalfWritten } from '../editing/half-written.ts';
import type { EditScene } from './director-panels.tsx';
import { MOTIONS } from './motion-names.ts';
import { DirectorNumberField } from './number-field.tsx';
import { PathSource } from './path-source.tsx';
import { BODY_TYPE_NAMES } from './stage/human-rig.ts';
import { PROP_TYPES, propName } from './stage/prop-catalogue.ts';
import { useWrittenField } from './use-written-field.ts';

interface DirectorInspectorProps {
  scene: DirectorScene;
  /**
   * An actor, a prop, a path or the primary camera can be meant by this one id. Null, or an id
   * that fits none of them, such as that of a code model, brings up the fields of the place.
   */
  selectedId: string | null;
  readOnly: boolean;
  onEdit: EditScene;
  /** The courses of cameras that are not on the stage yet, by their paths. */
  writtenPaths: HalfWritten<string>;
  runSurface: (method: string, params: JsonObject, label: string) => void;
  /** From where one looks at the stage now. */
  viewpoint: () => { position: Vector; lookAt: Vector } | undefined;
}

const AXES = ['X', 'Y', 'Z'];
/**
 * The values are what set_environment receives as scenePreset. PlaceFields names 'film_studio' and
 * 'room' as its fallbacks, so both entries have to stay.
 */
const SETS = [
  { value: 'film_studio', label: '摄影棚' },
  { value: 'cyberpunk_street', label: '霓虹街道' },
  { value: 'sci_fi_corridor', label: '科幻走廊' },
  { value: 'wasteland_ruins', label: '废墟' },
  { value: 'room', label: '室内' },
];
/**
 * Keyed by pose id. An option without an entry here is shown with the label it brings itself.
 */
const POSES: Readonly<Record<string, string>> = {
  stand: '站立',
  tpose: 'T 字',
  walk: '行走',
  run: '奔跑',
  jump: '跳跃',
  sit: '坐下',
  squat: '蹲下',
  kneel: '跪下',
  lie: '躺下',
  drive: '驾驶',
  wave: '挥手',
  hands_up: '举手',
  bow: '鞠躬',
  akimbo: '叉腰',
  think: '思考',
  fight: '格斗',
  aim: '瞄准',
  sword: '持剑',
  spell: '施法',
};
/**
 * Keyed by body type; one that is missing here is shown by its raw name.
 */
const BODIES: Readonly<Record<string, string>> = {
  mannequin: '标准',
  slim: '纤细',
  athletic: '健壮',
  heavy: '厚实',
  child: '儿童',
};

/** What is selected, in fields; without a selection the place itself. */
export function DirectorInspector(props: DirectorInspectorProps) {
  const { scene, selectedId, readOnly, runSurface } = props;
  const t = useTranslate();
  // A selection whose thing has been removed finds nothing, so the inspector falls back to the
  // place by itself. Each group of fields is keyed by the id found: choosing another actor mounts
  // fresh fields instead of carrying half-typed text from the first to the second.
  const actor = scene.actors.find(({ id }) => id === selectedId);
  const prop = scene.props.find(({ id }) => id === selectedId);
  const path = scene.camPaths?.find(({ id }) => id === selectedId);
  // Without a code model the capture button stays off. Both check buttons stand outside the
  // fieldset, so read-only mode does not disable them.
  const hasModels = (scene.codeModels?.length ?? 0) > 0;
  return (
    <aside className="stage-inspector" aria-label={t('属性')}>
      <h2>{t('属性')}</h2>
      <fieldset disabled={readOnly}>
        {actor ? (
          <ActorFields key={actor.id} {...props} actor={actor} />
        ) : prop ? (
          <PropFields key={prop.id} {...props} prop={prop} />
        ) : path ? (
          <PathFields key={path.id} {...props} path={path} />
        ) : selectedId === PRIMARY_CAMERA ? (
          <CameraFields {...props} />
        ) : (
          <PlaceFields {...props} />
        )}
      </fieldset>
      <h3>{t('检查')}</h3>
      <div className="stage-review">
        <Button
          size="s"
          icon={ClipboardCheck}
          actionId="canvas.director-stage.diagnose"
          onClick={() => runSurface('scene.diagnostics', {}, t('机械诊断'))}
        >
          {t('机械诊断')}
        </Button>
        <Button
          size="s"
          icon={Grid3x3}
          disabled={!hasModels}
          actionId="canvas.director-stage.capture-models"
          onClick={() => runSurface('model.capture', { views: DIRECTOR_VIEWS }, t('七视图接触表'))}
        >
          {t('七视图')}
        </Button>
      </div>
    </aside>
  );
}

interface VectorFieldsProps {
  label: string;
  value: Vector;
  /** Each number is written into the place that the thing has by then. */
  onCommit: (change: (value: Vector) => Vector) => Promise<unknown>;
}

/**
 * Changes one axis at a time. with() returns a copy in which only the number at index differs, so
 * [1, 0, 2] with 3 typed under Y gives [1, 3, 2], and the scene's own array stays untouched. The
 * cast is needed because the copy is typed as a plain array of numbers. When X and Y are committed
 * shortly after each other, the rendered value may still hold the old X, which is why a function
 * is handed on and not a finished vector.
 */
function VectorFields({ label, value, onCommit }: VectorFieldsProps) {
  const t = useTranslate();
  return (
    <>
      <h3>{t(label)}</h3>
      <div className="stage-vector">
        {AXES.map((axis, index) => (
          <DirectorNumberField
            key={axis}
            label={axis}
            value={value[index]!}
            onCommit={(next) => onCommit((now) => now.with(index, next) as unknown as Vector)}
          />
        ))}
      </div>
    </>
  );
}

function NameField({ id, name, onEdit }: { id: string; name: string; onEdit: EditScene }) {
  const field = useWrittenField(name, async (text) => {
    // A blank name and an unchanged one cause no edit. The comparison is with the name as shown,
    // which callers may have translated, so leaving an untouched field does not write the
    // translation into the scene.
    const next = text.trim();
    if (next !== '' && next !== name) await onEdit([{ type: 'rename', id, name: next }], '重命名');
  });
  return (
    <TextField
      label="名称"
      value={field.value}
      onValueChange={field.write}
      onFocus={field.enter}
      onBlur={field.leave}
      onEnter={field.leave}
    />
  );
}

interface ColourChoiceProps {
  label: string;
  value: string;
  onCommit: (value: string) => Promise<unknown>;
}

/** While one drags through the colours, only the last one is worth an edit. */
function ColourChoice({ label, value, onCommit }: ColourChoiceProps) {
  // Unlike in the name field, entering and leaving are not reported here, so the hook alone
  // settles when a written colour reaches onCommit.
  const field = useWrittenField(value, onCommit);
  return <ColourField label={label} value={field.value} onInput={field.write} />;
}

interface RemoveButtonProps {
  id: string;
  onEdit: EditScene;
  /** Before it is gone. */
  onRemove?: () => void;
}

/**
 * Calls onRemove first and then sends the remove operation, without waiting for the edit to
 * finish. A caller that holds unsaved state for the thing has to drop it in onRemove, before the
 * edit can change the scene.
 */
function RemoveButton({ id, onEdit, onRemove }: RemoveButtonProps) {
  const t = useTranslate();
  return (
    <Button
      size="s"
      look="danger"
      icon={Trash2}
      actionId="canvas.director-stage.remove"
      onClick={() => {
        onRemove?.();
        void onEdit([{ type: 'remove', id }], '移除');
      }}
    >
      {t('移除')}
    </Button>
  );
}

/**
 * Picking from the union leaves the fields that actors and props share, which lets one component
 * place both.
 */
type Placed = Pick<
  DirectorActor | DirectorProp,
  'id' | 'position' | 'rotationY' | 'uniformScale' | 'visible'
>;

function PlacementFields({ entity, onEdit }: { entity: Placed; onEdit: EditScene }) {
  const t = useTranslate();
  // An absent scale reads as 1. An absent visible reads as shown, since the switch below is off
  // only for an explicit false.
  const { id, position, rotationY, uniformScale = 1, visible } = entity;
  // Enough for rotation and scale, which are single numbers and need nothing of the old value.
  const transform = (change: JsonObject) => onEdit([{ type: 'set_transform', id, ...change }], '变换');
  // One axis changes but the whole position is sent, so the other two are read from the scene that
  // onEdit passes in. Should the thing be missing there, the rendered entity supplies them.
  const move = (change: (value: Vector) => Vector) =>
    onEdit(({ actors, props }) => {
      const now = [...actors, ...props].find((each) => each.id === id) ?? entity;
      return [{ type: 'set_transform', id, position: change(now.position) }];
    }, '变换');
  return (
    <>
      <VectorFields label="位置" value={position} onCommit={move} />
      <div className="stage-vector">
        <DirectorNumberField
          label="朝向"
          value={rotationY}
          onCommit={(next) => transform({ rotationY: next })}
        />
        <DirectorNumberField
          label="缩放"
          value={uniformScale}
          onCommit={(next) => transform({ uniformScale: next })}
        />
      </div>
      <span className="stage-row">
        {t('显示')}
        <SettingsSwitch
          label="显示"
          checked={visible !== false}
          onChange={(next) => void onEdit([{ type: 'set_appearance', id, visible: next }], '显示')}
        />
      </span>
    </>
  );
}

function ActorFields({ actor, scene, onEdit }: DirectorInspectorProps & { actor: DirectorActor }) {
  const t = useTranslate();
  // The defaults fill the fields for an actor that lacks these values; they are not written to the
  // scene until the user commits a field.
  const { id, name, pose, color = '#6d6cff', bodyType = 'mannequin', height = 1.78 } = actor;
  // An actor may store its pose as an option's id or as the alias of that id. Both lead back to
  // the option id, the only form the select knows; without a match no pose is shown as chosen. A
  // new choice writes the option id.
  const pose_id = DIRECTOR_POSE_OPTIONS.find(
    (each) => each.id === pose || DIRECTOR_POSE_ALIASES.get(each.id) === pose,
  )?.id;
  // What counts as the actor's motion is the first clip on the first animation track that targets
  // it. Further clips are neither shown nor replaced here.
  const track = scene.camTimeline?.tracks.find((each) => each.kind === 'anim' && each.targetId === id);
  const [clip] = track?.clips ?? [];
  const look = (change: JsonObject) => onEdit([{ type: 'set_appearance', id, ...change }], '外观');
  // Swaps the motion in a single edit: the present clip is removed, then the new one is added with
  // 4000 ms, whatever the old one lasted. The entry for no motion only removes, and choosing it
  // without a clip leaves both lists empty, so no edit is sent.
  const play = (motionId: string) => {
    const removal = clip ? [{ type: 'remove_clip', id: clip.id }] : [];
    const addition =
      motionId === '' ? [] : [{ type: 'add_clip', kind: 'anim', targetId: id, motionId, duration: 4000 }];
    if (removal.length + addition.length > 0) void onEdit([...removal, ...addition], '动作');
  };
  return (
    <>
      <NameField id={id} name={name === LEAD_NAME ? t(name) : name} onEdit={onEdit} />
      <PlacementFields entity={actor} onEdit={onEdit} />
      <h3>{t('姿势')}</h3>
      <SettingsSelect
        label="姿势"
        value={pose_id ?? ''}
        options={DIRECTOR_POSE_OPTIONS.map((each) => ({
          value: each.id,
          label: POSES[each.id] ?? each.label,
        }))}
        actionUiId="canvas.director-stage.pose"
        onChange={(next) => void onEdit([{ type: 'set_pose', id, pose: next }], '姿势')}
      />
      <h3>{t('动作')}</h3>
      <SettingsSelect
        label="动作"
        value={clip?.pathId ?? ''}
        options={[
          { value: '', label: '无' },
          ...Object.keys(BUILTIN_MOTIONS).map((each) => ({ value: each, label: MOTIONS[each] ?? each })),
          ...(scene.customMotions ?? []).map((each) => ({ value: each.id, label: each.label || each.id })),
        ]}
        actionUiId="canvas.director-stage.motion"
        onChange={play}
      />
      <h3>{t('外观')}</h3>
      <SettingsSelect
        label="体型"
        value={bodyType}
        options={BODY_TYPE_NAMES.map((each) => ({ value: each, label: BODIES[each] ?? each }))}
        onChange={(next) => void look({ bodyType: next })}
      />
      <DirectorNumberField label="身高" value={height} onCommit={(next) => look({ height: next })} />
      <ColourChoice label="颜色" value={color} onCommit={(next) => look({ color: next })} />
      <RemoveButton id={id} onEdit={onEdit} />
    </>
  );
}

function PropFields({ prop, onEdit }: DirectorInspectorProps & { prop: DirectorProp }) {
  const t = useTranslate();
  const { id, name, type } = prop;
  // A name that only said what it was goes along with the kind.
  const change = (assetId: string) => {
    // A type that the catalogue does not know serves as its own label.
    const labelOf = (each: string) => PROP_TYPES.find((known) => known.type === each)?.label ?? each;
    // Both the raw type and its label are tested, since either may stand as the name. A 'crate'
    // named 'crate' takes the label of the new type, while one named 'Treasure' keeps its name.
    const renaming =
      name === type || name === labelOf(type) ? [{ type: 'rename', id, name: labelOf(assetId) }] : [];
    void onEdit([{ type: 'set_appearance', id, assetId }, ...renaming], '外观');
  };
  return (
    <>
      <NameField id={prop.id} name={propName(prop, t)} onEdit={onEdit} />
      <SettingsSelect
        label="类型"
        value={type}
        options={PROP_TYPES.map((each) => ({ value: each.type, label: each.label }))}
        actionUiId="canvas.director-stage.prop-kind"
        onChange={change}
      />
      <PlacementFields entity={prop} onEdit={onEdit} />
      <RemoveButton id={prop.id} onEdit={onEdit} />
    </>
  );
}

function PathFields(props: DirectorInspectorProps & { path: DirectorCameraPath }) {
  const { path, scene, onEdit, writtenPaths } = props;
  const t = useTranslate();
  // The source decides the lower part of the fields: with it the path is edited as text, without
  // it just the number of control points and the duration are shown.
  const { id, label, source, duration } = path;
  // The first clip on any track that plays this path. There may be none, and then the timing
  // fields are left out.
  const clip = scene.camTimeline?.tracks.flatMap(({ clips }) => clips).find(({ pathId }) => pathId === id);
  // Clips hold milliseconds while the fields show seconds: a start of 2500 appears as 2.5, and
  // typing 3 sends 3000. Without a clip nothing is sent.
  const change = async (next: JsonObject) =>
    clip && onEdit([{ type: 'set_clip', id: clip.id, ...next }], '时间线');
  return (
    <>
      <NameField id={id} name={label} onEdit={onEdit} />
      {clip && (
        <>
          <h3>{t('播放（秒）')}</h3>
          <div className="stage-vector">
            <DirectorNumberField
              label="开始"
              value={clip.start / 1000}
              onCommit={(next) => change({ start: next * 1000 })}
            />
            <DirectorNumberField
              label="时长"
              value={clip.duration / 1000}
              onCommit={(next) => change({ duration: next * 1000 })}
            />
          </div>
        </>
      )}
      {source === undefined ? (
        <p>
          {t('{points} 个控制点 · {seconds} 秒', { points: path.points.length, seconds: duration / 1000 })}
        </p>
      ) : (
        <PathSource key={id} id={id} source={source} written={writtenPaths} onEdit={onEdit} />
      )}
      <RemoveButton
        id={id}
        onEdit={onEdit}
        // What is still written there would bring the path back.
        onRemove={() => {
          // The text is dropped before keep() is called, and both happen before RemoveButton sends
          // the removal.
          writtenPaths.texts.delete(id);
          writtenPaths.keep();
        }}
      />
    </>
  );
}

function CameraFields({ scene, onEdit, viewpoint }: DirectorInspectorProps) {
  const t = useTranslate();
  // Serves changes that do not depend on the present camera. Position and target use the function
  // form instead, because a single axis has to be put into the vector of that moment.
  const change = (next: JsonObject) => onEdit([{ type: 'set_camera', ...next }], '摄像机');
  return (
    <>
      <p>▣ {t('主摄像机')}</p>
      <VectorFields
        label="位置"
        value={scene.cameraPos}
        onCommit={(next) =>
          onEdit((now) => [{ type: 'set_camera', position: next(now.cameraPos) }], '摄像机')
        }
      />
      <VectorFields
        label="注视点"
        value={scene.cameraTarget}
        onCommit={(next) =>
          onEdit((now) => [{ type: 'set_camera', lookAt: next(now.cameraTarget) }], '摄像机')
        }
      />
      <DirectorNumberField label="视角" value={scene.fov} onCommit={(fov) => change({ fov })} />
      <Button
        size="s"
        icon={Video}
        actionId="canvas.director-stage.use-view"
        onClick={() => {
          // Asked on the click and not on render, so it is the view of that moment; without one
          // nothing is sent. Its position and lookAt already bear the names that set_camera takes,
          // so both change in one operation, and the field of view is left alone.
          const seen = viewpoint();
          if (seen) void change(seen);
        }}
      >
        {t('使用当前视角')}
      </Button>
    </>
  );
}

function PlaceFields({ scene, onEdit }: DirectorInspectorProps) {
  const t = useTranslate();
  // A scene without a preset counts as 'film_studio', whereas one whose preset is not in SETS is
  // shown as 'room'. Neither is written back until the user chooses. The ground grid counts as on
  // unless showGround is explicitly false.
  const { environment = {}, scenePreset = 'film_studio' } = scene;
  const change = (next: JsonObject) => onEdit([{ type: 'set_environment', ...next }], '场景');
  return (
    <>
      <h3>{t('布景')}</h3>
      <SettingsSelect
        label="布景"
        value={SETS.some(({ value }) => value === scenePreset) ? scenePreset : 'room'}
        options={SETS}
        actionUiId="canvas.director-stage.set"
        onChange={(next) => void change({ scenePreset: next })}
      />
      <ColourChoice
        label="天空"
        value={environment.skyColor || '#080c15'}
        onCommit={(skyColor) => change({ skyColor })}
      />
      <span className="stage-row">
        {t('地面网格')}
        <SettingsSwitch
          label="地面网格"
          checked={environment.showGround !== false}
          onChange={(showGround) => void change({ showGround })}
        />
      </span>
    </>
  );
}
