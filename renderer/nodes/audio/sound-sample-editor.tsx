/*
 * Edits one sound sample: the parent owns the edit, and each control hands back a complete new one
 * through onChange. Every changed edit comes back as a prop, and after a short rest it is rendered
 * to a blob whose URL feeds the audio element. The waveform is drawn from the untouched sample, so
 * moving an edge or the gain doesn't compute the peaks again.
 */
import { Check, Play } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { type SoundEffectSample, soundEffectSeconds } from '../../media/sounds/sound-effect.ts';
import {
  changedSoundEffectEdit,
  longestFade,
  movedEdge,
  renderSoundEffectEdit,
  type SoundEffectEdit,
} from '../../media/sounds/sound-effect-edit.ts';
import { soundPeaks } from '../../media/waveforms.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CanvasParameterSlider } from '../../ui/controls/parameter-slider.tsx';
import { soundTime } from './audio-time.ts';
import { AudioTrimWaveform } from './audio-trim-waveform.tsx';

export interface SoundSampleEditorProps {
  sample: SoundEffectSample;
  edit: SoundEffectEdit;
  disabled: boolean;
  onChange: (edit: SoundEffectEdit) => void;
  onKeep: () => void;
}

const PEAKS = 64;
/** While an edge is dragged nothing is rendered. */
const REST_MS = 120;

/** Cuts a sound, makes it louder and fades it; what one hears is what is kept. */
export function SoundSampleEditor({ sample, edit, disabled, onChange, onKeep }: SoundSampleEditorProps) {
  const t = useTranslate();
  const [preview, setPreview] = useState<string>();
  const [isFading, setFading] = useState(false);
  const player = useRef<HTMLAudioElement>(null);
  const duration = soundEffectSeconds(sample);
  const peaks = useMemo(() => soundPeaks(sample.channels, PEAKS), [sample]);
  // Controls pass only the fields they touch; the rest comes from the current edit, so the parent
  // always receives a whole one.
  const change = (changed: Partial<SoundEffectEdit>) => onChange(changedSoundEffectEdit(edit, changed));

  // Each change of sample or edit starts the wait anew, so a drag with pauses under 120 ms renders
  // once, after it rests. The URL belongs to this run of the effect: cleanup either stops the
  // timer before a URL exists or revokes the one that was made, so blobs don't pile up.
  useEffect(() => {
    let url: string | undefined;
    const timer = setTimeout(() => {
      url = URL.createObjectURL(renderSoundEffectEdit(sample, edit).blob);
      setPreview(url);
    }, REST_MS);
    return () => {
      clearTimeout(timer);
      if (url) URL.revokeObjectURL(url);
    };
  }, [sample, edit]);

  const toggle = () => {
    const audio = player.current;
    // play() rejects when a pause or a new source interrupts it. That is ordinary here, so the
    // rejection is dropped.
    if (audio?.paused) void audio.play().catch(() => {});
    else audio?.pause();
  };
  // The upper limit is taken from the current edit, so it is asked for again whenever the cut
  // changes.
  const fade = (field: 'fadeIn' | 'fadeOut', label: string) => (
    <CanvasParameterSlider
      label={label}
      value={edit[field]}
      min={0}
      max={longestFade(edit)}
      step={0.01}
      disabled={disabled}
      editableValue
      formatValue={soundTime}
      onChange={(value) => change({ [field]: value })}
    />
  );
  return (
    <div className="sound-editor">
      <AudioTrimWaveform
        peaks={peaks}
        duration={duration}
        disabled={disabled}
        start={edit.start}
        end={edit.end}
        gain={edit.gain}
        onBoundary={(edge, seconds) => change(movedEdge(edit, edge, seconds, duration))}
        onGain={(gain) => change({ gain })}
      />
      <div className="sound-editor-row">
        <output>{`${soundTime(edit.start)}–${soundTime(edit.end)}`}</output>
        <Button
          icon={Play}
          disabled={disabled || !preview}
          actionId="canvas.audio-node.play-edit"
          onClick={toggle}
        >
          {t('播放 / 暂停')}
        </Button>
        <Button icon={Check} disabled={disabled} actionId="canvas.audio-node.keep-edit" onClick={onKeep}>
          {t('保存为调整版')}
        </Button>
      </div>
      {/* biome-ignore lint/a11y/useMediaCaption: a sound without words */}
      <audio ref={player} controls preload="metadata" src={preview} aria-label={t('音效试听')} />
      <Button size="s" look="quiet" aria-expanded={isFading} onClick={() => setFading(!isFading)}>
        {t('淡入淡出')}
      </Button>
      {isFading && (
        <div className="sound-editor-fades">
          {fade('fadeIn', '淡入')}
          {fade('fadeOut', '淡出')}
        </div>
      )}
    </div>
  );
}
