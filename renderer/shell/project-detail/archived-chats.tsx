/*
 * Lists the archived chats of one canvas and lets the user restore them or delete them for good.
 * The panel holds the rows and the chat that awaits confirmation; both actions take the same path,
 * which does the work, closes the dialog and reads the list again. Each row loads its own cover
 * once it comes near the view. Busy state and problem are shared by the whole panel, so one action
 * disables the buttons of all rows.
 */
import { ArchiveRestore, MessagesSquare, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { ConversationCover } from '../../agent/conversations/conversation-cover.ts';
import { ConversationMedia } from '../../agent-chat/media/conversation-media.tsx';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { minuteText } from '../../i18n/times.ts';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { useRetainedValue } from '../../ui/surfaces/presence.ts';
import { useNear } from '../catalog/use-near.ts';
import { projectFailure } from '../projects/project-failure.ts';

export interface ArchivedChat {
  id: string;
  projectId: string;
  canvasId: string;
  title: string;
  status: 'closed';
  createdAt: number;
  updatedAt: number;
  /**
   * When it is missing, the row shows updatedAt instead.
   */
  archivedAt?: number;
}

/** Who keeps the conversations. */
export interface ArchivedChats {
  /** The one archived last comes first. */
  archived(projectId: string, canvasId: string): Promise<readonly ArchivedChat[]>;
  /** The newest picture or film of a conversation. */
  cover(chat: ArchivedChat): Promise<ConversationCover | undefined>;
  restore(chat: ArchivedChat): Promise<unknown>;
  delete(chat: ArchivedChat): Promise<unknown>;
}

/**
 * Shown for an empty title, in the list as well as in the question before deleting.
 */
const UNTITLED = '未命名对话';

/** The closed chats of a canvas: to take up again, or to throw away. */
export function ArchivedChatsPanel({
  projectId,
  canvasId,
  chats,
}: {
  projectId: string;
  canvasId: string;
  /**
   * May be missing: a reload then finds nothing and leaves the rows as they are.
   */
  chats: ArchivedChats | undefined;
}) {
  const t = useTranslate();
  const language = useLanguage();
  const [rows, setRows] = useState<readonly ArchivedChat[]>([]);
  // The chat that the dialog asks about; null keeps the dialog closed.
  const [deleting, setDeleting] = useState<ArchivedChat | null>(null);
  const { isBusy, problem, setProblem, attempt } = useAttempt(projectFailure);
  // Number of the latest reload, by which late answers are told apart.
  const newest = useRef(0);
  const reload = useCallback(async () => {
    newest.current += 1;
    const own = newest.current;
    // A failed read becomes undefined, so the rows shown before stay.
    const found = await chats?.archived(projectId, canvasId).catch(() => undefined);
    // If reload 1 answers after reload 2 has begun, 1 no longer equals 2 and its rows are dropped.
    if (found && own === newest.current) setRows(found);
  }, [chats, projectId, canvasId]);
  useEffect(() => {
    void reload();
    return () => {
      // Makes any answer still under way outdated, so chats of the former canvas can't appear
      // under the new one.
      newest.current += 1;
    };
  }, [reload]);

  // Work may give nothing at all, as when there is no keeper of chats; awaiting that is harmless.
  const run = (work: () => Promise<unknown> | undefined) =>
    attempt(async () => {
      await work();
      // Reached only when the work succeeded. If it throws, the dialog stays open and shows the
      // problem itself.
      setDeleting(null);
      // The rows aren't changed by hand; a restored or deleted chat leaves the list through this
      // new read.
      await reload();
    });
  return (
    <>
      {rows.length === 0 ? (
        <EmptyState icon={MessagesSquare} title="没有聊天记录" />
      ) : (
        <ul className="project-detail-chats">
          {rows.map((chat) => (
            <li key={chat.id}>
              <ChatCover chat={chat} chats={chats} />
              <span>{t(chat.title || UNTITLED)}</span>
              <time>{minuteText(chat.archivedAt ?? chat.updatedAt, language)}</time>
              <IconButton
                icon={ArchiveRestore}
                label="恢复聊天"
                disabled={isBusy}
                onClick={() => void run(() => chats?.restore(chat))}
              />
              <IconButton
                icon={Trash2}
                label="删除聊天记录"
                disabled={isBusy}
                onClick={() => setDeleting(chat)}
              />
            </li>
          ))}
        </ul>
      )}
      {problem && !deleting && <p role="alert">{t(problem)}</p>}
      <ChatDeleteConfirmDialog
        row={deleting}
        busy={isBusy}
        error={problem}
        onCancel={() => {
          // The problem has to go too: with no chat chosen for deletion, the panel would show it
          // below the list.
          setDeleting(null);
          setProblem(null);
        }}
        onConfirm={() => void run(() => (deleting ? chats?.delete(deleting) : undefined))}
      />
    </>
  );
}

/** A film plays while one points at it, and isn't read before. */
function ChatCover({ chat, chats }: { chat: ArchivedChat; chats: ArchivedChats | undefined }) {
  // Sits on the outer element, which is rendered even without a cover, so that nearness can be
  // measured before anything is loaded.
  const frame = useRef<HTMLDivElement>(null);
  const isNear = useNear(frame);
  const [cover, setCover] = useState<ConversationCover>();
  const [isPointedAt, setPointedAt] = useState(false);
  // Taken out as plain strings for the effect below: a reload brings new row objects, but the same
  // id and project don't ask for the cover again.
  const { id, projectId } = chat;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was put away doesn't change
  useEffect(() => {
    // Without one it has its mark.
    if (isNear) chats?.cover(chat).then(setCover, () => {});
  }, [isNear, id, projectId]);
  const isFilm = cover?.kind === 'video';
  // A picture gives its asset at once. A film gives undefined until the pointer is over it, and
  // again when it leaves, so no URL is asked for in between.
  const assetId = isFilm && !isPointedAt ? undefined : cover?.assetId;
  // A node made up for the hook below, which takes its asset from one. The memo keeps the same
  // object until the chat or asset changes, not a new one at each render.
  const node = useMemo(() => ({ id, type: 'file', data: { assetId } }), [id, assetId]);
  const { url } = useProjectAssetObjectUrl(projectId, node);
  return (
    <div
      ref={frame}
      className="project-detail-chat-cover"
      onPointerEnter={() => setPointedAt(true)}
      onPointerLeave={() => setPointedAt(false)}
    >
      <ConversationMedia
        {...(isFilm ? { previewUrl: url } : { coverUrl: url })}
        animationActive={isPointedAt}
      />
    </div>
  );
}

export interface ChatDeleteConfirmDialogProps {
  /** None while the dialog is closed. */
  row: Pick<ArchivedChat, 'title'> | null;
  busy: boolean;
  error: Said | null;
  onCancel: () => void;
  onConfirm: () => void;
}

/**
 * Holds no open state of its own: it shows as long as row is set, and the owner closes it by
 * setting row to null. That way a failed deletion can leave it open with its error, and while busy
 * both the cancel button is disabled and the other one tells of the work.
 */
export function ChatDeleteConfirmDialog({
  row,
  busy,
  error,
  onCancel,
  onConfirm,
}: ChatDeleteConfirmDialogProps) {
  const t = useTranslate();
  // On closing, row is null at once; the title is therefore read from the retained value, and open
  // from row itself.
  const shown = useRetainedValue(row).current;
  return (
    <Dialog
      open={row !== null}
      alert
      size="s"
      title="删除聊天记录"
      busy={busy}
      onClose={onCancel}
      actionId="project.chats-delete-confirm"
      footer={
        <>
          <Button
            disabled={busy}
            onClick={onCancel}
            data-initial-focus=""
            actionId="project.chats-delete-cancel"
          >
            {t('取消')}
          </Button>
          <Button look="danger" busy={busy} onClick={onConfirm} actionId="project.chats-delete-apply">
            {t(busy ? '正在删除…' : '删除')}
          </Button>
        </>
      }
    >
      <p className="ui-message">
        {t('确认彻底删除“{title}”？删除后无法恢复。', { title: t(shown?.title || UNTITLED) })}
      </p>
      {error && <p role="alert">{t(error)}</p>}
    </Dialog>
  );
}
