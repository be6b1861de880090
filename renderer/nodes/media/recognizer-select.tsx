import { audioRecognizerOptions } from '../../../config/contracts/media/audio-transcription.ts';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useAudioTools } from './use-audio-tools.ts';

export interface RecognizerSelectProps {
  language: string;
  dialect?: string;
  value: string;
  disabled?: boolean;
  actionUiId: string;
  onChange: (recognizer: string) => void;
}

/** Who listens to what is said: the recognisers that ship, and those that the user keeps beside them. */
export function RecognizerSelect(props: RecognizerSelectProps) {
  const { language, dialect, value, disabled, actionUiId, onChange } = props;
  // While they can't be read, those that ship are there all the same.
  const { recognizers = [] } = useAudioTools().tools ?? {};
  const own = recognizers.filter(({ languages }) => !languages || languages.includes(language));
  const known = [
    { value: '', label: '按语言自动选择' },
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
      actionUiId={actionUiId}
      onChange={onChange}
    />
  );
}
