/*
 * Asks which stretch of a take is to be spoken again and with what words, and hands both to
 * `onApply` as one `DialogueRepair`. The popover passes its remaining props on to `RepairFields`,
 * which holds stretch and words in one state and plays the take from an object URL. The waveform's
 * handles and the text field both write to that state, and nothing leaves it until the button is
 * pressed.
 */
import { AudioLines } from 'lucide-react';
import { useEffect, useState } from 'react';
import { AUDIO_VOICE_PREVIEW_MAX_TEXT } from '../../../config/contracts/media/audio-dialogue.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { AudioTrimWaveform } from '../../nodes/audio/audio-trim-waveform.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import type { Anchor } from '../../ui/surfaces/use-popover-placement.ts';
import type { DialogueRepair, DialogueTake } from '../draft/dialogue-take.ts';

export interface RepairPanelProps {
  open: boolean;
  anchor: Anchor;
  take: DialogueTake;
  disabled: boolean;
  onApply: (selection: DialogueRepair) => void;
  onClose: () => void;
}

/**
 * An `end` of 0 stands for the end of the take, whose length a constant can't know.
 */
const NOTHING: DialogueRepair = { start: 0, end: 0, text: '' };
const SHORTEST_S = 0.1;
const WIDTH = 460;

/** Has a stretch of a take spoken anew, with other words if one likes. Its length and place stay. */
export function RepairPanel({ open, anchor, onClose, ...fields }: RepairPanelProps) {
  return (
    <Popover
      open={open}
      anchor={anchor}
      label="补录一小段"
      width={WIDTH}
      align="end"
      actionId="dialogue.repair"
      onClose={onClose}
    >
      <RepairFields {...fields} />
    </Popover>
  );
}

function RepairFields({ take, disabled, onApply }: Omit<RepairPanelProps, 'open' | 'anchor' | 'onClose'>) {
  const t = useTranslate();
  const [selection, setSelection] = useState(NOTHING);
  const [url, setUrl] = useState('');
  useEffect(() => {
    // An object URL keeps its blob alive until it is revoked, hence the cleanup on a new take and
    // on unmount. At the first render `url` is still empty, so waveform and player wait for it.
    const address = URL.createObjectURL(take.blob);
    setUrl(address);
    return () => URL.revokeObjectURL(address);
  }, [take]);
  const seconds = take.durationMs / 1000;
  const { start, text } = selection;
  const end = selection.end || seconds;
  const move = (edge: 'start' | 'end', at: number) => {
    // A take shorter than 0.1 s lowers the least length to its own; otherwise the limits could
    // push `start` below 0 or `end` past the take.
    const least = Math.min(SHORTEST_S, seconds);
    // The moved edge stops at the border of the take and short of the other edge. With a 2 s take
    // and `end` at 0.8, dragging `start` to 0.75 gives 0.7. The edge at rest is written too, which
    // turns an `end` of 0 into a real time.
    const next =
      edge === 'start'
        ? { start: Math.min(Math.max(0, at), end - least), end }
        : { start, end: Math.max(Math.min(seconds, at), start + least) };
    setSelection({ ...selection, ...next });
  };
  return (
    <div className="dialogue-repair">
      {url && (
        <>
          <AudioTrimWaveform
            url={url}
            duration={seconds}
            start={start}
            end={end}
            disabled={disabled}
            onBoundary={move}
          />
          {/* biome-ignore lint/a11y/useMediaCaption: its words stand in the line */}
          <audio src={url} controls />
        </>
      )}
      <TextField
        label="这一段要说的话"
        value={text}
        maxLength={AUDIO_VOICE_PREVIEW_MAX_TEXT}
        data-initial-focus=""
        actionId="dialogue.repair-text"
        onValueChange={(next) => setSelection({ ...selection, text: next })}
      />
      <footer>
        <small className="dialogue-repair-hint">{t('拖动两侧选出要重说的一段。前后的声音一点不变。')}</small>
        <Button
          look="primary"
          icon={AudioLines}
          disabled={disabled || text.trim() === ''}
          actionId="dialogue.repair-apply"
          onClick={() => onApply({ start, end, text: text.trim() })}
        >
          {t('重说这一段')}
        </Button>
      </footer>
    </div>
  );
}
