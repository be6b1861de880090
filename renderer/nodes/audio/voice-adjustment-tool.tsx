/*
 * Lets the user try voice settings on a recording before a new version is made from it. The
 * settings live only in this panel: listening sends them with the node's sound to be rendered and
 * plays the answer, while applying hands them to the parent. Closing is the parent's business too,
 * since applying doesn't close the panel.
 */
import { Play, SlidersHorizontal } from 'lucide-react';
import { type RefObject, useState } from 'react';
import {
  audioVoiceAdjustment,
  hasAudioVoiceAdjustment,
} from '../../../config/contracts/media/voice-adjustment.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  auditionAudioAdjustment,
  type SoundContext,
} from '../../media-generation/voices/audioVoiceWorkbench.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { ToolPanel } from '../toolbar/tool-panel.tsx';
import { VoiceAdjustmentControls } from './audio-model-settings.tsx';
import { useSoundPlayer } from './use-sound-player.ts';

export interface VoiceAdjustmentPanelProps {
  anchor: RefObject<HTMLElement | null>;
  context: SoundContext;
  nodeId: string;
  data: NodeData;
  disabled: boolean;
  onApply: (settings: Record<string, unknown>) => void;
  onClose: () => void;
}

/** Changes the speed and colour of a voice that is recorded already; one hears it before it is made. */
export function VoiceAdjustmentPanel(props: VoiceAdjustmentPanelProps) {
  const { anchor, context, nodeId, data, disabled, onApply, onClose } = props;
  const t = useTranslate();
  // Without an argument the player stays open as long as the panel is mounted. An audition that
  // arrives after the panel has gone is not played.
  const play = useSoundPlayer();
  const [settings, setSettings] = useState<Record<string, unknown>>(audioVoiceAdjustment);
  const { isBusy, problem, attempt } = useAttempt();
  // The wait covers both the making of the audition and the start of its playback. The listen
  // button is disabled meanwhile, but the settings can still be changed, so what is heard are the
  // settings at the time of the click.
  const listen = () =>
    attempt(async () => play(await auditionAudioAdjustment(context, nodeId, data.assetId ?? '', settings)));
  // Applying needs a real adjustment; listening doesn't, so the voice can also be heard with
  // nothing changed.
  const isChanged = hasAudioVoiceAdjustment(settings);
  return (
    <ToolPanel
      anchor={anchor}
      title="声音设置"
      owner="audio"
      actionId="canvas.audio-node.settings-panel"
      onClose={onClose}
      footer={
        <>
          <Button icon={Play} busy={isBusy} disabled={disabled || isBusy} onClick={() => void listen()}>
            {t('试听')}
          </Button>
          <Button
            look="primary"
            icon={SlidersHorizontal}
            disabled={disabled || !isChanged}
            actionId="canvas.audio-node.apply-adjustment"
            onClick={() => onApply(settings)}
          >
            {t('生成调整版')}
          </Button>
        </>
      }
    >
      <VoiceAdjustmentControls value={settings} disabled={disabled} onChange={setSettings} />
      {problem && <p role="alert">{t(problem)}</p>}
    </ToolPanel>
  );
}
