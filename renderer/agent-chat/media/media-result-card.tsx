/*
 * Turns one media result into the view that fits it: a transcription, a name chip, a failure note,
 * or a full card with preview, prompt, tags and a way to its canvas nodes. `MediaResultCard` tests
 * these cases in order and returns at the first match, so the later ones rely on the earlier being
 * ruled out. The loosely typed `data` of an entry is read through helpers such as `objectOf` and
 * `textOf` before it is shown.
 */
import { Check, Copy, TriangleAlert } from 'lucide-react';
import { Fragment } from 'react';
import { isWholeNumber, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  assetIdOf,
  hasSucceeded,
  type MediaResultEntry,
  mediaResultCategory,
  mediaResultLabel,
  resultNodeIds,
  transcriptionOf,
} from '../../agent/answers/media-results.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import { requestResourcePreview } from '../../media/resources/resource-preview-request.ts';
import { requestCanvasFocus } from '../../model/viewport/viewport-registry.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useCopyFeedback } from '../../ui/notices/copy-feedback.ts';
import { ArtifactChip } from '../parts/artifact-views.tsx';
import { ExpandableText, isLongText } from '../parts/expandable-text.tsx';
import { MediaResultPreview } from './media-result-preview.tsx';
import './media-results.css';

export interface MediaResultCardProps {
  entry: MediaResultEntry;
  projectId: string;
}

/** What a call has made, as one sees or hears it. */
export function MediaResultCard({ entry, projectId }: MediaResultCardProps) {
  const t = useTranslate();
  // Tested before status and success, because an unfinished transcription has its own failure note
  // in `TranscriptionResult`.
  if (transcriptionOf(entry)) return <TranscriptionResult entry={entry} projectId={projectId} />;
  // Only named so far.
  if (!entry.status && !entry.data) return <ArtifactChip name={t(entry.label ?? '')} kind={entry.kind} />;
  const category = mediaResultCategory(entry);
  if (!category) return null;
  // More than yes or no: "unverified" is truthy, so such a result passes the failure check below
  // and is shown in full, with an extra notice under the preview.
  const succeeded = hasSucceeded(entry);
  const data = objectOf(entry.data);
  const label = mediaResultLabel(entry, category);
  if (!succeeded) {
    // `||` rather than `??`, so that an empty message also gives way to the general sentence.
    const reason = t(textOf(data.errorMessage) || '生成任务未取得可用结果，已保留输入与引用。');
    return (
      <FailureNote actionId="agent-generation-failure-note" title={t('{label}未完成', { label: t(label) })}>
        {reason}
      </FailureNote>
    );
  }
  const assetId = assetIdOf(entry);
  const nodeIds = resultNodeIds(entry);
  // Each tag is shown by its `value`, with its `label` on hover. The value is also the React key,
  // so it should be unique within one result.
  const tags = listOf(data.tags).map(objectOf);
  const prompt = textOf(data.prompt);
  // A batch size that isn't a whole number counts as 0. The footer needs more than 1: a size of 4
  // shows it, while 1 or a missing size doesn't.
  const count = isWholeNumber(data.batchSize) ? data.batchSize : 0;
  // The preview's `key` joins project, asset, category and content version. When one of them
  // changes, React mounts a new preview, and the retry counts and refused addresses held by
  // `useMediaSource` start afresh. Without the key, failures of an earlier version would carry
  // over to the next.
  return (
    <section
      className="agent-card agent-media-result"
      data-action-ui-id="agent-media-gen-detail"
      data-media-category={category}
      data-media-status={entry.status}
    >
      <div data-action-ui-id="agent-media-card-layout">
        <MediaResultPreview
          key={`${projectId}:${assetId}:${category}:${data.contentVersion}`}
          assetId={assetId}
          category={category}
          resultLabel={label}
          address={entry.url ?? ''}
          projectId={projectId}
          contentVersion={isWholeNumber(data.contentVersion) ? data.contentVersion : undefined}
        />
        {succeeded === 'unverified' && <p role="status">{t('结果已保存在项目中，任务记录仍需核验。')}</p>}
        {prompt && <ResultPrompt prompt={prompt} />}
        {tags.length > 0 && (
          <p data-action-ui-id="agent-tags-row">
            {tags.map(({ value, label: name }, at) => (
              <Fragment key={String(value)}>
                {at > 0 && ' · '}
                <span data-hover-label={textOf(name)}>{String(value)}</span>
              </Fragment>
            ))}
          </p>
        )}
        {nodeIds.length > 0 && (
          <button
            type="button"
            className="agent-quiet-button"
            onClick={() => requestCanvasFocus(projectId, nodeIds)}
          >
            {t('在画布中定位')}
          </button>
        )}
        {count > 1 && (
          <footer className="agent-row" data-action-ui-id="agent-batch-summary-footer">
            <span>{t('批量任务 · {count} 项', { count })}</span>
            <span>{t('全部完成')}</span>
          </footer>
        )}
      </div>
    </section>
  );
}

function ResultPrompt({ prompt }: { prompt: string }) {
  const t = useTranslate();
  // `copied` swaps icon and label after a copy, and `failed` adds a line asking to copy by hand.
  const { copied, failed, copy } = useCopyFeedback();
  return (
    <div className="agent-prompt-block" data-action-ui-id="agent-prompt-block">
      <small>{t('提示词')}</small>
      <IconButton
        icon={copied ? Check : Copy}
        label={copied ? '已复制提示词' : '复制提示词'}
        actionId="agent-prompt-copy"
        onClick={() => void copy(prompt)}
      />
      {isLongText(prompt) ? <ExpandableText text={prompt} label="提示词" /> : <p>{prompt}</p>}
      {failed && <small role="status">{t('复制失败，请选择文本手动复制。')}</small>}
    </div>
  );
}

/**
 * Title and text are shown as given, so callers translate them first.
 */
interface FailureNoteProps {
  actionId: string;
  title: string;
  children: string;
}

const FailureNote = ({ actionId, title, children }: FailureNoteProps) => (
  <div className="chat-failure" role="alert" data-action-ui-id={actionId}>
    <strong>
      <Icon icon={TriangleAlert} size="menu" /> {title}
    </strong>
    <p>{children}</p>
  </div>
);

/** The written words of a recording. */
export function TranscriptionResult({ entry, projectId }: MediaResultCardProps) {
  const t = useTranslate();
  // Worked out again from the entry, since this component is exported and can be used without the
  // card's own check.
  const transcription = transcriptionOf(entry);
  // The optional chaining treats a missing transcription like an unfinished one. It also narrows
  // the type, which the destructuring below depends on.
  if (!transcription?.isDone) {
    return (
      <FailureNote actionId="agent-transcription-failure-note" title={t('语音识别未完成')}>
        {t('没有取得可用的识别结果，已保留原音频。')}
      </FailureNote>
    );
  }
  // The two flags are independent, so both notes can appear together. An empty text is replaced by
  // a sentence saying that it was saved in the project.
  const { text, isTruncated, isEdited, files } = transcription;
  return (
    <section
      className="agent-card agent-media-result"
      data-action-ui-id="agent-transcription-result"
      data-media-category="audioTranscription"
    >
      <strong>{t('语音识别')}</strong>
      <p className="agent-transcript">{text || t('识别文本已保存在项目中。')}</p>
      {isTruncated && <small>{t('完整识别内容见 TXT 文件。')}</small>}
      {isEdited && <small>{t('画布文本已编辑；此处显示原始识别结果。')}</small>}
      <p className="agent-row">
        {files.map(({ assetId, name }) => (
          <button
            key={assetId}
            type="button"
            className="ui-text-link"
            onClick={() =>
              requestResourcePreview({
                href: resourceAssetHref(assetId, projectId, name),
                label: name,
                projectId,
              })
            }
          >
            {t(name)}
          </button>
        ))}
      </p>
    </section>
  );
}
