/*
 * Shows the settings of the whole drawing and, below them, one list for its cues and one for the
 * project sounds it plays. Values that are typed or picked as a colour go to `editing.preview`,
 * and the paper checkbox goes to `editing.apply`, in both cases as a function of the scene before.
 * Both lists are the same component: the read and write pairs at the end turn cues and sounds into
 * its common shape and back. The project list also shows when the project offers no sound but the
 * scene has a sounds array.
 */
import {
  DRAWING_CUE_KINDS,
  DRAWING_SCENE_LIMITS,
  type DrawingCueKind,
  type DrawingScene,
} from '../../../config/contracts/drawingAnimation.ts';
import { ColourField, NumberField } from '../../ui/controls/inline-fields.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { withDuration } from './scene-edits.ts';
import { type HeardSound, SoundList } from './sound-list.tsx';
import { type SoundSourceOption, UNNAMED_SOUND } from './sound-sources.ts';
import type { SceneEditing } from './use-scene-editing.ts';

const { sceneWidth, sceneHeight, fps, duration, maxCues, maxSounds } = DRAWING_SCENE_LIMITS;
/**
 * The Record type demands a label for each cue kind, so a new kind fails the type check until it
 * is named here.
 */
const CUE_LABELS: Record<DrawingCueKind, string> = {
  scrape: '笔触',
  spark: '火花',
  jump: '跳起',
  land: '落地',
  burst: '爆开',
  chime: '铃声',
};
/**
 * The order in the menu is that of DRAWING_CUE_KINDS, not that of the labels.
 */
const CUE_OPTIONS = DRAWING_CUE_KINDS.map((value) => ({ value, label: CUE_LABELS[value] }));

export interface ScenePanelProps {
  scene: DrawingScene;
  time: number;
  disabled: boolean;
  editing: SceneEditing;
  /** Of the project. */
  sounds: readonly SoundSourceOption[];
}

/** A film has even sides. */
const even = (value: number): number => 2 * Math.round(value / 2);

/** The sheet that all layers stand on, its pace and its sounds. */
export function ScenePanel({ scene, time, disabled, editing, sounds }: ScenePanelProps) {
  // Overwrites fields of the scene and touches nothing else, so a new width or height leaves the
  // layers' positions as they are. The duration must not go through here: withDuration also cuts
  // keyframes and drops the cues and sounds that lie after the new end.
  const set = (values: Partial<DrawingScene>) => editing.preview((before) => ({ ...before, ...values }));
  return (
    <>
      <section>
        <div className="drawing-pair">
          <NumberField
            label="宽"
            value={scene.width}
            min={sceneWidth[0]}
            max={sceneWidth[1]}
            step={2}
            disabled={disabled}
            onInput={(width) => set({ width: even(width) })}
          />
          <NumberField
            label="高"
            value={scene.height}
            min={sceneHeight[0]}
            max={sceneHeight[1]}
            step={2}
            disabled={disabled}
            onInput={(height) => set({ height: even(height) })}
          />
          <NumberField
            label="时长"
            value={scene.duration}
            min={duration[0]}
            max={duration[1]}
            step={0.5}
            disabled={disabled}
            onInput={(seconds) => editing.preview((before) => withDuration(before, seconds))}
          />
          <NumberField
            label="帧率"
            value={scene.fps}
            min={fps[0]}
            max={fps[1]}
            disabled={disabled}
            onInput={(rate) => set({ fps: Math.round(rate) })}
          />
        </div>
        <ColourField
          label="背景"
          value={scene.background}
          disabled={disabled}
          onInput={(background) => set({ background })}
        />
        <SettingsCheckbox
          label="暖色纸纹"
          checked={scene.paper !== undefined}
          disabled={disabled}
          onChange={(isOn) =>
            editing.apply(({ paper, ...rest }) => (isOn ? { ...rest, paper: 'warm-grain' } : rest))
          }
        />
      </section>
      <SoundList
        {...{ scene, time, disabled, editing }}
        title="音效"
        options={CUE_OPTIONS}
        first="chime"
        firstGain={0.6}
        most={maxCues}
        actionId="canvas.drawing.add-cue"
        read={readCues}
        write={writeCues}
      />
      {(sounds.length > 0 || scene.sounds) && (
        <SoundList
          {...{ scene, time, disabled, editing }}
          title="项目声音"
          options={soundOptions(sounds, scene)}
          first={sounds[0]?.assetId ?? ''}
          firstGain={1}
          most={sounds.length > 0 ? maxSounds : 0}
          actionId="canvas.drawing.add-sound"
          read={readSounds}
          write={writeSounds}
        />
      )}
    </>
  );
}

/**
 * A scene without cues reads as an empty list. Only `kind` is renamed, and the other fields pass
 * through as they are, so writeCues can restore the same cue.
 */
const readCues = ({ cues = [] }: DrawingScene): HeardSound[] =>
  cues.map(({ kind: value, ...heard }) => ({ value, ...heard }));
/**
 * The cast holds as long as the values come from CUE_OPTIONS or from the first one, "chime".
 */
const writeCues = (scene: DrawingScene, sounds: readonly HeardSound[]): DrawingScene => ({
  ...scene,
  cues: sounds.map(({ value, ...heard }) => ({ kind: value as DrawingCueKind, ...heard })),
});
const readSounds = ({ sounds = [] }: DrawingScene): HeardSound[] =>
  sounds.map(({ assetId: value, ...heard }) => ({ value, ...heard }));
/**
 * Removing the last sound leaves an empty array, not a missing field. An empty array is still
 * truthy, so the list stays in the panel, and with no project sounds its limit of 0 keeps the add
 * button disabled.
 */
const writeSounds = (scene: DrawingScene, sounds: readonly HeardSound[]): DrawingScene => ({
  ...scene,
  sounds: sounds.map(({ value, ...heard }) => ({ assetId: value, ...heard })),
});

/** One whose card has gone stays chosen. */
function soundOptions(sounds: readonly SoundSourceOption[], { sounds: used = [] }: DrawingScene) {
  const known = sounds.map(({ assetId: value, label }) => ({ value, label }));
  // The set makes one option of a missing asset that is used several times. With a and b in the
  // project and a, c and c in the scene, the options are a, b and c, the last under the unnamed
  // label.
  const gone = new Set(
    used.map(({ assetId }) => assetId).filter((id) => known.every(({ value }) => value !== id)),
  );
  return [...known, ...[...gone].map((value) => ({ value, label: UNNAMED_SOUND }))];
}
