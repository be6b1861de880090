/*
 * Asks for the spoken language, for the dialect if that is Chinese, and for the recognizer, then
 * hands the settings over. They are built anew on each render from three state values, and the
 * readiness check gets the same settings that are confirmed. The mode changes nothing but the
 * words on the button.
 */
import { useState } from 'react';
import { audioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import known from '../../../config/contracts/media/audioTranscription.json' with { type: 'json' };
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { RecognizerSelect } from '../media/recognizer-select.tsx';
import { ToolProblem, useToolReadiness } from '../toolbar/tool-readiness.tsx';

export interface CaptionPanelProps {
  mode: 'transcribe' | 'dubbing-captions';
  onConfirm: (options: Record<string, unknown>) => void;
}

const LANGUAGES = [...known.supportedLanguages, ...known.languages];
const DIALECTS = Object.entries(known.chineseDialects).map(([value, { label }]) => ({ value, label }));

/** In which language something is said, before it is written down. */
export default function CaptionPanel({ mode, onConfirm }: CaptionPanelProps) {
  const t = useTranslate();
  // Most people's recordings speak as they do.
  const [language, setLanguage] = useState<string>(useLanguage());
  // Outlives a change to another language, so whoever comes back to Chinese finds the dialect
  // chosen before.
  const [dialect, setDialect] = useState('mandarin');
  const [recognizer, setRecognizer] = useState('');
  const isChinese = language === 'zh';
  // The locale tag is itself translated, so the names of the languages follow the language of the
  // interface. A code without a name is shown as it is.
  const names = new Intl.DisplayNames([t('zh-CN')], { type: 'language' });
  // The dialect is passed on for Chinese alone, and an empty recognizer is left out rather than
  // sent as an empty string.
  const settings = audioTranscriptionSettings({
    language,
    ...(isChinese && { sourceDialect: dialect }),
    ...(recognizer && { recognizer }),
  });
  // Captions are checked as a transcription too. Anything but null is shown above the button and
  // keeps it disabled.
  const { problem } = useToolReadiness('audio.transcribe', { ...settings });
  return (
    <>
      <div className="composer-field">
        <span className="composer-field-label">{t('说话语言')}</span>
        <SettingsSelect
          label="说话语言"
          value={language}
          options={LANGUAGES.map((value) => ({ value, label: names.of(value) ?? value }))}
          actionUiId="canvas.audio-node.spoken-language"
          onChange={(next) => {
            setLanguage(next);
            // Recognizers are offered by language and dialect, so one picked for the former
            // language must not be carried over to the new one.
            setRecognizer('');
          }}
        />
      </div>
      {isChinese && (
        <div className="composer-field">
          <span className="composer-field-label">{t('方言')}</span>
          <SettingsSelect
            label="方言"
            value={dialect}
            options={DIALECTS}
            actionUiId="canvas.audio-node.dialect"
            onChange={(next) => {
              setDialect(next);
              // Dropped for the same reason as on a change of language.
              setRecognizer('');
            }}
          />
        </div>
      )}
      <div className="composer-field">
        <span className="composer-field-label">{t('识别模型')}</span>
        <RecognizerSelect
          language={language}
          dialect={isChinese ? dialect : undefined}
          value={recognizer}
          actionUiId="canvas.audio-node.recognizer"
          onChange={setRecognizer}
        />
      </div>
      <ToolProblem problem={problem} />
      <Button
        look="primary"
        disabled={problem !== null}
        actionId="canvas.audio-node.transcribe"
        onClick={() => onConfirm({ ...settings })}
      >
        {t(mode === 'transcribe' ? '转成文字' : '生成字幕')}
      </Button>
    </>
  );
}
