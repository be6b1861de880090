/*
 * Builds the buttons that act on a node as a whole, such as saving it as an asset, sending it to a
 * clip or the chat, and deleting it. The buttons are prepared as elements first and then arranged
 * in one of two ways: a dock gets a short row of named buttons without download or delete, a free
 * toolbar gets the full row behind a divider. Context tells which of the two applies and supplies
 * a fallback for deleting. One shared button component translates the labels and sets the look.
 */
import {
  Clapperboard,
  Download,
  type LucideIcon,
  Maximize,
  MessageSquarePlus,
  PackagePlus,
  Trash2,
} from 'lucide-react';
import { type MouseEvent, useContext } from 'react';
import { NodeToolbarScopeContexts } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';

export interface NodeDeleteButtonProps {
  actionPrefix: string;
  disabled?: boolean;
  onDelete?: () => void;
  deleteLabel?: string;
}

export interface NodeActionBarProps extends NodeDeleteButtonProps {
  materialAvailable?: boolean;
  promoteAvailable?: boolean;
  clipAvailable?: boolean;
  clipActionVisible?: boolean;
  clipUnavailableReason?: string;
  showPromoteLabel?: boolean;
  onPromote?: () => void;
  onAddToClip?: () => void;
  onAddToChat?: () => void;
  onDownload?: () => void;
  onFullscreen?: () => void;
  deleteDisabled?: boolean;
}

/** Removes the node from the canvas and leaves its assets in the project. */
export function NodeDeleteButton({
  actionPrefix,
  disabled = false,
  onDelete,
  deleteLabel = '删除节点',
}: NodeDeleteButtonProps) {
  const remove = (event: MouseEvent<HTMLElement>) => {
    // The button goes with its node, and the keyboard would be left without a place.
    const canvas = event.currentTarget.closest<HTMLElement>('[data-canvas-mode]');
    // The canvas has to be looked up before this call, as a button already detached from the page
    // could no longer reach it through its ancestors.
    onDelete?.();
    canvas?.querySelector<HTMLElement>('.native-canvas')?.focus({ preventScroll: true });
  };
  return (
    <ActionButton
      icon={Trash2}
      label={deleteLabel}
      tooltip="从画布删除，保留项目资产"
      title="从画布删除，保留项目资产"
      disabled={disabled || !onDelete}
      actionId={`${actionPrefix}.delete`}
      onClick={remove}
    />
  );
}

/** The actions that end every toolbar. */
export function NodeActionBar(props: NodeActionBarProps) {
  // One flag can set three: with materialAvailable false and nothing else given, promoting and
  // clipping become unavailable too. It must stay ahead of the two that take it as their default,
  // because a default can read only names bound before it.
  const {
    actionPrefix,
    disabled = false,
    materialAvailable = true,
    promoteAvailable = materialAvailable,
    clipAvailable = materialAvailable,
    clipActionVisible = true,
    clipUnavailableReason = '暂无可用素材',
    showPromoteLabel = true,
    onPromote,
    onAddToClip,
    onAddToChat,
    onDownload,
    onFullscreen,
    deleteLabel,
  } = props;
  const t = useTranslate();
  const isDocked = useContext(NodeToolbarScopeContexts.docked);
  const scope = useContext(NodeToolbarScopeContexts.nodeActions);

  const promote = (
    <ActionButton
      icon={PackagePlus}
      label="存为资产"
      tooltip={promoteAvailable ? '存为资产' : '存为资产（该节点还没有可保存的资产）'}
      title={promoteAvailable ? undefined : '该节点还没有可保存的资产'}
      text={showPromoteLabel || isDocked ? '存为资产' : undefined}
      disabled={disabled || !promoteAvailable}
      actionId={`${actionPrefix}.promote`}
      onClick={onPromote}
    />
  );
  const addToClip = (
    <ActionButton
      icon={Clapperboard}
      label="添加到剪辑节点"
      tooltip={clipAvailable ? '添加到剪辑节点' : `${t('添加到剪辑节点')}（${t(clipUnavailableReason)}）`}
      title={clipAvailable ? undefined : clipUnavailableReason}
      text={isDocked ? '添加到剪辑' : undefined}
      disabled={disabled || !clipAvailable || !onAddToClip}
      actionId={`${actionPrefix}.add-to-clip`}
      onClick={onAddToClip}
    />
  );
  // Without a handler there is no button at all. It takes no disabled flag, so it goes on working
  // while the rest of the bar is disabled.
  const addToChat = onAddToChat && (
    <ActionButton
      icon={MessageSquarePlus}
      label="添加到对话"
      text={isDocked ? '添加到对话' : undefined}
      actionId={`${actionPrefix}.add-to-chat`}
      onClick={onAddToChat}
    />
  );
  // Depends on the material alone, so disabling the bar doesn't block viewing.
  const fullscreen = (
    <ActionButton
      icon={Maximize}
      label={materialAvailable ? '全屏' : '全屏（暂无可用素材）'}
      text={isDocked ? '全屏' : undefined}
      disabled={!materialAvailable}
      actionId={`${actionPrefix}.fullscreen`}
      onClick={onFullscreen}
    />
  );

  if (isDocked) {
    // Clip and fullscreen share one place in the dock. With material but no clip handler,
    // fullscreen takes it; with neither clip nor material, it stays empty.
    const canAddToClip = clipActionVisible && clipAvailable && onAddToClip;
    return (
      <>
        {promoteAvailable && promote}
        {canAddToClip ? addToClip : materialAvailable && fullscreen}
        {addToChat}
      </>
    );
  }
  // Deleting follows its own order of precedence: deleteDisabled, then the scope, then the bar's
  // disabled. An explicit false counts as an answer, so deleteDisabled false leaves the button
  // usable on a disabled bar, provided there is a delete handler.
  return (
    <>
      <span className="node-toolbar-divider" />
      {promote}
      {clipActionVisible && addToClip}
      {addToChat}
      {onDownload && (
        <ActionButton
          icon={Download}
          label="下载"
          actionId={`${actionPrefix}.download`}
          onClick={onDownload}
        />
      )}
      {fullscreen}
      <NodeDeleteButton
        actionPrefix={actionPrefix}
        disabled={props.deleteDisabled ?? scope?.disabled ?? disabled}
        onDelete={props.onDelete ?? scope?.onDelete}
        deleteLabel={deleteLabel}
      />
    </>
  );
}

interface ActionButtonProps {
  icon: LucideIcon;
  label: string;
  tooltip?: string;
  title?: string;
  /**
   * Also decides the look: with text the button is styled as a named tool, without it as a bare
   * icon.
   */
  text?: string;
  disabled?: boolean;
  actionId: string;
  onClick?: (event: MouseEvent<HTMLElement>) => void;
}

function ActionButton({
  icon,
  label,
  tooltip = label,
  title,
  text,
  disabled,
  actionId,
  onClick,
}: ActionButtonProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      className={text ? 'node-toolbar-tool' : 'ui-icon-button'}
      data-size="s"
      data-action-ui-id={actionId}
      data-hover-label={t(tooltip)}
      title={title && t(title)}
      aria-label={t(label)}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon icon={icon} />
      {text && t(text)}
    </button>
  );
}
