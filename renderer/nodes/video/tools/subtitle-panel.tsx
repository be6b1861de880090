/*
 * Collects what is needed to put subtitles on a film, either recognized from its speech or taken
 * from a subtitle file of the project. Choices are read from the settings with a fallback for what
 * isn't set, and a change goes back through onChange as a whole new settings object. The project's
 * asset catalog supplies the files to choose from.
 */
import { useMemo } from 'react';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { isPresentAsset, type ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useLanguage, useTranslate } from '../../../i18n/language.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { RecognizerSelect } from '../../media/recognizer-select.tsx';
import { VideoToolForm } from './video-tool-form.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

const LANGUAGES = [
  { value: 'zh', label: '中文' },
  { value: 'en', label: '英语' },
];
const MODES = [
  { value: 'burn', label: '写入画面' },
  { value: 'editable', label: '独立字幕' },
] as const;
const NOTES = {
  burn: '字幕成为新视频画面的一部分。',
  editable: '新视频带一个可以继续编辑的字幕文件。',
};

/** Subtitles from what is said, or from a file of the project. */
export function SubtitlePanel(props: VideoToolPanelProps) {
  const { tool, title, anchor, settings, disabled, onChange, onClose, onApply } = props;
  const t = useTranslate();
  const own = useLanguage();
  // Most people's films speak as they do.
  const language = textOf(settings.language) || own;
  // The recognizer's select depends on the language, so a change of language clears this choice
  // too.
  const recognizer = textOf(settings.recognizer);
  const subtitleAssetId = textOf(settings.subtitleAssetId);
  // Anything but 'editable' counts as 'burn', a missing setting included.
  const mode = settings.subtitleRenderMode === 'editable' ? 'editable' : 'burn';
  const files = useSubtitleFiles();
  // An empty id stands for speech recognition and needs no file. A stored id that the list lacks
  // makes the form not ready, and gets a disabled option of its own so that the select still has
  // an entry for its value.
  const isKnown = subtitleAssetId === '' || files.some(({ value }) => value === subtitleAssetId);
  // A file wins over a recognizer: with both stored, only subtitleAssetId is passed on. With
  // neither, the empty text spreads to nothing and no recognizer key is sent.
  const apply = () =>
    onApply({
      language,
      subtitleRenderMode: mode,
      ...(subtitleAssetId ? { subtitleAssetId } : recognizer && { recognizer }),
    });
  return (
    <VideoToolForm
      anchor={anchor}
      disabled={disabled}
      onClose={onClose}
      tool={tool}
      title={title}
      applyLabel="生成字幕"
      readiness={{ language, recognizer, subtitleAssetId }}
      isReady={isKnown}
      onApply={apply}
    >
      <SettingsSelect
        label="字幕来源"
        value={subtitleAssetId}
        options={[
          { value: '', label: '识别视频里的语音' },
          ...files,
          ...(isKnown ? [] : [{ value: subtitleAssetId, label: '所选字幕文件已不在工程中', disabled: true }]),
        ]}
        disabled={disabled}
        actionUiId="canvas.video-tool.subtitle-generate.source"
        onChange={(asset) => onChange({ ...settings, subtitleAssetId: asset || undefined })}
      />
      <SettingsSelect
        label="语音语言"
        value={language}
        options={LANGUAGES}
        disabled={disabled}
        onChange={(next) => onChange({ ...settings, language: next, recognizer: undefined })}
      />
      {!subtitleAssetId && (
        <RecognizerSelect
          language={language}
          value={recognizer}
          disabled={disabled}
          actionUiId="canvas.video-tool.recognizer"
          onChange={(next) => onChange({ ...settings, recognizer: next || undefined })}
        />
      )}
      <SegmentedChoice
        label="字幕方式"
        items={MODES}
        value={mode}
        disabled={disabled}
        onChange={(subtitleRenderMode) => onChange({ ...settings, subtitleRenderMode })}
      />
      <p>{t(NOTES[mode])}</p>
    </VideoToolForm>
  );
}

/**
 * The list is built again only when the catalog's entries change.
 */
function useSubtitleFiles() {
  const { projectId } = useCanvasCards().editing;
  const { entries } = useProjectAssetCatalog(projectId);
  return useMemo(
    () =>
      entries
        .filter(isSubtitleFile)
        .map(({ assetId, label, name }) => ({ value: assetId, label: label || name || assetId })),
    [entries],
  );
}

/**
 * A hidden asset is left out, so a chosen file that gets hidden later counts as gone in the panel.
 */
function isSubtitleFile(asset: ProjectAsset): boolean {
  const { kind, artifactPath, mimeType, hidden } = asset;
  // Either sign is enough: a path that ends in .srt or .vtt, in upper or lower case, or a type
  // such as text/vtt.
  const isSubtitle = /\.(srt|vtt)$/i.test(artifactPath ?? '') || /subrip|vtt/.test(mimeType ?? '');
  return kind === 'file' && !hidden && isPresentAsset(asset) && isSubtitle;
}
