/*
 * Draws the controls of an open editor: a state pill, then recover, save, save as, fullscreen and
 * close. It keeps no state of its own; the session and the flags come in as props, and clicks go
 * back out through the callbacks. The pill turns the session status, the lock and the unsaved flag
 * into one text, icon and tooltip.
 */
import { Check, CopyPlus, History, Lock, Maximize2, Minimize2, Save, TriangleAlert, X } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import type { PluginEditorSession } from './session-rules.ts';

export interface PluginEditorChromeProps {
  /** What the editor is called. */
  name: string;
  session: PluginEditorSession;
  /**
   * False when the card isn't in the document; then only the pill, fullscreen and close remain.
   */
  hasNode: boolean;
  /** Something differs from the draft that was saved last. */
  isDirty: boolean;
  /** The store lacks something. */
  isUnsaved: boolean;
  /**
   * Blocks recovering and saving as, which change the canvas. Saving stays possible, since it only
   * writes a draft.
   */
  isLocked: boolean;
  isFullscreen: boolean;
  /**
   * Offered only while the session has a recoverable draft.
   */
  onRecover: () => void;
  /**
   * Can be clicked when isDirty holds, no step is running, and either isUnsaved holds or the last
   * step failed. So a failed draft can be tried again even after the store has caught up.
   */
  onSave: () => void;
  onSaveAs: () => void;
  onFullscreen: () => void;
  onClose: () => void;
}

const PREFIX = 'canvas.plugin-editor-chrome';

/** The buttons of an open editor, in the title bar of the window. */
export function PluginEditorChrome(props: PluginEditorChromeProps) {
  const { name, session, hasNode, isDirty, isUnsaved, isLocked, isFullscreen } = props;
  const t = useTranslate();
  const { status, recoveryAvailable } = session;
  const isSaving = status === 'saving';
  // The name is translated first and then put into the translated labels.
  const editor = { name: t(name) };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set belongs to a form
    <div
      role="group"
      className="plugin-editor-chrome"
      aria-label={t('{name}编辑器操作', editor)}
      data-action-ui-id={`${PREFIX}.root`}
      data-canvas-locked={isLocked}
    >
      <StatePill status={status} isUnsaved={isUnsaved} isLocked={isLocked} />
      {recoveryAvailable && hasNode && (
        <Button
          size="s"
          icon={History}
          disabled={isLocked || isSaving}
          actionId={`${PREFIX}.click`}
          aria-label={t('恢复冷启动草稿')}
          title={t(isLocked ? '画布已锁定，无法恢复草稿' : '恢复冷启动草稿')}
          onClick={props.onRecover}
        >
          {t('恢复')}
        </Button>
      )}
      {hasNode && (
        <>
          <Button
            size="s"
            look="quiet"
            icon={Save}
            // What is stored as it is needs no saving, whatever the last draft was.
            disabled={!isDirty || isSaving || (!isUnsaved && status !== 'error')}
            aria-label={t('保存')}
            actionId={`${PREFIX}.save`}
            onClick={props.onSave}
          >
            {t('保存')}
          </Button>
          <Button
            size="s"
            look="quiet"
            icon={CopyPlus}
            disabled={isLocked || isSaving}
            aria-label={t('另存为')}
            title={t(isLocked ? '画布已锁定，无法另存为画布节点' : '另存为')}
            actionId={`${PREFIX}.save-as`}
            onClick={props.onSaveAs}
          >
            {t('另存')}
          </Button>
        </>
      )}
      <IconButton
        icon={isFullscreen ? Minimize2 : Maximize2}
        label={isFullscreen ? '退出编辑器全屏' : '编辑器全屏'}
        hoverLabel={isFullscreen ? '收回画布' : '展开编辑器'}
        actionId={`${PREFIX}.fullscreen`}
        onClick={props.onFullscreen}
      />
      <IconButton
        icon={X}
        label="关闭插件编辑器"
        hoverLabel={t('关闭{name}编辑器', editor)}
        actionId={`${PREFIX}.close`}
        onClick={props.onClose}
      />
    </div>
  );
}

/**
 * An error outranks everything else: it takes the icon, the tooltip and the alert role, so that
 * screen readers announce it at once.
 */
function StatePill({
  status,
  isUnsaved,
  isLocked,
}: Pick<PluginEditorChromeProps, 'isUnsaved' | 'isLocked'> & Pick<PluginEditorSession, 'status'>) {
  const t = useTranslate();
  const isError = status === 'error';
  const text = stateText(status, isUnsaved, isLocked);
  // Saving shows no lock, but loading does: a locked canvas that is still loading has the lock
  // beside the loading text.
  const isLockedMark = isLocked && !isError && status !== 'saving';
  // The check mark needs status "ready", so an editor that is still opening or loading doesn't
  // look saved.
  const mark = isError
    ? TriangleAlert
    : isLockedMark
      ? Lock
      : !isUnsaved && status === 'ready'
        ? Check
        : undefined;
  // While the canvas is locked the tooltip explains the lock, even when the text says that
  // something is loading or saving.
  const explanation = isError
    ? '保存失败，请检查本地服务后重试'
    : isLocked
      ? '画布编辑已锁定；编辑器只读'
      : text;
  return (
    <span
      className="plugin-editor-state"
      role={isError ? 'alert' : 'status'}
      data-state={status}
      data-action-ui-id={`${PREFIX}.state`}
      title={t(explanation)}
    >
      {mark && <Icon icon={mark} />}
      {t(text)}
    </span>
  );
}

/**
 * The order decides: progress and failure come before the lock, and the lock before saved or
 * unsaved. With status "opening" and no lock, the text follows isUnsaved alone.
 */
function stateText(status: PluginEditorSession['status'], isUnsaved: boolean, isLocked: boolean): string {
  if (status === 'loading') return '读取中';
  if (status === 'saving') return '保存中';
  if (status === 'error') return '保存失败';
  if (isLocked) return '画布已锁定';
  return isUnsaved ? '未保存' : '已保存';
}
