/*
 * Turns a description into sound effect takes held in component state, lets each take be edited,
 * and stores the selected one through saveSoundEffectSample. Submitting the form runs make, which
 * appends a draft and selects it; keep saves the selected draft with its current edit and can be
 * repeated after further changes. Both go through work, which sets the busy, failure and saved
 * flags, and the controls are disabled while busy so that the two don't overlap. The drafts last
 * as long as the component stays mounted, not just while the dialog is open.
 */
import { AudioLines } from 'lucide-react';
import { useEffect, useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  generateSoundEffect,
  SOUND_EFFECT_CLOUD_LIMITS,
  soundEffectCloudAvailable,
  soundEffectDuration,
} from '../../media/sounds/generate-sound-effect.ts';
import type { SoundEffectRequest, SoundEffectSample } from '../../media/sounds/sound-effect.ts';
import { defaultSoundEffectEdit, type SoundEffectEdit } from '../../media/sounds/sound-effect-edit.ts';
import { saveSoundEffectSample } from '../../model/importing/save-audio-candidate.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import { CanvasParameterSlider } from '../../ui/controls/parameter-slider.tsx';
import { snapParameterValue } from '../../ui/controls/parameter-value.ts';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { useMounted } from '../../ui/surfaces/presence.ts';
import { SoundSampleEditor } from './sound-sample-editor.tsx';

export interface AudioCreationDialogProps {
  /** Beside it, or in it while it is empty, the sound comes to stand. */
  node: ProjectedNode;
  open: boolean;
  onClose: () => void;
}

/**
 * One take. The sample stays as it was generated; a change in the editor replaces only the edit
 * beside it.
 */
interface Draft {
  readonly sample: SoundEffectSample;
  readonly edit: SoundEffectEdit;
}

/**
 * The cloud entry is filtered out of the select until hasCloud turns true.
 */
const MODES = [
  { value: 'local', label: '本机合成' },
  { value: 'model', label: '本地音效模型' },
  { value: 'cloud', label: '云端音效模型' },
];
/**
 * The request a freshly mounted dialog starts from. Loop and influence are part of it in each mode
 * and go out with it, even though their fields appear only for the cloud.
 */
const FIRST: SoundEffectRequest = { description: '', seconds: 6, mode: 'local', loop: false, influence: 0.3 };

/** Makes a sound effect from words, lets one cut it, and puts as many versions on the canvas as one likes. */
export function AudioCreationDialog({ node, open, onClose }: AudioCreationDialogProps) {
  const t = useTranslate();
  const { projectId, canvasId } = useCanvasCards().editing;
  const [request, setRequest] = useState(FIRST);
  const [drafts, setDrafts] = useState<readonly Draft[]>([]);
  // An index into drafts. While the list is empty it points at nothing, so draft is undefined and
  // no editor is drawn.
  const [chosen, setChosen] = useState(0);
  // Either kind of work disables the fields, but the Dialog itself is told it is busy only while
  // saving, not while a sound is being made.
  const [busy, setBusy] = useState<'making' | 'saving' | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  const [isSaved, setSaved] = useState(false);
  const [hasCloud, setHasCloud] = useState(false);
  const mounted = useMounted();
  useEffect(() => {
    if (!open) return;
    // Asked again at each opening and whenever the project or canvas changes. A check that fails
    // counts as no cloud, so the mode is simply not offered.
    soundEffectCloudAvailable({ projectId, canvasId }).then(setHasCloud, () => setHasCloud(false));
  }, [open, projectId, canvasId]);

  const draft = drafts[chosen];
  // Builds on the request of the current render, so a second call in the same event would undo the
  // first. Changes that belong together must go into one call, as askIn does with mode and
  // seconds.
  const ask = (change: Partial<SoundEffectRequest>) => setRequest({ ...request, ...change });
  /** Each mode makes sounds of other lengths: what is shown is what is asked for. */
  const askIn = (mode: SoundEffectRequest['mode']) => {
    const { minimum, maximum, step = 0.1 } = soundEffectDuration(mode);
    // The length already chosen is fitted to the new mode's range in the same update as the mode,
    // so no render shows a length from the old range.
    ask({ mode, seconds: snapParameterValue(request.seconds, 0, minimum, maximum, step) });
  };
  // Old messages are cleared before run starts, so neither a failure nor the saved notice stands
  // beside new work. An error from run ends up in failure instead of rejecting, which lets the
  // callers drop the promise with void.
  const work = async (kind: 'making' | 'saving', run: () => Promise<void>) => {
    setBusy(kind);
    setFailure(null);
    setSaved(false);
    try {
      await run();
    } catch (error) {
      setFailure(failureOf(error));
    } finally {
      setBusy(null);
    }
  };
  const make = () =>
    work('making', async () => {
      const sample = await generateSoundEffect(request, { projectId, canvasId });
      const edit = defaultSoundEffectEdit(sample);
      // Read through the ref after the wait, because a value captured at the start would still say
      // mounted.
      if (mounted.current) {
        // The list is the one from the render that started the work, so it must not change
        // meanwhile; the controls that alter it are passed disabled while busy. With two drafts
        // present, the new one lands at index 2 and is selected by the old length, 2.
        setDrafts([...drafts, { sample, edit }]);
        setChosen(drafts.length);
      } else {
        // Out of sight, or with its canvas closed, a card forgets: the sound may have taken minutes, and money.
        await saveSoundEffectSample({ projectId, canvasId }, node, sample, edit);
      }
    });
  const keep = () =>
    work('saving', async () => {
      // The assertions on draft hold because keep is reached only from the editor, which is drawn
      // only when a draft exists.
      await saveSoundEffectSample({ projectId, canvasId }, node, draft!.sample, draft!.edit);
      setSaved(true);
    });
  // Falls back to the same step as askIn, so the slider moves on the grid to which the value was
  // fitted.
  const { minimum, maximum, step = 0.1 } = soundEffectDuration(request.mode);
  return (
    <Dialog
      open={open}
      title="生成音效"
      busy={busy === 'saving'}
      actionId="canvas.audio-node.creation-dialog"
      onClose={onClose}
    >
      <form
        className="sound-creation"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          void make();
        }}
      >
        <div className="sound-creation-request">
          <TextArea
            label="想要什么声音？"
            placeholder={t('例如：雨声，然后关门两下')}
            rows={2}
            maxLength={SOUND_EFFECT_CLOUD_LIMITS.promptLength}
            value={request.description}
            disabled={busy !== null}
            actionId="canvas.audio-node.sound-description"
            data-initial-focus=""
            onValueChange={(description) => ask({ description })}
          />
          <CanvasParameterSlider
            label="时长"
            value={request.seconds}
            min={minimum}
            max={maximum}
            step={step}
            disabled={busy !== null}
            editableValue
            valueActionId="canvas.audio-node.sound-seconds"
            formatValue={(seconds) => `${seconds} s`}
            onChange={(seconds) => ask({ seconds })}
          />
          <div className="composer-field">
            <span className="composer-field-label">{t('生成方式')}</span>
            <SettingsSelect
              label="生成方式"
              value={request.mode}
              options={MODES.filter(({ value }) => value !== 'cloud' || hasCloud)}
              disabled={busy !== null}
              actionUiId="canvas.audio-node.sound-mode"
              onChange={(mode) => askIn(mode as SoundEffectRequest['mode'])}
            />
          </div>
          {request.mode === 'cloud' && (
            <>
              <CanvasParameterSlider
                label="贴近描述"
                value={request.influence}
                min={0}
                max={1}
                step={0.05}
                disabled={busy !== null}
                onChange={(influence) => ask({ influence })}
              />
              <span className="composer-switch">
                {t('首尾相接')}
                <SettingsSwitch
                  label="首尾相接"
                  checked={request.loop}
                  disabled={busy !== null}
                  onChange={(loop) => ask({ loop })}
                />
              </span>
            </>
          )}
        </div>
        <Button
          type="submit"
          look="primary"
          icon={AudioLines}
          busy={busy === 'making'}
          disabled={busy !== null || !request.description.trim()}
          actionId="canvas.audio-node.make-sound"
        >
          {t(drafts.length > 0 ? '再生成一个' : '生成音效')}
        </Button>
        {failure && <p role="alert">{t(failure)}</p>}
        {drafts.length > 1 && (
          <div className="sound-samples">
            {drafts.map(({ sample }, index) => (
              <Button
                key={sample.id}
                size="s"
                aria-pressed={index === chosen}
                disabled={busy !== null}
                onClick={() => setChosen(index)}
              >
                {`${index + 1} · ${sample.request.description.slice(0, 16)}`}
              </Button>
            ))}
          </div>
        )}
        {draft && (
          <SoundSampleEditor
            {...draft}
            disabled={busy !== null}
            onChange={(edit) => {
              // The saved notice speaks of the edit as it was stored, so it goes as soon as the
              // edit differs.
              setSaved(false);
              // Array.with returns a copy, which React needs to notice the change, and throws for
              // an index outside the list. The index is valid here because draft was found at it.
              setDrafts(drafts.with(chosen, { ...draft, edit }));
            }}
            onKeep={() => void keep()}
          />
        )}
        {isSaved && <p role="status">{t('已放到画布上，可继续调整并另存。')}</p>}
      </form>
    </Dialog>
  );
}
