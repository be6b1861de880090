/*
 * Records a voice, plays it back and saves it to the voice library, after which the node points to
 * the saved file. The recorder hook owns the microphone state and the current recording, while
 * this component keeps the name, the progress of saving and the last message. Saving runs in
 * order: check the length, encode, store, patch the node, then tell the caller that a voice is
 * selected. Since the panel may be gone before the store answers, a ref guards what follows that
 * wait.
 */
import { Check, Mic, Square } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { saveVoiceRecordingToLibrary } from '../../voices/library/voice-library.ts';
import { RECORDING_MAX_SECONDS, RECORDING_MIN_SECONDS } from '../../voices/recording.ts';
import { useVoiceRecorder } from './use-voice-recorder.ts';
import './voice-picker.css';

export interface VoiceRecordingPanelProps {
  projectId: string;
  data: NodeData;
  disabled: boolean;
  onUpdate: (patch: NodeData) => void;
  onSelected: () => void;
}

/**
 * A message under the panel's heading line: said is the text to translate, and values fill its
 * placeholders. An error is announced as an alert, anything else as a status.
 */
interface Told {
  readonly said: Said;
  readonly values?: { readonly duration: string };
  readonly isError?: true;
}

/** Records a sentence, and makes it the voice of the node. */
export function VoiceRecordingPanel(props: VoiceRecordingPanelProps) {
  const { projectId, data, disabled, onUpdate, onSelected } = props;
  const t = useTranslate();
  const { state, elapsed, error, recording, start, stop, cancel } = useVoiceRecorder();
  // Translated once, when the panel mounts. After that the name belongs to the user, and a change
  // of language leaves it alone.
  const [name, setName] = useState(() => t('我的录音'));
  const [isSaving, setSaving] = useState(false);
  const [savedUrl, setSavedUrl] = useState<string>();
  const [told, setTold] = useState<Told | null>(null);
  // A ref and not state, because a save that is still waiting must see the present value and not
  // the one from its own render.
  const isOpen = useRef(true);
  useEffect(() => {
    // Set again on each mount, since React's strict mode runs the cleanup and then the effect once
    // more while keeping the same ref.
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  useEffect(() => {
    // Disabling the panel in the middle of a recording cancels it, since the disabled prop doesn't
    // reach the stop button.
    if (disabled) cancel();
  }, [disabled, cancel]);

  // Compared by url, so the use button stays off for the recording just saved and comes back once
  // a recording with another url replaces it.
  const isSaved = recording !== undefined && recording.url === savedUrl;
  const isBusy = isSaving || state === 'requesting' || state === 'processing';
  // Without this operation in the backend one can still record and listen; only the button that
  // uses the recording is disabled.
  const canSave = getLocalBackend().offers('projectSaveVoiceRecording');
  const save = async () => {
    if (!recording) return;
    setSaving(true);
    setTold(null);
    try {
      // Thrown inside the try, so a recording that is too short takes the same way to the message
      // as a failed save, and nothing is encoded or sent.
      if (recording.duration < RECORDING_MIN_SECONDS) throw failure('voice_recording_duration_out_of_range');
      const dataBase64 = await toBase64(recording.blob);
      const payload = { projectId, dataBase64, referenceText: '', name: name.trim() };
      const { entry, duration } = await saveVoiceRecordingToLibrary(payload);
      // When the panel has closed meanwhile, the library keeps the new entry but the node is left
      // as it is.
      if (!isOpen.current) return;
      setSavedUrl(recording.url);
      // The named voice is cleared in the same patch that sets the file and its text, so the node
      // doesn't hold both kinds of choice at once.
      onUpdate({
        speakerVoice: '',
        speakerVoicePath: entry.filePath,
        speakerVoiceText: entry.referenceText,
      });
      setTold({ said: '已选择这段录音（{duration} 秒）', values: { duration: duration.toFixed(1) } });
      onSelected();
    } catch (reason) {
      if (isOpen.current) setTold({ said: failureOf(reason), isError: true });
    } finally {
      if (isOpen.current) setSaving(false);
    }
  };
  // An error of the recorder hides the message of a save for as long as the hook reports it.
  const shown: Told | null = error ? { said: failureOf(error), isError: true } : told;
  const begin = () => {
    // Drops the message about the previous recording before a new one starts.
    setTold(null);
    void start();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
    <div className="voice-recording" role="group" aria-label={t('录音操作')}>
      {shown ? (
        <p className="voice-told" role={shown.isError ? 'alert' : 'status'}>
          {t(shown.said, shown.values)}
        </p>
      ) : (
        <p>{t('录制 3–10 秒，清晰说完一句话，避免背景音乐。')}</p>
      )}
      <div className="voice-recording-now">
        {state === 'recording' ? (
          <Button icon={Square} actionId="canvas.audio-node.stop-recording" onClick={stop}>
            {t('停止录音')}
          </Button>
        ) : (
          <Button
            icon={Mic}
            busy={isBusy && !isSaving}
            disabled={disabled || isBusy || !projectId}
            actionId="canvas.audio-node.start-recording"
            onClick={begin}
          >
            {t(state === 'requesting' ? '等待麦克风…' : recording ? '重新录音' : '开始录音')}
          </Button>
        )}
        <output>
          {t('{elapsed} 秒 / {longest} 秒', { elapsed: elapsed.toFixed(1), longest: RECORDING_MAX_SECONDS })}
        </output>
      </div>
      {state === 'recording' && (
        <progress max={RECORDING_MAX_SECONDS} value={elapsed} aria-label={t('录音进度')} />
      )}
      {state === 'processing' && <p role="status">{t('正在检查录音…')}</p>}
      {recording && (
        <>
          {/* biome-ignore lint/a11y/useMediaCaption: it says what was just spoken */}
          <audio controls src={recording.url} aria-label={t('试听参考录音')} />
          <TextField
            label="音色名称"
            value={name}
            maxLength={80}
            disabled={disabled || isBusy || isSaved}
            onValueChange={setName}
          />
          <Button
            look="primary"
            icon={Check}
            busy={isSaving}
            disabled={disabled || isBusy || isSaved || !name.trim() || !projectId || !canSave}
            actionId="canvas.audio-node.use-recording"
            onClick={() => void save()}
          >
            {t(isSaving ? '保存并识别中…' : '使用这段录音')}
          </Button>
        </>
      )}
      {!projectId && <p role="status">{t('请先打开工程，再录制声音。')}</p>}
      {projectId && !recording && state === 'idle' && data.speakerVoicePath && (
        <p role="status">{t('已选择保存的录音，可直接填写正文生成。')}</p>
      )}
    </div>
  );
}
