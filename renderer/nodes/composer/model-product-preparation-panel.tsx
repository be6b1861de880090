/*
 * Tells how far the preparation of a model has come and lets the user start, retry or cancel it. A
 * request only answers whether it was taken; progress arrives through the subscription in
 * usePreparationStatus, which keeps the news about the current selection and hides it once it is
 * outdated. The panel then goes through its cases in order: an invalid configuration, nothing to
 * say, only verification lacking, and last the full notice with its buttons.
 */
import { Sparkles } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { useHasChat } from '../../chat/add-to-chat.ts';
import { CHAT_NOT_READY } from '../../chat/text-generation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import { lacksOnlyVerification } from '../../media-actions/products/product-readiness.ts';
import {
  cancelModelAdaptation,
  type ModelAutoAdaptationStatus,
  onModelAdaptationStatus,
  requestModelAdaptation,
} from '../../model-routes/model-adaptation.ts';
import { Button } from '../../ui/controls/button.tsx';
import {
  isAboutSelection,
  isPreparing,
  type KeptPreparation,
  keepPreparation,
  preparationBasis,
  shownPreparation,
  whatIsChosen,
} from './model-preparation.ts';
import './composer.css';

export interface ModelProductPreparationPanelProps {
  product: NodeModelProduct;
  selection: ModelProductSelection;
  /** Whether the product can't run as it is. */
  needed: boolean;
  disabled: boolean;
  /** Why it can't. */
  message?: Said;
}

const INVALID_CONFIGURATION = '模型配置文件无效，原参数已保留；修复文件后会自动同步。';
const AGENT_SENTENCE = 'Agent 会检查来源并调整设置；你的参数和素材会保留。';

/** Says that a model is not ready yet, and lets the agent make it so. */
export function ModelProductPreparationPanel(props: ModelProductPreparationPanelProps) {
  const { product, selection, needed, disabled, message } = props;
  const t = useTranslate();
  const hasChat = useHasChat();
  const [isUnanswered, setUnanswered] = useState(false);
  const status = usePreparationStatus(product, selection);
  // Some codes also count as running whatever the status says, for instance when a cancellation is
  // unconfirmed; then cancelling is offered and a retry is not.
  const runs = status !== undefined && isPreparing(status);
  // A product that gives no configuration status is not taken for invalid.
  const isInvalid = product.configurationStatus !== undefined && product.configurationStatus !== 'valid';

  const isCancelling = status?.status === 'cancelling';
  // Cancelling needs a task id and is locked while a cancellation is under way. An invalid
  // configuration lifts the outer lock, so that work already running can still be stopped.
  const cancel = runs && status.taskId && (
    <Button
      size="s"
      disabled={isCancelling || (disabled && !isInvalid)}
      onClick={() => cancelModelAdaptation(status)}
    >
      {t(isCancelling ? '正在取消…' : '取消准备')}
    </Button>
  );
  // Stands before the other cases, so a broken configuration offers no preparation, only the
  // cancelling of one that runs.
  if (isInvalid) {
    return (
      <div className="composer-notice">
        <p role="alert">{t(INVALID_CONFIGURATION)}</p>
        {cancel}
      </div>
    );
  }
  if (!needed && !status) return null;
  // Where only verification is lacking, nothing is offered even if needed is set; just a failed
  // attempt still shows its message.
  if (!runs && lacksOnlyVerification(product, selection)) {
    return status?.status === 'failed' ? <p className="composer-notice">{t(status.message)}</p> : null;
  }
  const prepare = () => {
    const isTaken = requestModelAdaptation({
      modelId: product.id,
      productId: product.id,
      kind: product.nodeKind as CloudMediaKind,
      providerId: 'comfyui',
      selection,
      reason: 'configuration-error',
      userInitiated: true,
      retry: status !== undefined,
    });
    // A request that was not taken brings up the chat notice, and the next one that is taken
    // removes it.
    setUnanswered(!isTaken);
  };
  // News of the preparation comes before the reason given by the owner. The sentence about the
  // agent is added only where there is a chat to carry it out.
  const told = status
    ? t(status.message)
    : hasChat
      ? `${message ? `${t(message)}${t('。')}` : t('这个模型需要准备，')}${t(AGENT_SENTENCE)}`
      : t(message ?? '这个模型还不能使用。');
  return (
    <div className="composer-notice">
      <p role="status">{told}</p>
      {cancel}
      {hasChat && !runs && status?.status !== 'ready' && (
        <Button size="s" icon={Sparkles} disabled={disabled} onClick={prepare}>
          {t(status ? '重试准备' : '让 Agent 准备模型')}
        </Button>
      )}
      {isUnanswered && <p role="alert">{t(CHAT_NOT_READY)}</p>}
    </div>
  );
}

function usePreparationStatus(
  product: NodeModelProduct,
  selection: ModelProductSelection,
): ModelAutoAdaptationStatus | undefined {
  const basis = preparationBasis(product, selection);
  // Built from whatIsChosen, which leaves out the configuration digest, so a preparation that
  // changes the configuration doesn't cut itself off from its own news.
  const subject = JSON.stringify([product.id, product.nodeKind, whatIsChosen(selection)]);
  const [kept, setKept] = useState<{ subject: string; preparation: KeptPreparation } | null>(null);
  const newest = useRef({ product, selection, basis, subject });
  // The subscription below is opened once per mount; through this ref it reads the latest product
  // and selection instead of those of the first render.
  newest.current = { product, selection, basis, subject };
  useEffect(
    () =>
      onModelAdaptationStatus((status) => {
        const { product, selection, basis, subject } = newest.current;
        if (!isAboutSelection(status, product, selection)) return;
        setKept((before) => {
          // News kept for another subject must not lend its basis: after a change from one model
          // to another, the first news of the second starts from the second's own file state.
          const earlier = before?.subject === subject ? before.preparation : null;
          return { subject, preparation: keepPreparation(earlier, status, basis) };
        });
      }),
    [],
  );
  // The subject is compared here too, because the kept news outlives a change of selection. It
  // stays hidden for the new one, and may show again if the user returns before other news has
  // replaced it.
  return shownPreparation(kept?.subject === subject ? kept.preparation : null, basis);
}
