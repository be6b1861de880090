/*
 * Decides what a media card without media shows, and the first case that applies wins: a running
 * operation, then a held failure, then a loading status, and last a notice with the upload. An
 * operation therefore hides an older failure that is still in the node's data.
 */
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { shownText } from '../../../config/contracts/values/shown-text.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useMediaOperation } from '../../media-generation/operations/use-media-operation.ts';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { nodeStatusState } from '../frame/node-status.ts';
import { EmptyMediaUploadAction } from './empty-media-upload-action.tsx';
import { generationFailurePresentation, holdsGenerationFailure, wasCancelled } from './generation-failure.ts';
import { NodeGenerationFailure } from './node-generation-failure.tsx';
import { NodeOperationStatus } from './node-operation-status.tsx';

/**
 * The keys are also the kinds the component accepts, so a new kind needs its label here.
 */
const UPLOAD_LABELS = { image: '上传图片', video: '上传视频', audio: '上传音频' } as const;

/** What a media card shows while it has no media: how far it is, or the way to give it some. */
export function EmptyMedia({ node, kind }: { node: CanvasNode; kind: keyof typeof UPLOAD_LABELS }) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const operation = useMediaOperation(node.id, { projectId, canvasId });
  const data = dataOf(node);
  const problem = data.errorMessage;
  const { loading } = nodeStatusState(data.status, node);

  if (operation) {
    return (
      <div className="media-card-working">
        <NodeOperationStatus node={node} />
      </div>
    );
  }
  // A cancelled generation does not count as held. It goes on to the notice at the end, which
  // names it in a line and still offers the upload.
  if (holdsGenerationFailure(data)) return <NodeGenerationFailure node={node} />;
  // Reached when the node's status says loading but no operation was found for it, so there is no
  // progress to tell, just a spinner.
  if (loading) {
    return (
      <div className="media-card-notice" role="status">
        <Spinner />
        {t('生成中')}
      </div>
    );
  }
  // Just clips show their prompt in the empty card. For other types, or an empty prompt, both the
  // paragraph and the shot attribute are left out.
  const words = node.type === 'clip' ? data.prompt : undefined;
  return (
    <div className="media-card-notice" data-shot={Boolean(words) || undefined}>
      {words && <p className="media-card-words">{shownText(words)}</p>}
      {problem && <p role="alert">{t(failureOf(problem))}</p>}
      {wasCancelled(data) && <p role="status">{t(generationFailurePresentation(data).title)}</p>}
      {editing.importFiles && (
        <EmptyMediaUploadAction nodeId={node.id} kind={kind} label={UPLOAD_LABELS[kind]} readOnly={locked} />
      )}
    </div>
  );
}
