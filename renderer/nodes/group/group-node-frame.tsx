import { ChevronDown, ChevronRight } from 'lucide-react';
import type { CSSProperties } from 'react';
import { groupColourValue } from '../../../config/canvas-model/groups/group-colours.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import type { NodeCardProps } from '../../canvas-view/card-props.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { EditableTitle } from '../../ui/controls/editable-title.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { directPlacement } from '../frame/node-frame.tsx';
import { NodeToolbar } from '../toolbar/node-toolbar.tsx';
import { GroupTools } from './group-tools.tsx';
import './group-node-frame.css';

export interface GroupNodeFrameProps
  extends Pick<
    NodeCardProps,
    'node' | 'viewport' | 'isSelected' | 'onSelect' | 'onDelete' | 'onUpdate' | 'onHeaderMouseDown'
  > {
  projectId: string;
  readOnly?: boolean;
  /** Here the group draws its own. */
  showNodeToolbar?: boolean;
  suppressNodeToolbar?: boolean;
  groupPresentation?: NodeCardProps['groupPresentation'];
  onUngroup?: () => void;
}

const PREFIX = 'canvas.group-node';
const MAX_TITLE_LENGTH = 256;

/** A frame around the nodes that belong together. */
export function GroupNodeFrame(props: GroupNodeFrameProps) {
  const {
    node,
    viewport,
    isSelected,
    onSelect,
    onDelete,
    onUpdate,
    onHeaderMouseDown,
    readOnly = false,
  } = props;
  const t = useTranslate();
  const { data, __flowNative: isNative } = node;
  const isCollapsed = data.collapsed === true;
  const toggle = () => onUpdate({ collapsed: !isCollapsed });
  const members = props.groupPresentation?.directMembers ?? 0;

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the card around it is selected with Enter
    // biome-ignore lint/a11y/noStaticElementInteractions: see above
    <div
      className="group-node"
      data-action-ui-id={PREFIX}
      data-group-collapsed={isCollapsed}
      data-group-color={textOf(data.color)}
      data-node-id={node.id}
      data-parent-id={node.parentId}
      data-node-type="group"
      data-selected={isSelected || undefined}
      style={
        {
          ...directPlacement(node, viewport, isSelected),
          '--group': groupColourValue(data.color),
        } as CSSProperties
      }
      onClick={(event) => {
        if (!isNative && event.button === 0) onSelect();
      }}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the handle to drag the group by */}
      <div
        className="group-node-label"
        data-action-ui-id={`${PREFIX}.label`}
        onMouseDown={(event) => {
          if (isNative || event.button !== 0) return;
          event.stopPropagation();
          onHeaderMouseDown?.(event);
        }}
      >
        <button
          type="button"
          className="group-node-toggle"
          data-action-ui-id="canvas.group-collapse-toggle"
          title={readOnly ? t(lockedLabelOr(readOnly, '')) : undefined}
          aria-label={t(isCollapsed ? '展开分组' : '折叠分组')}
          aria-expanded={!isCollapsed}
          aria-disabled={readOnly || undefined}
          onClick={(event) => {
            event.stopPropagation();
            if (!readOnly) toggle();
          }}
        >
          <Icon icon={isCollapsed ? ChevronRight : ChevronDown} size="menu" />
        </button>
        <EditableTitle
          className="group-node-title"
          title={shownNodeTitle(textOf(data.title) || '分组', 'group', t)}
          editLabel="分组名称"
          renameLabel="重命名分组"
          maxLength={MAX_TITLE_LENGTH}
          disabled={readOnly}
          activation="double-click"
          actionId="canvas.group-label"
          inputActionId="canvas.group-rename-input"
          onTitleChange={(title) => onUpdate({ title })}
        />
        {isCollapsed && <span className="group-node-count">{members}</span>}
      </div>
      {isSelected && props.showNodeToolbar !== false && !props.suppressNodeToolbar && (
        <NodeToolbar projectId={props.projectId} node={node} label="分组工具" actionId={`${PREFIX}.toolbar`}>
          {() => (
            <GroupTools
              node={node}
              readOnly={readOnly}
              onUpdate={onUpdate}
              onDelete={onDelete}
              onUngroup={props.onUngroup}
            />
          )}
        </NodeToolbar>
      )}
    </div>
  );
}
