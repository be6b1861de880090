/*
 * Builds the row of tools for a sound and the small panels that some of them open. The list of
 * tools is worked out on every render from the callbacks that were passed, from whether the card
 * is compact and from whether there is a sound. A press goes to pick, which either calls one of
 * those callbacks or stores the id of a panel. One state value holds the open panel, so two of
 * these panels cannot show together. The work itself is left to the caller: a confirmed panel
 * closes and hands on its value.
 */
import {
  AudioLines,
  AudioWaveform,
  BookOpenText,
  Captions,
  FileText,
  Gauge,
  type LucideIcon,
  Mic,
  Music,
  Scissors,
  SlidersHorizontal,
  Split,
  Users,
  WandSparkles,
} from 'lucide-react';
import { type ReactNode, type RefObject, Suspense, useContext, useState } from 'react';
import { requireMediaAction, type ToolOf } from '../../../config/contracts/media/media-actions.ts';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { CompactCardContext } from '../composer/compact-card-scope.ts';
import { MediaToolbarTools } from '../toolbar/media-toolbar-tools.tsx';
import type { NodeToolbarTool } from '../toolbar/node-tools.ts';
import { ToolPanel } from '../toolbar/tool-panel.tsx';
import { VoiceIsolationPanel } from './voice-isolation-panel.tsx';

export type AudioCreation = 'narrate' | 'explain' | 'sound-effect' | 'background-music';

export interface AudioToolbarProps {
  toolbarRef: RefObject<HTMLElement | null>;
  disabled: boolean;
  /**
   * Counts as true when left out, so a caller has to say so when there is no sound.
   */
  materialAvailable?: boolean;
  /** From which the sound gets another voice. */
  voiceLibrary?: (close: () => void) => ReactNode;
  onCreate: (kind: AudioCreation) => void;
  /**
   * Without onEditDialogue or onSettings the tool is left out of the row; without onTranscribe or
   * onNormalize it stays in the row but is marked disabled.
   */
  onEditDialogue?: () => void;
  onClip: () => void;
  onSettings?: () => void;
  onTranscribe?: (options: Record<string, unknown>) => void;
  onVoiceIsolate: (modelId: string) => void;
  onDenoise: () => void;
  onNormalize?: () => void;
}

const CaptionPanel = lazyPart(() => import('./caption-panel.tsx'));
const DIALOGUE: NodeToolbarTool = { id: 'multi-speaker', label: '多人配音', icon: Users, popup: 'dialog' };
/**
 * These ids are the values of AudioCreation. pick has no entry for them and hands them to onCreate
 * through a cast, so the compiler will not notice an id here that the type lacks.
 */
const CREATIONS: readonly NodeToolbarTool[] = [
  { id: 'narrate', label: '旁白', icon: Mic },
  { id: 'explain', label: '解说', icon: BookOpenText },
  { id: 'sound-effect', label: '音效', icon: WandSparkles, popup: 'dialog' },
  { id: 'background-music', label: '背景音乐', icon: Music },
];
/**
 * The label comes from the media action with the same id, so 'denoise' is looked up as
 * audio.denoise and the name is not written a second time here.
 */
const edit = (id: ToolOf<'audio'>, icon: LucideIcon): NodeToolbarTool => ({
  id,
  label: requireMediaAction(`audio.${id}`).label,
  icon,
});
/**
 * Has to match ids in the list of tools below, because nothing but the string links the two.
 */
const PINNED_EDITS = ['clip', 'transcribe', 'denoise'];

type Panel = 'transcribe' | 'dubbing-captions' | 'voice-isolate' | 'voice-change';

/** What can be done with a sound: it stays as it is, and each result gets a node of its own. */
export function AudioToolbar(props: AudioToolbarProps) {
  const { toolbarRef, disabled, materialAvailable = true, voiceLibrary } = props;
  const { onEditDialogue, onTranscribe, onNormalize, onSettings } = props;
  const isCompact = useContext(CompactCardContext);
  // The panel ids equal the ids of the tools that open them, which is why this value also serves
  // as activeTool.
  const [panel, setPanel] = useState<Panel | null>(null);
  const isOff = disabled || !materialAvailable;
  // Stands apart from the list because a compact card keeps it while dropping the four creations.
  // Captions and transcription share one callback, so both are disabled when onTranscribe is
  // missing.
  const captions: NodeToolbarTool = {
    id: 'dubbing-captions',
    label: '生成字幕',
    icon: Captions,
    popup: 'dialog',
    disabled: !onTranscribe,
  };
  const second = isCompact ? [captions] : [...CREATIONS, captions];
  const all: NodeToolbarTool[] = [
    // A dialogue begins on an empty node. Its workspace wants a large screen.
    ...(onEditDialogue && !isCompact ? [{ ...DIALOGUE, readOnlySafe: !disabled }] : []),
    {
      id: 'clip',
      label: '剪辑',
      icon: Scissors,
      popup: 'dialog',
      actionUiId: 'canvas.audio-node.clip',
    },
    { ...edit('transcribe', FileText), popup: 'dialog', disabled: !onTranscribe },
    { ...edit('voice-isolate', Split), popup: 'dialog' },
    edit('denoise', AudioWaveform),
    { ...edit('normalize', Gauge), disabled: !onNormalize },
    ...(voiceLibrary
      ? [{ id: 'voice-change', label: '换音色', icon: AudioLines, popup: 'dialog' as const }]
      : []),
    ...(onSettings && !isCompact
      ? [{ id: 'settings', label: '声音设置', icon: SlidersHorizontal, popup: 'dialog' as const }]
      : []),
    ...second,
  ];
  // Without a sound, a row of grey buttons would say nothing.
  const tools = materialAvailable ? all : all.filter(({ id }) => id === DIALOGUE.id);
  const pick = (tool: string) => {
    // The dialogue tool gets through even when the toolbar is off, since it is the one tool
    // offered on a node without a sound.
    if (isOff && tool !== DIALOGUE.id) return;
    // Closes whatever panel is open before the new tool acts. A tool with a panel sets the state
    // again in the same event, and the later value wins, so the panel does not flicker.
    setPanel(null);
    const acts: Readonly<Record<string, (() => void) | undefined>> = {
      'multi-speaker': onEditDialogue,
      clip: props.onClip,
      settings: onSettings,
      denoise: props.onDenoise,
      normalize: onNormalize,
      transcribe: () => setPanel('transcribe'),
      'dubbing-captions': () => setPanel('dubbing-captions'),
      'voice-isolate': () => setPanel('voice-isolate'),
      'voice-change': () => setPanel('voice-change'),
    };
    // Asks whether the id has an entry, not whether its callback is set. So 'settings' without
    // onSettings does nothing, while 'narrate', which has no entry, goes on to onCreate.
    if (tool in acts) acts[tool]?.();
    else props.onCreate(tool as AudioCreation);
  };
  // Wraps a callback so that the panel closes before the value is passed on. With no callback the
  // panel just closes.
  const confirm =
    <Value,>(act: ((value: Value) => void) | undefined) =>
    (value: Value) => {
      setPanel(null);
      act?.(value);
    };
  // The same onClose is also given to voiceLibrary, so what the caller draws in that panel can
  // close it.
  const common = { anchor: toolbarRef, owner: 'audio', onClose: () => setPanel(null) } as const;
  return (
    <>
      <MediaToolbarTools
        kind="audio"
        tools={tools}
        // Of a sound, hardly any icon tells what it does.
        namesByDefault
        defaultPinned={materialAvailable ? PINNED_EDITS : [DIALOGUE.id]}
        toolbarRef={toolbarRef}
        disabled={isOff}
        activeTool={panel}
        onPick={pick}
      />
      {panel === 'voice-change' && voiceLibrary && (
        <ToolPanel {...common} title="换音色" actionId="canvas.audio-node.voice-change.dialog">
          {voiceLibrary(common.onClose)}
        </ToolPanel>
      )}
      {panel === 'voice-isolate' && (
        <ToolPanel {...common} title="人声与伴奏分轨" actionId="canvas.audio-node.voice-isolate.dialog">
          <VoiceIsolationPanel onConfirm={confirm(props.onVoiceIsolate)} />
        </ToolPanel>
      )}
      {(panel === 'transcribe' || panel === 'dubbing-captions') && (
        <ToolPanel
          {...common}
          title={panel === 'transcribe' ? '转文字' : '生成字幕'}
          actionId="canvas.audio-node.captions.dialog"
        >
          <Suspense>
            <CaptionPanel mode={panel} onConfirm={confirm(onTranscribe)} />
          </Suspense>
        </ToolPanel>
      )}
    </>
  );
}
