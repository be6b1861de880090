/*
 * Asks the user about one waiting action, in a dialog within the chat. ApprovalCard takes the
 * question from the store and mounts OpenApproval under its actionId, so edits and an open preview
 * never pass over to the next action. The heading, the hints and the buttons follow from the
 * method and the flags of the question. Each choice goes through decide back to the same questions
 * object, whose store then tells the card that it is decided.
 */
import { useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { shownNodeTitle } from '../../config/canvas-model/kinds/shown-title.ts';
import { toolLabel } from '../../config/contracts/agents/tool-words.ts';
import { isCostlier } from '../../config/contracts/agents/trust-changes.ts';
import type { ActionRuntime } from '../agent/actions/action-runtime.ts';
import type { WaitingApproval } from '../agent/actions/approval-questions.ts';
import type { AskedOrder } from '../agent/actions/paid-orders.ts';
import { type IntentEdits, intentConfirmationParams } from '../agent/methods/canvas/canvas-intents.ts';
import { AssetRowThumbnail } from '../canvas-view/assets/asset-row-thumbnail.tsx';
import { useTranslate } from '../i18n/language.tsx';
import { OPENING_ADDRESS } from '../media/resources/asked-links.ts';
import { Button } from '../ui/controls/button.tsx';
import { Icon } from '../ui/controls/icon.tsx';
import { useSeen } from '../ui/notices/use-seen.ts';
import { useRestoreFocus } from '../ui/surfaces/focus.ts';
import './approval-card.css';
import { ApprovalControl, ApprovalIcon } from './approval-control.tsx';
import { ConfirmationParamEditor } from './decisions/intent-form.tsx';
import { RemovedFilesList, type RemovedPlace } from './decisions/removed-files-list.tsx';
import { SentMedia } from './parts/sent-media.tsx';

export interface ApprovalCardProps {
  questions: ActionRuntime['questions'];
  projectId: string;
}

/** Where there is nothing to allow but this very action, its button says what it does. */
const YES: Readonly<Record<string, string>> = {
  'video.generate': '确认生成',
  'canvas.add-node': '确认添加',
  'canvas.split-script': '确认拆分',
  'custom_node.save': '保存',
  'model.source_download': '接受许可并下载',
  'web.fetch': OPENING_ADDRESS.confirmLabel,
  'media.analyze_video': OPENING_ADDRESS.confirmLabel,
};

/** Asked about only where the address may tell its owner something. */
const opensAddress = (method: string): boolean => method === 'web.fetch' || method === 'media.analyze_video';

/** Whoever follows somebody's instructions may see nothing in it but a name. */
const runsCommand = (method: string): boolean => /^workspace\.(?:run_command|shell)/.test(method);

/** Its media stay on the canvas. */
const TIMELINE = 'project.edit';

/** A tool of others says itself what it does: its call stands below. */
const asksByTool = ({ isDeletion, method, order, call }: WaitingApproval): boolean =>
  !isDeletion && !order && !call && !opensAddress(method);

/**
 * The order of the cases counts: a paid order goes before an address, and an address before a
 * deletion. An order that may be free is asked about in the same way however many came before;
 * otherwise 0 earlier orders give the plain question and 2 ask whether to go on. The texts are
 * keys still to be translated, and the caller fills in {count}, so three targets read '确认删除 3 项'.
 */
function headingOf({ isDeletion, targets, method, order }: WaitingApproval): string {
  if (order?.mayBeFree) return '要生成吗？';
  if (order) return order.ordered > 0 ? '继续生成付费素材？' : '生成付费素材？';
  if (opensAddress(method)) return OPENING_ADDRESS.title;
  if (!isDeletion) return '等待确认';
  if (method === TIMELINE) return '从时间线移除？画布上的素材不变';
  return targets.length > 0 ? '确认删除 {count} 项' : '确认删除';
}

/**
 * Says how far a lasting yes reaches, and is used only where one may be given. With a call it
 * covers either the same object or command or the whole tool; without one, a script or command in
 * this project.
 */
const rememberLabelOf = ({ call, forAnyArguments, forTheSame }: WaitingApproval): string => {
  if (call) return forTheSame ? '始终允许（仅限这个对象或命令）' : '始终允许此工具';
  return forAnyArguments ? '始终允许（本项目的同一脚本，不限参数）' : '始终允许（本项目的同一命令）';
};

/** What the agent may only do when the user says so, with everything that it would change. The canvas stays at hand. */
export function ApprovalCard({ questions, projectId }: ApprovalCardProps) {
  const { waiting, askedAt } = useStore(questions.state);
  // Goes by the time of asking, so that a new question has to be seen anew before its buttons
  // work.
  const isSeen = useSeen(askedAt);
  return (
    waiting && (
      <OpenApproval
        key={waiting.actionId}
        waiting={waiting}
        isSeen={isSeen}
        questions={questions}
        projectId={projectId}
      />
    )
  );
}

const KINDS = { image: '图片', video: '视频', audio: '音频', '3d': '3D' } as const;

/** What would be made for money, by whom, and after how many. */
function PaidOrderText({ order, projectId }: { order: AskedOrder; projectId: string }) {
  const t = useTranslate();
  // An order that others may have prompted shows that hint in place of the number of earlier
  // orders. The hint about possible costs is independent of both and can stand beside either.
  const { kind, service, model, text, sent = [], ordered, isLed, mayBeFree } = order;
  return (
    <>
      <p>{[KINDS[kind], service, model].map((word) => t(word)).join(' · ')}</p>
      {text && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long prompt is scrolled by keys, too
        <p className="chat-approval-call" tabIndex={0} dir="auto">
          {text}
        </p>
      )}
      <SentMedia sent={sent} projectId={projectId} />
      {isLed && (
        <p className="chat-approval-hint">{t('可能是他人写的内容或导入的图片要求生成的，而不是你。')}</p>
      )}
      {mayBeFree && <p className="chat-approval-hint">{t('这可能会产生费用，或用掉套餐里的额度。')}</p>}
      {ordered > 0 && !isLed && (
        <p className="chat-approval-hint">
          {t('本次请求已向付费服务下单 {count} 次，再下单需要你确认。', { count: ordered })}
        </p>
      )}
    </>
  );
}

function OpenApproval({
  waiting,
  isSeen,
  questions,
  projectId,
}: ApprovalCardProps & { waiting: WaitingApproval; isSeen: boolean }) {
  const t = useTranslate();
  const id = useId();
  const card = useRef<HTMLElement>(null);
  useRestoreFocus(true, card);
  // Kept here and not in the list of files, because an open preview also holds back the button
  // that confirms a deletion.
  const [preview, setPreview] = useState<RemovedPlace>();
  const {
    actionId,
    method,
    targets,
    files,
    isDeletion,
    mayAllowAll,
    mayAllowForGood,
    isDecided = false,
  } = waiting;
  // Holds only the values that the user has changed. They are laid over the intent each time the
  // form is drawn, so the intent itself stays as it was asked.
  const [edits, setEdits] = useState<IntentEdits>({});
  const { intent, order } = waiting;
  // Closed before the question has been seen and again after the decision. Only the second also
  // marks the card as busy and locks the form; before that, the form can already be edited.
  const isClosed = isDecided || !isSeen;
  // Edits go along with every choice, even a refusal, but only where there is an intent; without
  // one the last argument is undefined. Nothing is marked as decided here: that comes back with
  // the waiting question.
  const decide = (choice: Parameters<typeof questions.decide>[1]) =>
    questions.decide(actionId, choice, intent && edits);
  const count = targets.length;
  /** Cards are called as on the canvas; a command or a file stands as it is. */
  const nameOf = ({ id: own, title }: (typeof targets)[number]) =>
    (method.startsWith('canvas.') && shownNodeTitle(title, '', t)) || title || own;
  const isOfTimeline = method === TIMELINE;
  // Also decides the footer: with a word for yes there are separate buttons, without one the menu
  // of ApprovalControl. A deletion goes first, then the method's own word, then that of a paid
  // order. So 'canvas.add-node' reads '确认添加' even with an order, but '确认删除' if it were a deletion.
  const yes = isDeletion ? (isOfTimeline ? '确认移除' : '确认删除') : (YES[method] ?? (order && '确认生成'));
  // The middle button needs this text as well as mayAllowAll. Methods that open an address have
  // one, and so do paid orders without an entry in YES. 'video.generate' has such an entry, so it
  // gets no button for the whole request.
  const yesToAll = opensAddress(method) ? '本次请求都打开' : order && !YES[method] && '本次请求都生成';
  // Targets are listed only when there are no files, since the list of files takes their place. A
  // deletion without targets shows an error and keeps its confirming button disabled, while
  // refusing stays possible. In the menu, one and the same 'always' serves for the request and for
  // good; only its label tells them apart.
  return (
    <section
      ref={card}
      className="chat-approval"
      role="dialog"
      aria-labelledby={id}
      aria-busy={isDecided}
      data-action-ui-id="chat.approval"
    >
      <h3 id={id} role="alert">
        <Icon icon={ApprovalIcon} size="menu" />
        {t(asksByTool(waiting) ? `${toolLabel(method)}？` : headingOf(waiting), { count })}
      </h3>
      {waiting.hasChanged && <p>{t('设置在确认前已变化，请再次确认。')}</p>}
      {waiting.wasAllowed && <p>{t('你已始终允许它，但它运行的代码有改动：')}</p>}
      {waiting.call && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long call is scrolled by keys, too
        <p className="chat-approval-call" tabIndex={0} dir="auto">
          {waiting.call}
        </p>
      )}
      {order && <PaidOrderText order={order} projectId={projectId} />}
      {intent && <p>{t(intent.summary)}</p>}
      {intent && (
        <ConfirmationParamEditor
          params={intentConfirmationParams(intent, edits)}
          disabled={isDecided}
          onChange={(key, value) => setEdits({ ...edits, [key]: value })}
        />
      )}
      {files.length > 0 && (
        <RemovedFilesList files={files} projectId={projectId} preview={preview} onPreview={setPreview} />
      )}
      {count > 0 && files.length === 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by keys, too
        <ul tabIndex={0} {...(targets.some(({ medium }) => medium) && { className: 'chat-sent-media' })}>
          {targets.map((target) => (
            <li key={target.id}>
              {target.medium && <AssetRowThumbnail row={target.medium} projectId={projectId} />}
              {nameOf(target)}
            </li>
          ))}
        </ul>
      )}
      {/* Nothing is paid yet. */}
      {!waiting.order && waiting.targets.some(isCostlier) && (
        <p className="chat-approval-hint">{t('以后用这张卡片生成，可能要付更多费用。')}</p>
      )}
      {runsCommand(method) && !isDeletion && (
        <p className="chat-approval-hint">
          {t('命令能读取、更改和发送这台电脑上的文件，也可能下载并运行他人的程序。')}
        </p>
      )}
      {mayAllowForGood && waiting.call && !waiting.forTheSame && (
        <p className="chat-approval-hint">
          {t('始终允许后，Agent 读到的网页、邮件等也可能让它使用此工具，而不再询问你。')}
        </p>
      )}
      {opensAddress(method) && <p className="chat-approval-hint">{t(OPENING_ADDRESS.text)}</p>}
      {waiting.isAdjustable && !isDecided && (
        <p className="chat-approval-hint">{t('想调整的话，直接写在下面，例如“改成 8 秒”。')}</p>
      )}
      {isDeletion && count === 0 && (
        <p className="ui-error" role="alert">
          {t('删除目标未核对完成。')}
        </p>
      )}
      <footer>
        {yes ? (
          <>
            <Button size="s" disabled={isClosed} onClick={() => decide('deny')} actionId="chat.approval-deny">
              {t('不通过')}
            </Button>
            {mayAllowAll && yesToAll && (
              <Button
                size="s"
                disabled={isClosed}
                onClick={() => decide('always')}
                actionId="chat.approval-always"
              >
                {t(yesToAll)}
              </Button>
            )}
            <Button
              size="s"
              look={isDeletion ? 'danger' : 'primary'}
              busy={isDecided}
              disabled={isClosed || (isDeletion && (count === 0 || preview !== undefined))}
              onClick={() => decide('once')}
              actionId="chat.approval-once"
            >
              {t(yes)}
            </Button>
          </>
        ) : (
          <ApprovalControl
            label="由你决定"
            disabled={isClosed}
            allowRequestApproval={mayAllowAll || mayAllowForGood}
            onDecision={decide}
            {...(mayAllowForGood && {
              rememberLabel: rememberLabelOf(waiting),
            })}
          />
        )}
      </footer>
    </section>
  );
}
