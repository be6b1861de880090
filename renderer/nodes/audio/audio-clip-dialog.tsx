/*
 * Reads a sound from its URL, decodes it into samples and lets an editor change a draft of edits
 * over them. Keeping the draft renders it to a new blob and saves that as a candidate beside the
 * source node's data. Draft, problem and saved notice are cleared together whenever the dialog
 * opens, closes or gets another URL.
 */
import { useEffect, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { decodeSound } from '../../media/sounds/decode-sound.ts';
import type { SoundEffectSample } from '../../media/sounds/sound-effect.ts';
import {
  defaultSoundEffectEdit,
  renderSoundEffectEdit,
  type SoundEffectEdit,
} from '../../media/sounds/sound-effect-edit.ts';
import { saveAudioCandidate } from '../../model/importing/save-audio-candidate.ts';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { SoundSampleEditor } from './sound-sample-editor.tsx';

export interface AudioClipDialogProps {
  node: ProjectedNode;
  url: string | undefined;
  open: boolean;
  onClose: () => void;
}

/** All of it is held as numbers meanwhile. */
const LONGEST_SECONDS = 15 * 60;

/** Cuts a piece out of a sound; the piece gets a node of its own. */
export function AudioClipDialog({ node, url, open, onClose }: AudioClipDialogProps) {
  const t = useTranslate();
  const { projectId, canvasId } = useCanvasCards().editing;
  // Null while the sound is being read, and also when that failed or it is too long; `problem` and
  // `isTooLong` tell these cases apart.
  const [draft, setDraft] = useState<{ sample: SoundEffectSample; edit: SoundEffectEdit } | null>(null);
  const { isBusy: isSaving, problem, setProblem, attempt } = useAttempt();
  const [isSaved, setSaved] = useState(false);
  const { duration: length, assetId = '' } = dataOf(node);
  // A node without a duration gives NaN, which isn't greater than 900, so a sound of unknown
  // length is let through.
  const isTooLong = Number(length) > LONGEST_SECONDS;
  useEffect(() => {
    setDraft(null);
    setProblem(null);
    setSaved(false);
    // An open dialog without a URL stops here and shows the spinner until one arrives.
    if (!open || !url || isTooLong) return undefined;
    // The flag belongs to this run of the effect. Cleanup lowers it, so a slow answer for an
    // earlier URL can't replace the present draft; the fetch itself runs on.
    let isOpen = true;
    sampleOf(url)
      .then((sample) => isOpen && setDraft({ sample, edit: defaultSoundEffectEdit(sample) }))
      .catch((error) => isOpen && setProblem(failureOf(error)));
    return () => {
      isOpen = false;
    };
  }, [open, url, isTooLong, setProblem]);

  const keep = () =>
    attempt(async () => {
      // The editor that calls this is drawn only when there is a draft, which the assertion relies
      // on.
      const { sample, edit } = draft!;
      // The duration is that of the rendered piece, not of the source.
      const { blob, seconds: duration } = renderSoundEffectEdit(sample, edit);
      const provenance = { source: 'audio-clip', sourceAssetId: assetId, edit };
      const candidate = { id: sample.id, blob, label: t('剪辑'), duration, provenance };
      await saveAudioCandidate({ projectId, canvasId }, node, candidate);
      setSaved(true);
    });
  return (
    <Dialog
      open={open}
      title="剪辑音频"
      busy={isSaving}
      actionId="canvas.audio-node.clip-dialog"
      onClose={onClose}
    >
      <div className="sound-creation">
        {isTooLong && <p role="alert">{t('这里只能剪辑 15 分钟以内的音频。')}</p>}
        {draft ? (
          <SoundSampleEditor
            {...draft}
            disabled={isSaving}
            onChange={(edit) => {
              // The notice speaks of the edit that was saved, so the next change takes it away.
              setSaved(false);
              setDraft({ ...draft, edit });
            }}
            onKeep={() => void keep()}
          />
        ) : (
          !problem && !isTooLong && <Spinner />
        )}
        {problem && <p role="alert">{t(problem)}</p>}
        {isSaved && <p role="status">{t('已放到画布上，可继续调整并另存。')}</p>}
      </div>
    </Dialog>
  );
}

async function sampleOf(url: string): Promise<SoundEffectSample> {
  // fetch also resolves for HTTP errors, so without the check below an error page would reach the
  // decoder.
  const answer = await fetch(url);
  if (!answer.ok) throw new Error('file_reader_unavailable');
  const sound = await decodeSound(await answer.blob());
  // One channel stays one; a sound with six keeps its first two.
  const channels = Array.from({ length: Math.min(2, sound.numberOfChannels) }, (_, at) =>
    sound.getChannelData(at),
  );
  // The sample's type asks for a request, though nothing was generated here. Only the length is
  // taken from the sound.
  const request = {
    description: '',
    seconds: sound.duration,
    mode: 'local',
    loop: false,
    influence: 0,
  } as const;
  return { id: randomUUID(), request, sampleRate: sound.sampleRate, channels };
}
