/*
 * Draws a group as a frame with a label, and leaves the member nodes themselves to be drawn
 * elsewhere. Title, colour and collapsed state come from the node's data, and renaming or folding
 * goes back through update, so the component keeps no state of its own. The member count is read
 * from the canvas document and shown only while the group is collapsed; progress appears while a
 * batch runs under the group's id.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type CSSProperties, useCallback } from 'react';
import { childrenOf } from '../../../config/canvas-model/document/document-index.ts';
import { groupColourValue } from '../../../config/canvas-model/groups/group-colours.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useFromCanvas } from '../../canvas-view/cards/use-canvas-document.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useNodeBatch } from '../../media-generation/batches/use-node-batch.ts';
import { EditableTitle } from '../../ui/controls/editable-title.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { useDirectPlacement } from '../frame/node-frame.tsx';
import './group-node-frame.css';

const PREFIX = 'canvas.group-node';
/**
 * Limits what can be typed in the title's editor; a longer title that is already stored isn't cut
 * here.
 */
const MAX_TITLE_LENGTH = 256;

/** A frame around the nodes that belong together. */
export function GroupNodeFrame({ node, isSelected }: NodeCardProps) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const placement = useDirectPlacement(node, isSelected);
  // runCanvasGroup starts its batch under the group's id, which is why the node's own id finds it.
  // The label counts the node being made: with 2 of 5 done it shows 3/5.
  const batch = useNodeBatch(node.id);
  // Counts direct children only, so a nested group adds one, whatever it contains. The callback
  // stays the same function until the node id changes.
  const members = useFromCanvas(
    editing,
    useCallback((document) => childrenOf(document, node.id).length, [node.id]),
  );
  // Missing data means an expanded group with an empty colour name.
  const { title, color = '', collapsed: isCollapsed = false } = dataOf(node);

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the card around it is selected with Enter
    // biome-ignore lint/a11y/noStaticElementInteractions: see above
    <div
      className="group-node"
      data-action-ui-id={PREFIX}
      data-group-collapsed={isCollapsed}
      data-group-color={color}
      data-node-id={node.id}
      data-parent-id={node.parentId}
      data-node-type="group"
      data-selected={isSelected || undefined}
      style={
        {
          ...placement,
          '--group': groupColourValue(color),
        } as CSSProperties
      }
      onClick={(event) => {
        // Without a placement the frame leaves selection alone and the click just bubbles on.
        // Button 0 is the main one, and the new selection replaces the earlier one.
        if (placement && event.button === 0) editing.setSelection([node.id]);
      }}
    >
      <div className="group-node-label" data-action-ui-id={`${PREFIX}.label`}>
        <button
          type="button"
          className="group-node-toggle"
          tabIndex={-1}
          data-action-ui-id="canvas.group-collapse-toggle"
          title={locked ? t(lockedLabelOr(locked, '')) : undefined}
          aria-label={t(isCollapsed ? '展开分组' : '折叠分组')}
          aria-expanded={!isCollapsed}
          aria-disabled={locked || undefined}
          onClick={(event) => {
            // The button lies inside the frame, whose click handler would otherwise also replace
            // the selection when somebody folds the group.
            event.stopPropagation();
            update({ collapsed: !isCollapsed });
          }}
        >
          <Icon icon={isCollapsed ? ChevronRight : ChevronDown} size="menu" />
        </button>
        <EditableTitle
          className="group-node-title"
          title={shownNodeTitle(title || '分组', 'group', t)}
          editLabel="分组名称"
          renameLabel="重命名分组"
          maxLength={MAX_TITLE_LENGTH}
          disabled={locked}
          activation="double-click"
          isTabStop={false}
          actionId="canvas.group-label"
          inputActionId="canvas.group-rename-input"
          onTitleChange={(title) => update({ title })}
        />
        {isCollapsed && <span className="group-node-count">{members}</span>}
        {batch && (
          <span className="group-node-count" role="status">
            {t('正在生成 {at}/{count}', { at: batch.done + 1, count: batch.nodeIds.length })}
          </span>
        )}
      </div>
    </div>
  );
}
