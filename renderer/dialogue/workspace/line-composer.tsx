/*
 * Draws one line of the script with its role, text field, send button, settings, take and tone
 * editor. The component keeps only what is passing, namely the chosen words and the open tone;
 * every lasting change goes out through LineActions with the line's id and comes back as new
 * props. Whether the line has an audioAssetId splits its behaviour: with one, it plays project
 * audio and offers only the pause as a setting; without one, it is spoken by the model and can
 * have tones, voices and a delivery.
 */
import { AudioLines, Ellipsis, MessageSquareQuote, Pause, Play, RotateCcw, Volume2 } from 'lucide-react';
import { memo, useRef, useState } from 'react';
import { withoutAbsent } from '../../../config/contracts/json-values.ts';
import { AUDIO_VOICE_PREVIEW_MAX_TEXT } from '../../../config/contracts/media/audio-dialogue.ts';
import {
  AUDIO_DIALOGUE_MAX_MONITOR_TEXT,
  AUDIO_DIALOGUE_MAX_PAUSE_MS,
  type AudioDialogueLine,
  type AudioDialogueRole,
  type DialogueDelivery,
  type TextSpan,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { hasAudioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { AudioModelSettings, VoiceAdjustmentControls } from '../../nodes/audio/audio-model-settings.tsx';
import { soundTime } from '../../nodes/audio/audio-time.ts';
import { MediaComposer } from '../../nodes/composer/media-composer.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { NumberField } from '../../ui/controls/inline-fields.tsx';
import { MenuButton } from '../../ui/surfaces/menu.tsx';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import type { DialogueTake, DialogueVoiceOption } from '../draft/dialogue-take.ts';
import { shownRoleName } from '../draft/script-edits.ts';
import type { DialogueModelOption } from '../speech/speech-models.ts';
import { RoleFace } from '../timeline/role-face.tsx';
import type { LineText } from './line-text.ts';
import { LineTextField } from './line-text-field.tsx';
import { ReferenceVoices } from './reference-voices.tsx';
import { type OpenTone, ToneEditor, toneOfSelection } from './tone-editor.tsx';

/** What the workspace does for a line. Always the same object. */
export interface LineActions {
  /**
   * Merges by field: delivery is handed over whole, so a caller has to carry along the parts of it
   * that stay.
   */
  change(lineId: string, patch: Partial<AudioDialogueLine>): void;
  write(lineId: string, text: string): void;
  tone(lineId: string, tone: OpenTone, label: string | undefined): void;
  speak(lineId: string): void;
  play(lineId: string): void;
  repair(lineId: string): void;
  keep(lineId: string): void;
  remove(lineId: string): void;
  select(lineId: string): void;
  assignRole(lineId: string, anchor: HTMLElement): void;
  /**
   * Takes no line id, because modelId in LineSpeech is shared by the lines.
   */
  chooseModel(modelId: string): void;
}

/** What all lines are spoken with. */
export interface LineSpeech {
  readonly projectId: string;
  readonly catalog: VoiceCatalogView;
  readonly voices: readonly DialogueVoiceOption[];
  readonly models: readonly DialogueModelOption[];
  readonly modelId: string;
  readonly modelLabel: string;
  /**
   * Not the last word: a line with an audioAssetId shows no tones even when this is true.
   */
  readonly hasTones: boolean;
}

export interface LineComposerProps {
  line: AudioDialogueLine;
  number: number;
  /**
   * May be undefined; face and name are then drawn without a role.
   */
  role: AudioDialogueRole | undefined;
  roleVoice: DialogueVoiceOption | undefined;
  color: string;
  /** That fits the line, or was made of other words. */
  take: DialogueTake | undefined;
  /**
   * Counts only together with a take. True makes the line ready, false makes it stale and marks
   * the length as outdated.
   */
  isCurrent: boolean;
  isActive: boolean;
  isPlaying: boolean;
  isBusy: boolean;
  disabled: boolean;
  speech: LineSpeech;
  actions: LineActions;
}

/** One line of the script: who says it, what, and how. */
export const LineComposer = memo(function LineComposer(props: LineComposerProps) {
  const { line, number, role, color, take, isCurrent, isActive, isPlaying, disabled, speech, actions } =
    props;
  const t = useTranslate();
  const editor = useRef<LineText | null>(null);
  const toneAnchor = useRef<HTMLElement | null>(null);
  // Follows the selection in the text field, and is undefined for a mere caret. It is passed back
  // as highlight only while a tone is open, when the focus may have moved to the tone editor.
  const [chosen, setChosen] = useState<TextSpan>();
  const [openTone, setOpenTone] = useState<OpenTone | null>(null);
  const label = t('第 {number} 句', { number });
  // Decides the text limit, the tones, the settings and what sending means.
  const isRecorded = line.audioAssetId !== undefined;
  const hasTones = speech.hasTones && !isRecorded;
  const limit = isRecorded ? AUDIO_DIALOGUE_MAX_MONITOR_TEXT : AUDIO_VOICE_PREVIEW_MAX_TEXT;
  // Both ways to a tone end here: a click on a sentence's label, with no words given, and the
  // button, which works from the selection. Without a tone nothing opens. The anchor is stored
  // before the state is set, so it is in place when ToneEditor renders open.
  const editTone = (tone: OpenTone | undefined, anchor: HTMLElement) => {
    if (!tone) return;
    toneAnchor.current = anchor;
    setOpenTone(tone);
  };
  // Shared by the send button and the shortcut in the text field. A line with an audioAssetId has
  // nothing to generate, so it is played.
  const send = () => (isRecorded ? actions.play(line.id) : actions.speak(line.id));
  // Without a take isCurrent is ignored: the line is missing. A take made of other words makes it
  // stale, and can still be played.
  const state = take ? (isCurrent ? 'ready' : 'stale') : 'missing';
  // React's focus event bubbles, so focusing any control in the item selects the line, not only
  // its text field.
  return (
    <li
      className="dialogue-line"
      data-line-id={line.id}
      data-active={isActive || undefined}
      data-state={state}
      onFocus={() => actions.select(line.id)}
    >
      <button
        type="button"
        className="dialogue-line-role"
        disabled={disabled}
        aria-label={`${label} ${t('分配角色')} ${shownRoleName(role, t)}`}
        aria-haspopup="dialog"
        data-action-ui-id="dialogue.assign-role"
        onClick={({ currentTarget }) => actions.assignRole(line.id, currentTarget)}
      >
        <RoleFace projectId={speech.projectId} role={role} color={color} />
        <span dir="auto">{shownRoleName(role, t)}</span>
      </button>
      <MediaComposer
        kind="audio"
        label={label}
        modelId={speech.modelId}
        modelLabel={speech.modelLabel}
        modelOptions={speech.models}
        prompt={line.text}
        promptLabel={`${label}${t('台词')}`}
        promptLimit={limit}
        promptField={
          <LineTextField
            line={line}
            name={`${label}${t('台词')}`}
            placeholder={t('写下这句台词…')}
            limit={limit}
            disabled={disabled}
            hasTones={hasTones}
            highlight={openTone ? chosen : undefined}
            editorRef={editor}
            onText={(text) => actions.write(line.id, text)}
            onSelect={setChosen}
            onSend={send}
            onTone={(sentence, anchor) => editTone({ sentence, words: undefined }, anchor)}
          />
        }
        choices={
          hasTones && (
            <Button
              size="s"
              look="quiet"
              icon={MessageSquareQuote}
              disabled={disabled || line.text.trim() === ''}
              data-hover-label={t('先选中文字，只让这几个字用这种语气')}
              actionId="dialogue.add-tone"
              // The chosen words stay chosen.
              onMouseDown={(event) => event.preventDefault()}
              onClick={({ currentTarget }) => editTone(toneOfSelection(line.text, chosen), currentTarget)}
            >
              {t('语气')}
            </Button>
          )
        }
        settings={<LineSettings {...props} />}
        settingsSummary="配音设置"
        disabled={disabled}
        sendDisabled={props.isBusy || (isRecorded ? !take : line.text.trim() === '')}
        sendLabel={isRecorded ? '试听' : take ? '重做这句' : '生成'}
        sendName={isRecorded ? t('试听项目音频') : t(take ? '重做{line}' : '生成{line}', { line: label })}
        sendIcon={isRecorded ? Volume2 : take ? RotateCcw : AudioLines}
        onModelChange={actions.chooseModel}
        onPromptChange={(text) => actions.write(line.id, text)}
        onSend={send}
      />
      <div className="dialogue-line-take">
        {take && (
          <>
            <IconButton
              icon={isPlaying ? Pause : Play}
              label={t('试听{line}', { line: label })}
              pressed={isPlaying}
              actionId="dialogue.play-line"
              onClick={() => actions.play(line.id)}
            />
            <small
              className="dialogue-line-length"
              data-outdated={!isCurrent || undefined}
              title={isCurrent ? undefined : t('台词已改，这是改之前的录音')}
            >
              {soundTime(take.durationMs / 1000)}
            </small>
          </>
        )}
        <MenuButton
          label="更多"
          icon={Ellipsis}
          iconOnly
          size="s"
          align="end"
          entries={[
            {
              id: 'repair',
              label: '补录一小段',
              disabled: !take || props.isBusy || disabled,
              // Works on an existing sound, so the entry is off without a take, and also while
              // isBusy or disabled is set. A stale take is enough.
              onSelect: () => actions.repair(line.id),
            },
            {
              id: 'keep',
              label: '另存为项目素材',
              disabled: !take || props.isBusy || disabled,
              // Same conditions as for the repair: what is kept is the take, which has to be
              // there.
              onSelect: () => actions.keep(line.id),
            },
            '-',
            {
              id: 'remove',
              label: '删除台词',
              danger: true,
              disabled,
              // Needs no take, so an empty line can be removed as well; only disabled holds it
              // back.
              onSelect: () => actions.remove(line.id),
            },
          ]}
        />
      </div>
      <ToneEditor
        open={openTone}
        anchor={toneAnchor}
        line={line}
        onWrite={(tone, text) => actions.tone(line.id, tone, text)}
        onClose={() => setOpenTone(null)}
      />
    </li>
  );
});

/** What is as the model has it counts as not set: the line stays the same for it. */
function withDelivery(line: AudioDialogueLine, patch: Stored<NodeData>): DialogueDelivery | undefined {
  // The patch is spread last and wins over what the line has. The four fields with a neutral value
  // are taken out to be checked one by one; the others pass as they are.
  const { speed, pitch, voiceAdjustment, audioControls, ...others } = {
    ...line.delivery,
    ...patch,
  } as DialogueDelivery;
  // A line with speed 1.2 that gets the patch speed 1 ends with speed undefined, and so without
  // that key. Pitch does the same at 0, and audioControls when it has no keys.
  const delivery = withoutAbsent({
    ...others,
    speed: speed === 1 ? undefined : speed,
    pitch: pitch === 0 ? undefined : pitch,
    voiceAdjustment: hasAudioVoiceAdjustment(voiceAdjustment) ? voiceAdjustment : undefined,
    audioControls: audioControls && Object.keys(audioControls).length > 0 ? audioControls : undefined,
  });
  // If nothing is left, as when that speed was the only setting, the result is undefined and not
  // an empty object, so the line equals one that was never adjusted.
  return Object.keys(delivery).length > 0 ? (delivery as DialogueDelivery) : undefined;
}

/**
 * Gets the same props as the line itself, and keeps no state: each control shows the line's value
 * and reports a change at once.
 */
function LineSettings({ line, roleVoice, disabled, speech, actions }: LineComposerProps) {
  const { catalog, voices, projectId } = speech;
  // Controls report only what they changed. Going through withDelivery keeps the other settings,
  // which a bare patch as delivery would wipe out.
  const update = (patch: Stored<NodeData>) =>
    actions.change(line.id, { delivery: withDelivery(line, patch) });
  // For a line with an audioAssetId only the pause remains, since voice and delivery have no part
  // in a sound that is already made. The pause is stored in whole milliseconds: 249.6 becomes 250.
  return (
    <>
      {line.audioAssetId === undefined && (
        <>
          <ReferenceVoices
            line={line}
            roleVoice={roleVoice}
            voices={voices}
            catalog={catalog}
            disabled={disabled}
            onChange={(patch) => actions.change(line.id, patch)}
          />
          <AudioModelSettings
            projectId={projectId}
            catalog={catalog}
            disabled={disabled}
            data={{ ...line.delivery }}
            inlineStyle
            onUpdate={update}
          />
          <VoiceAdjustmentControls
            value={line.delivery?.voiceAdjustment}
            nativeSpeed={Boolean(catalog.capabilities?.speed)}
            nativePitch={Boolean(catalog.capabilities?.pitch)}
            disabled={disabled}
            onChange={(voiceAdjustment) => update({ voiceAdjustment })}
          />
        </>
      )}
      <NumberField
        label="句后停顿（毫秒）"
        value={line.pauseMs}
        min={0}
        max={AUDIO_DIALOGUE_MAX_PAUSE_MS}
        step={100}
        disabled={disabled}
        onInput={(pauseMs) => actions.change(line.id, { pauseMs: Math.round(pauseMs) })}
      />
    </>
  );
}
