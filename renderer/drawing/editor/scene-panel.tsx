import { Plus, X } from 'lucide-react';
import {
  DRAWING_CUE_KINDS,
  DRAWING_SCENE_LIMITS,
  type DrawingCue,
  type DrawingCueKind,
  type DrawingScene,
} from '../../../config/contracts/drawingAnimation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { ColourField, NumberField } from '../../ui/controls/inline-fields.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { type SceneEdit, withDuration } from './scene-edits.ts';
import type { SceneEditing } from './use-scene-editing.ts';

const { sceneWidth, sceneHeight, fps, duration } = DRAWING_SCENE_LIMITS;
const MAX_CUES = 128;
const CUE_LABELS: Record<DrawingCueKind, string> = {
  scrape: '笔触',
  spark: '火花',
  jump: '跳起',
  land: '落地',
  burst: '爆开',
  chime: '铃声',
};
const CUE_OPTIONS = DRAWING_CUE_KINDS.map((value) => ({ value, label: CUE_LABELS[value] }));

export interface ScenePanelProps {
  scene: DrawingScene;
  time: number;
  disabled: boolean;
  editing: SceneEditing;
}

/** A film has even sides. */
const even = (value: number): number => 2 * Math.round(value / 2);

/** The sheet that all layers stand on, its pace and its sounds. */
export function ScenePanel({ scene, time, disabled, editing }: ScenePanelProps) {
  const t = useTranslate();
  const set = (values: Partial<DrawingScene>) => editing.preview((before) => ({ ...before, ...values }));
  const cues = scene.cues ?? [];
  const withCues =
    (change: (cues: readonly DrawingCue[]) => DrawingCue[]): SceneEdit =>
    (before) => ({ ...before, cues: change(before.cues ?? []) });
  const setCue = (index: number, values: Partial<DrawingCue>) =>
    withCues((all) => all.with(index, { ...all[index]!, ...values }));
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
      <section>
        <header>
          <h4>{t('音效')}</h4>
          <Button
            look="quiet"
            size="s"
            icon={Plus}
            disabled={disabled || cues.length >= MAX_CUES}
            actionId="canvas.drawing.add-cue"
            onClick={() => editing.apply(withCues((all) => [...all, { kind: 'chime', time, gain: 0.6 }]))}
          >
            {t('在此刻添加')}
          </Button>
        </header>
        {cues.map((cue, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: sounds have no name of their own
          <div key={index} className="drawing-cue">
            <SettingsSelect
              label="音效"
              value={cue.kind}
              options={CUE_OPTIONS}
              disabled={disabled}
              onChange={(kind) => editing.apply(setCue(index, { kind: kind as DrawingCueKind }))}
            />
            <NumberField
              label="时间"
              value={cue.time}
              min={0}
              max={scene.duration}
              step={0.1}
              disabled={disabled}
              onInput={(seconds) => editing.preview(setCue(index, { time: seconds }))}
            />
            <NumberField
              label="音量"
              value={cue.gain}
              min={0}
              max={1}
              step={0.1}
              disabled={disabled}
              onInput={(gain) => editing.preview(setCue(index, { gain }))}
            />
            <IconButton
              icon={X}
              label="移除音效"
              disabled={disabled}
              onClick={() => editing.apply(withCues((all) => all.toSpliced(index, 1)))}
            />
          </div>
        ))}
      </section>
    </>
  );
}
