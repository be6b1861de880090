/*
 * A small button that has the chosen voice speak a fixed sample sentence. A click synthesizes the
 * sentence with the given model, node data and optional reference, then hands the result to the
 * sound player. Both steps run inside one attempt, whose busy flag turns the icon into a loader
 * and blocks a second click, and whose problem is shown below the button.
 */
import { LoaderCircle, Volume2 } from 'lucide-react';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  type SoundContext,
  synthesizeVoiceSample,
  type VoicePreviewWorkflow,
  voiceSampleText,
} from '../../media-generation/voices/audioVoiceWorkbench.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { useSoundPlayer } from './use-sound-player.ts';

export interface VoiceSampleProps {
  context: SoundContext;
  modelId: string;
  data: NodeData;
  reference?: ConnectedReference;
  workflow?: VoicePreviewWorkflow;
}

/** Lets the chosen voice say one sentence, before it speaks a whole text. */
export function VoiceSample({ context, modelId, data, reference, workflow }: VoiceSampleProps) {
  const t = useTranslate();
  const play = useSoundPlayer();
  const { isBusy, problem, attempt } = useAttempt();
  // The callback returns what play returns, so if that is a promise, the attempt also covers the
  // playing and not just the synthesis.
  const listen = () =>
    attempt(async () =>
      play(await synthesizeVoiceSample(context, modelId, voiceSampleText, data, reference, workflow)),
    );
  return (
    <>
      <IconButton
        size="s"
        icon={isBusy ? LoaderCircle : Volume2}
        label="试听音色"
        disabled={isBusy}
        aria-busy={isBusy || undefined}
        actionId="canvas.audio-node.voice-sample"
        onClick={() => void listen()}
      />
      {problem && (
        <p className="audio-composer-problem" role="alert">
          {t(problem)}
        </p>
      )}
    </>
  );
}
