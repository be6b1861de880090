/*
 * Draws the card that holds a place until a result arrives, in one of three phases read from the
 * node's status. A ready result is put in place by materialize, which edits the stored canvas; a
 * failed one can be handed to the chat agent with a prompt made from the node. A failed attempt to
 * put the result in place is kept in the card's own state, apart from the error stored on the
 * node, and both feed the messages and the retry prompt.
 */
import { CircleCheck, Hourglass, TriangleAlert } from 'lucide-react';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useHasChat } from '../../chat/add-to-chat.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { TaskProgressBar } from '../../ui/controls/task-progress-bar.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { requestAgentForNode } from '../toolbar/agent-hand-off.ts';
import { NodeDeleteButton } from '../toolbar/node-action-bar.tsx';
import { materializePlaceholderNode } from './materialize-placeholder.ts';
import { retryPrompt } from './retry-prompt.ts';
import './placeholder-node-card.css';

const PREFIX = 'canvas.placeholder-canvas-node';
/**
 * The keys are the phases, the same as those of contents below; a new phase needs an entry in
 * both.
 */
const ICONS = { generating: Hourglass, ready: CircleCheck, failed: TriangleAlert };
const NAME = '生成占位';

/** One that a person has just put there waits for nobody yet. */
const isUnderWay = ({ progress = 0, title, targetType, mediaType }: NodeData): boolean =>
  progress > 0 || [title, targetType, mediaType].some(Boolean);

/** Stands where a result will be: how far that is, the finished result, or why there is none. */
export function PlaceholderNodeCard(props: NodeCardProps) {
  const { node } = props;
  const { status, progress = 0, title, targetType, errorMessage } = dataOf(node);
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId, storing } = editing;
  const { remove } = useNodeEdits(node.id);
  const { isBusy, problem: failed, attempt } = useAttempt();
  const hasChat = useHasChat();
  useAutoNodeSize(node);
  // Whatever is neither generating nor ready counts as failed, a missing or unknown status
  // included.
  const phase = status === 'generating' || status === 'ready' ? status : 'failed';
  // A placeholder fresh from a person's hand is generating with progress 0 and no title or type,
  // so it isn't awaited: it shows a still hourglass instead of a spinner.
  const isAwaited = phase === 'generating' && isUnderWay(dataOf(node));
  // Bounds the value for the bar, so a stored 120 fills it and no more.
  const percent = Math.min(100, Math.max(0, progress));
  // The error stored on the node comes before that of the last attempt, and the general sentence
  // stands in when there is neither.
  const problem = errorMessage ? failureOf(errorMessage) : (failed ?? '生成结果无效');

  // The node is looked up again by its id in the stored document, so the result written is the one
  // stored there, not the one drawn here. A rejection ends up in failed through attempt.
  const materialize = () => attempt(() => materializePlaceholderNode({ projectId, canvasId, storing }, node));
  // The code of the last attempt is only a fallback: retryPrompt prefers the message stored on the
  // node. The request leaves the node unchanged here, and a problem in handing it over is shown at
  // once.
  const retry = () => {
    const prompt = retryPrompt(node, failed ? failureOf(failed).code : undefined);
    const request = { projectId, nodeId: node.id, nodeType: 'placeholder', prompt };
    const problem = requestAgentForNode(request);
    if (problem) void showAlert(problem);
  };

  // Functions rather than elements, so only the contents of the current phase are built.
  const contents = {
    generating: () => (
      <>
        {isAwaited ? <Spinner size="hero" /> : <Icon icon={Hourglass} size="hero" />}
        <p>{title || t(isAwaited ? '生成中…' : '还没有结果在生成')}</p>
        <TaskProgressBar label={NAME} value={percent} />
        <p>{progress}%</p>
      </>
    ),
    // A failed attempt leaves the status at ready, so its message appears here above the button,
    // which can be pressed again. The button is blocked by a lock, since replacing the node is an
    // edit.
    ready: () => (
      <>
        <Icon icon={CircleCheck} size="hero" />
        <p>{title || t('生成结果已就绪')}</p>
        <p className="placeholder-detail">
          {t('目标：{type} · 保留 node ID / 位置 / 尺寸', { type: t(nodeTypeLabel(targetType ?? '')) })}
        </p>
        {failed && <p role="alert">{t(failed)}</p>}
        <Button
          size="s"
          look="primary"
          busy={isBusy}
          disabled={locked}
          title={t(lockedLabelOr(locked, '原位替换为真实节点'))}
          actionId={`${PREFIX}.materialize`}
          onClick={() => void materialize()}
        >
          {t(isBusy ? '物化中…' : '原位替换为真实节点')}
        </Button>
      </>
    ),
    // Without a chat there is nobody to hand the retry to, so both the button and the sentence
    // that promises it are left out.
    failed: () => (
      <>
        <Icon icon={TriangleAlert} size="hero" />
        <p role="alert">{t(problem)}</p>
        {hasChat && (
          <>
            <p className="placeholder-detail">{t('占位节点已保留，可安全重试')}</p>
            <Button size="s" disabled={locked} onClick={retry}>
              {t('交给 Agent 重试')}
            </Button>
          </>
        )}
      </>
    ),
  };
  const body = (
    <div className={`placeholder-card is-${phase}`} data-placeholder-phase={phase}>
      {contents[phase]()}
    </div>
  );
  // A generating node that nobody awaits is given to the frame as idle, or the frame would go by
  // its stored status. In all other cases the key is absent, not undefined, and overrides nothing.
  return renderNodeFrame(props, title || NAME, ICONS[phase], body, 'placeholder', {
    actionId: `${PREFIX}.card`,
    ...(phase === 'generating' && !isAwaited && { status: 'idle' }),
    // Deleting is the one tool offered here, and it too is disabled under a lock.
    renderToolbarTools: () => <NodeDeleteButton actionPrefix={PREFIX} disabled={locked} onDelete={remove} />,
  });
}
