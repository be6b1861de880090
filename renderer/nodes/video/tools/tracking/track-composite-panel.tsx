/*
 * Edits a plan of which objects in a film are followed, where they are at certain moments, which
 * effects go with them and whether the picture moves with one. The plan isn't kept in state: each
 * render builds it from the settings, and an edit sends a new plan up through onChange. Only the
 * chosen object and the moment shown are local. An unfinished plan may stay in the settings; its
 * problem is shown and the form isn't ready until it is solved.
 */
import { Plus, Trash2, X } from 'lucide-react';
import { useState } from 'react';
import {
  normalizeVideoTrackingRecipe,
  type TrackingMotion,
  type TrackingTarget,
} from '../../../../../config/contracts/media/video-tracking-recipe.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { TextField } from '../../../../ui/controls/field.tsx';
import { IconButton } from '../../../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../../../ui/controls/select.tsx';
import { SettingsCheckbox } from '../../../../ui/controls/switch.tsx';
import { ImageToolHandles } from '../../../image/handles/image-tool-handles.tsx';
import { FilmStill } from '../film-still.tsx';
import { VideoToolForm } from '../video-tool-form.tsx';
import type { VideoToolPanelProps } from '../video-tool-panel-props.ts';
import {
  keyframeAt,
  MOST_LAYERS,
  MOST_TARGETS,
  newLayer,
  newTarget,
  planProblem,
  type TrackingPlan,
  trackingPlan,
  withKeyframe,
  withLayer,
  withoutKeyframe,
  withoutTarget,
  withTarget,
} from './recipe-edits.ts';
import { TrackingLayerFields } from './tracking-layer-fields.tsx';
import './track-composite-panel.css';

/**
 * These values reach the plan through a type cast, as do those of the two lists below, so the
 * compiler won't notice one that the recipe's type lacks.
 */
const MODES = [
  { value: 'plane', label: '平面（跟随透视）' },
  { value: 'point', label: '点（只跟随位置）' },
  { value: 'mesh', label: '局部变形（布料、面部）' },
  { value: 'fixed', label: '固定在画面' },
];
const MOTIONS = [
  { value: 'none', label: '画面保持原样' },
  { value: 'stabilize', label: '以此对象防抖' },
  { value: 'follow', label: '画面跟随此对象' },
];
const ASPECTS = [
  { value: 'source', label: '原画幅' },
  { value: '16:9', label: '16:9' },
  { value: '9:16', label: '9:16' },
  { value: '1:1', label: '1:1' },
];
const WIDTH = 460;

/** Marks things in a film and puts effects on them that go along. */
export function TrackCompositePanel(props: VideoToolPanelProps) {
  const { tool, title, anchor, film, settings, disabled, onChange, onClose, onApply } = props;
  const t = useTranslate();
  const labelOf = (number: number) => t('对象 {number}', { number });
  // With no stored objects this makes a first one on each render. It enters the settings with the
  // first edit, which writes the whole plan, but can be applied without any.
  const plan = trackingPlan(settings, labelOf(1));
  const [chosenId, setChosenId] = useState('');
  // Shared by the still, the handles and the corrections: keyframes are read and written at this
  // time. It stays the same when another object is chosen.
  const [time, setTime] = useState(0);
  // The empty start value and the id of a removed object match nothing and fall back to the first
  // object, so removing needs no reset of the choice. A first one exists because trackingPlan
  // fills an empty list and the last object's remove button is disabled.
  const target = plan.targets.find(({ id }) => id === chosenId) ?? plan.targets[0]!;
  // This runs the same normalizing as onApply, so a broken rule shows up here as a message and not
  // first as an error thrown on applying.
  const problem = planProblem(plan);
  // Replaces the recipe whole and keeps the other settings. Edits build on the plan of this
  // render, so one event should send one change: a second would start from the same plan and drop
  // the first.
  const change = (trackingRecipe: TrackingPlan) => onChange({ ...settings, trackingRecipe });
  // The object is found by its id, so an edit has to keep that; with another id nothing would
  // match and the edit would be lost.
  const changeTarget = (changed: TrackingTarget) => change(withTarget(plan, changed));
  const add = () => {
    // The label counts objects while the id avoids those in use, so they can differ: with only
    // object-2 left, the next is labelled 2 but gets the id object-3.
    const added = newTarget(plan.targets, labelOf(plan.targets.length + 1));
    change({ ...plan, targets: [...plan.targets, added] });
    // Until the settings with the new object come back as props, this id matches nothing and the
    // first object is shown.
    setChosenId(added.id);
  };
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      width={WIDTH}
      isReady={problem === undefined}
      onApply={() => onApply({ trackingRecipe: normalizeVideoTrackingRecipe(plan) })}
    >
      <div className="tracking-row">
        <SettingsSelect
          label="跟踪对象"
          value={target.id}
          options={plan.targets.map(({ id, label }) => ({ value: id, label: label || id }))}
          disabled={disabled}
          actionUiId="canvas.video-tool.track-composite.object"
          onChange={setChosenId}
        />
        <IconButton
          icon={Plus}
          label="添加对象"
          disabled={disabled || plan.targets.length >= MOST_TARGETS}
          actionId="canvas.video-tool.track-composite.add-object"
          onClick={add}
        />
        <IconButton
          icon={Trash2}
          label="移除对象"
          disabled={disabled || plan.targets.length === 1}
          onClick={() => change(withoutTarget(plan, target.id))}
        />
      </div>
      <FilmStill url={film.url} time={time} duration={film.duration} disabled={disabled} onTime={setTime}>
        <ImageToolHandles
          tool="track"
          selectionUrl=""
          settings={settings}
          disabled={disabled}
          quad={keyframeAt(target, time).quad}
          quadStrokes={target.maskStrokes}
          onQuadChange={(quad) => changeTarget(withKeyframe(target, time, { quad }))}
          onChange={() => {}}
        />
      </FilmStill>
      <Corrections target={target} time={time} disabled={disabled} onTime={setTime} onChange={changeTarget} />
      <TextField
        label="名称"
        value={target.label}
        maxLength={80}
        disabled={disabled}
        onValueChange={(label) => changeTarget({ ...target, label })}
      />
      <SettingsSelect
        label="跟踪方式"
        value={target.mode}
        options={MODES}
        disabled={disabled}
        actionUiId="canvas.video-tool.track-composite.mode"
        onChange={(mode) => changeTarget({ ...target, mode: mode as TrackingTarget['mode'] })}
      />
      <ul className="tracking-layers" aria-label={t('局部效果')}>
        {target.layers.map((layer, index) => (
          <TrackingLayerFields
            // biome-ignore lint/suspicious/noArrayIndexKey: effects have no names
            key={`${target.id} ${index}`}
            layer={layer}
            disabled={disabled}
            onChange={(patch) => changeTarget(withLayer(target, index, patch))}
            onRemove={() => changeTarget({ ...target, layers: target.layers.toSpliced(index, 1) })}
          />
        ))}
      </ul>
      <Button
        size="s"
        look="quiet"
        icon={Plus}
        disabled={disabled || target.layers.length >= MOST_LAYERS}
        actionId="canvas.video-tool.track-composite.add-effect"
        onClick={() => changeTarget({ ...target, layers: [...target.layers, newLayer('text')] })}
      >
        {t('添加效果')}
      </Button>
      <Framing
        plan={plan}
        target={target}
        disabled={disabled}
        onChange={(motion) => change({ ...plan, motion })}
      />
      <SettingsCheckbox
        label="跟丢时隐藏效果，继续处理"
        checked={plan.lostPolicy === 'hide'}
        disabled={disabled}
        onChange={(isHidden) => change({ ...plan, lostPolicy: isHidden ? 'hide' : 'fail' })}
      />
      {problem && <p className="tracking-problem">{t(problem)}</p>}
    </VideoToolForm>
  );
}

interface CorrectionsProps {
  target: TrackingTarget;
  time: number;
  disabled: boolean;
  /**
   * Moves the panel's moment, so the still and the handles go to the chosen correction as well.
   */
  onTime: (time: number) => void;
  /**
   * Gets the whole object with its new keyframes. Ticking the checkbox where no keyframe is makes
   * one there with the current place, and it holds until the next keyframe, which has its own
   * visibility.
   */
  onChange: (target: TrackingTarget) => void;
}

/** Where the user has said himself where the object is. */
function Corrections({ target, time, disabled, onTime, onChange }: CorrectionsProps) {
  const t = useTranslate();
  // May have been set earlier than the moment shown: with keyframes at 0 and 2, it is the one at 2
  // when the time is 3. The list marks it by identity, so it has to come from the same target.
  const current = keyframeAt(target, time);
  // The keyframe at 0 is the starting place, which withoutKeyframe keeps, so no button is offered
  // for it. The others are removed by their exact time, which is also their key in the list.
  const later = target.keyframes.filter((keyframe) => keyframe.time > 0);
  return (
    <>
      <p>{t('把四角放到对象上。之后若跟偏，到那一刻再移动四角。')}</p>
      {later.length > 0 && (
        <ul className="tracking-corrections" aria-label={t('校正')}>
          {later.map((keyframe) => (
            <li key={keyframe.time} data-current={keyframe === current || undefined}>
              <button type="button" onClick={() => onTime(keyframe.time)}>
                {keyframe.time.toFixed(2)} s
              </button>
              <IconButton
                icon={X}
                label="移除校正"
                disabled={disabled}
                onClick={() => onChange(withoutKeyframe(target, keyframe.time))}
              />
            </li>
          ))}
        </ul>
      )}
      <SettingsCheckbox
        label="对象从这一刻起不在画面里"
        checked={!current.visible}
        disabled={disabled}
        onChange={(isGone) => onChange(withKeyframe(target, time, { visible: !isGone }))}
      />
    </>
  );
}

interface FramingProps {
  plan: TrackingPlan;
  target: TrackingTarget;
  disabled: boolean;
  /**
   * Gets the whole motion, so zoom and aspect have to be carried along when the mode changes.
   */
  onChange: (motion: TrackingMotion) => void;
}

/** The picture itself may hold on to an object. */
function Framing({ plan: { motion }, target, disabled, onChange }: FramingProps) {
  // The plan has one motion for all objects. While object-1 is followed and object-2 is chosen,
  // the select reads 'none' and the aspect is hidden; choosing 'follow' then writes object-2 as
  // the target and takes the motion away from object-1. The mode is checked too, because targetId
  // stays set after 'none' is chosen.
  const isOfTarget = motion.mode !== 'none' && motion.targetId === target.id;
  const mode = isOfTarget ? motion.mode : 'none';
  return (
    <div className="tracking-row">
      <SettingsSelect
        label="重构图"
        value={mode}
        options={MOTIONS}
        disabled={disabled}
        onChange={(next) =>
          onChange({ ...motion, mode: next as TrackingMotion['mode'], targetId: target.id })
        }
      />
      {isOfTarget && (
        <SettingsSelect
          label="画幅"
          value={motion.aspect}
          options={ASPECTS}
          disabled={disabled}
          onChange={(aspect) => onChange({ ...motion, aspect: aspect as TrackingMotion['aspect'] })}
        />
      )}
    </div>
  );
}
