import { useEffect, useState } from 'react';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { audioRecognizerOptions } from '../../../config/contracts/media/audio-transcription.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { SelectOption } from '../../ui/controls/select-option.ts';

export interface RecognizerSelectProps {
  language: string;
  dialect?: string;
  value: string;
  disabled?: boolean;
  /** Earlier versions listened with Whisper when nothing was chosen. */
  hasLegacyDefault?: boolean;
  onChange: (recognizer: string) => void;
}

/** Who listens to what is said: the recognisers that ship, and those that the user keeps beside them. */
export function RecognizerSelect(props: RecognizerSelectProps) {
  const { language, dialect, value, disabled, hasLegacyDefault, onChange } = props;
  const own = useOwnRecognizers(language);
  const known = [
    { value: '', label: hasLegacyDefault ? 'Whisper（默认）' : '按语言自动选择' },
    ...audioRecognizerOptions(language, dialect),
    ...own,
  ];
  const isKnown = known.some((option) => option.value === value);
  return (
    <SettingsSelect
      label="识别模型"
      value={value}
      options={isKnown ? known : [...known, { value, label: value, disabled: true }]}
      disabled={disabled}
      actionUiId="canvas.video-tool.recognizer"
      onChange={onChange}
    />
  );
}

interface OwnRecognizer extends SelectOption {
  languages?: readonly string[];
}

function useOwnRecognizers(language: string): SelectOption[] {
  const [recognizers, setRecognizers] = useState<readonly OwnRecognizer[]>([]);
  useEffect(() => {
    let isOver = false;
    Promise.resolve(getLocalBackend()?.modelCatalog?.('audio-tools'))
      .then((catalog) => {
        const found = listOf(objectOf(objectOf(catalog).audioTools).recognizers);
        if (!isOver) setRecognizers(found as OwnRecognizer[]);
      })
      // Those that ship are there all the same.
      .catch(() => {});
    return () => {
      isOver = true;
    };
  }, []);
  return recognizers.filter(({ languages }) => !languages || languages.includes(language));
}
