/*
 * Edits a list of timed sounds in a scene without knowing where the scene keeps them. `read`
 * supplies the rows, and a change to them is wrapped into a scene edit that reads, changes and
 * writes again. Adding, removing and choosing go to `editing.apply`, while time and volume go to
 * `editing.preview`. Rows are known by their index alone, so the order of the list must survive
 * reading and writing.
 */
import { Plus, X } from 'lucide-react';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { NumberField } from '../../ui/controls/inline-fields.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { SelectOption } from '../../ui/controls/select-option.ts';
import type { SceneEdit } from './scene-edits.ts';
import type { SceneEditing } from './use-scene-editing.ts';

/** One that is heard from a moment on: which one it is stands in its value. */
export interface HeardSound {
  /**
   * Matches the value of one of the options, such as a cue kind or an asset ID.
   */
  value: string;
  time: number;
  gain: number;
}

export interface SoundListProps {
  title: string;
  scene: DrawingScene;
  time: number;
  disabled: boolean;
  editing: SceneEditing;
  options: readonly SelectOption[];
  /** Comes with a press. */
  first: string;
  firstGain: number;
  /**
   * Adding is disabled once the list has this many. With 0 nothing can be added, but rows that
   * exist can still be changed and removed.
   */
  most: number;
  actionId: string;
  /**
   * The counterpart of `write`: what one returns the other must accept, in the same order.
   */
  read: (scene: DrawingScene) => readonly HeardSound[];
  write: (scene: DrawingScene, sounds: readonly HeardSound[]) => DrawingScene;
}

export function SoundList(props: SoundListProps) {
  const { title, scene, time, disabled, editing, options, first, firstGain, most, read, write } = props;
  const t = useTranslate();
  const sounds = read(scene);
  // Reads the list from the scene that the edit is given, not from the one last rendered, so edits
  // that follow each other closely build on one another.
  const changed =
    (change: (sounds: readonly HeardSound[]) => readonly HeardSound[]): SceneEdit =>
    (before) =>
      write(before, change(read(before)));
  // Replaces one row in a copy of the list. Nothing sorts by time here, so a row keeps its place
  // and its key while its time is being changed.
  const set = (index: number, values: Partial<HeardSound>) =>
    changed((all) => all.with(index, { ...all[index]!, ...values }));
  return (
    <section>
      <header>
        <h4>{t(title)}</h4>
        <Button
          look="quiet"
          size="s"
          icon={Plus}
          disabled={disabled || sounds.length >= most}
          actionId={props.actionId}
          onClick={() => editing.apply(changed((all) => [...all, { value: first, time, gain: firstGain }]))}
        >
          {t('在此刻添加')}
        </Button>
      </header>
      {sounds.map((sound, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: sounds have no name of their own
        <div key={index} className="drawing-cue">
          <SettingsSelect
            label={title}
            value={sound.value}
            options={options}
            disabled={disabled}
            onChange={(value) => editing.apply(set(index, { value }))}
          />
          <NumberField
            label="时间"
            value={sound.time}
            min={0}
            max={scene.duration}
            step={0.1}
            disabled={disabled}
            onInput={(seconds) => editing.preview(set(index, { time: seconds }))}
          />
          <NumberField
            label="音量"
            value={sound.gain}
            min={0}
            max={1}
            step={0.1}
            disabled={disabled}
            onInput={(gain) => editing.preview(set(index, { gain }))}
          />
          <IconButton
            icon={X}
            label="移除音效"
            disabled={disabled}
            onClick={() => editing.apply(changed((all) => all.toSpliced(index, 1)))}
          />
        </div>
      ))}
    </section>
  );
}
