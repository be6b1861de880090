/*
 * Lays out a card's tools as a row of buttons plus a menu for those that don't show in the row.
 * The split comes from the pins, or in a dock from the number of places. The menu also takes the
 * external tools and, on a free toolbar, the entry that opens the customization dialog. Picks from
 * the row and from the menu run through the same handler, and a changed arrangement leaves through
 * onSaveCustomization, to come back as new pinned and showNames props.
 */
import { Ellipsis, SlidersHorizontal } from 'lucide-react';
import { type RefObject, useContext, useState } from 'react';
import { NodeToolbarScopeContexts } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { type ExternalToolsProps, hasExternalTools, NodeExternalToolsMenu } from './node-external-tools.tsx';
import { NodeToolbarDialog } from './node-toolbar-dialog.tsx';
import { dockedTools, isToolDisabled, type NodeToolbarTool, splitToolbarTools } from './node-tools.ts';
import { MediaToolbarCustomizationBody } from './toolbar-customization.tsx';

export interface NodeToolbarToolsProps {
  actionPrefix: string;
  owner: string;
  tools: readonly NodeToolbarTool[];
  pinned: readonly string[];
  defaultPinned: readonly string[];
  showNames: boolean;
  toolbarRef: RefObject<HTMLElement | null>;
  disabled: boolean;
  activeTool: string | null;
  onPick: (tool: string) => void;
  /**
   * Leaving it out removes the customize entry from the menu.
   */
  onSaveCustomization?: (pinned: string[], showNames: boolean) => Promise<void> | void;
  onCustomizeOpen?: () => void;
  clipActionVisible?: boolean;
  externalTools?: ExternalToolsProps;
}

/** A card's own tools: the pinned ones as buttons, the others in a menu. */
export function NodeToolbarTools(props: NodeToolbarToolsProps) {
  const { actionPrefix, tools, pinned, showNames, toolbarRef, disabled, activeTool, onPick } = props;
  const t = useTranslate();
  const isDocked = useContext(NodeToolbarScopeContexts.docked);
  const hasEmptyActions = useContext(NodeToolbarScopeContexts.dockedEmptyActions);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const [isCustomizing, setCustomizing] = useState(false);
  // Two flags serve one dialog: this one mounts it and isCustomizing opens it. Closing clears
  // isCustomizing first, and this one follows in onExited, so the dialog isn't removed before its
  // closing phase ends.
  const [hasCustomized, setHasCustomized] = useState(false);

  // Tells whether the external part has entries to offer. The dock split below gives up a place as
  // soon as externalTools is passed, even without a source, so the row keeps its length when a
  // source arrives.
  const hasExternal = props.externalTools !== undefined && hasExternalTools(props.externalTools);
  // In a dock the pins set the order but not what shows. Eight tools without external ones exceed
  // the 7 places, so 6 show and 2 go to the menu; with empty actions there are 9 places and all 8
  // show.
  const { visible, overflow } = isDocked
    ? dockedTools(tools, pinned, props.externalTools !== undefined, hasEmptyActions)
    : splitToolbarTools(tools, pinned);
  const canCustomize = !isDocked && tools.length > 0 && props.onSaveCustomization !== undefined;
  // Serves the row as well, where closing the menu changes nothing unless it is open.
  const pick = (tool: string) => {
    setMenuOpen(false);
    onPick(tool);
  };
  // The dialog can still be open when the toolbar becomes disabled, so this is tested at the
  // moment of saving; the call then resolves without storing anything.
  const save = async (ids: string[], withNames: boolean) => {
    if (!disabled) await props.onSaveCustomization?.(ids, withNames);
  };
  // Without an actionUiId of its own, a tool with id crop under the prefix canvas.image-node gets
  // canvas.image-node.tool-crop.
  const button = (tool: NodeToolbarTool, inMenu: boolean) => (
    <ToolButton
      key={tool.id}
      tool={tool}
      inMenu={inMenu}
      hasName={inMenu || isDocked || showNames}
      isActive={tool.id === activeTool}
      disabled={isToolDisabled(tool, disabled)}
      actionId={tool.actionUiId ?? `${actionPrefix}.tool-${tool.id}`}
      onPick={pick}
    />
  );

  const moreLabel = isDocked ? '更多工具' : '更多';
  // The menu button shows only when the menu has something to hold: tools left over, external
  // entries or the customize entry.
  return (
    <>
      {visible.map((tool) => button(tool, false))}
      {(overflow.length > 0 || hasExternal || canCustomize) && (
        <button
          type="button"
          className={isDocked ? 'node-toolbar-tool' : 'ui-icon-button'}
          data-size="s"
          data-action-ui-id={`${actionPrefix}.more`}
          data-hover-label={t(moreLabel)}
          aria-label={t(moreLabel)}
          aria-haspopup="menu"
          aria-expanded={isMenuOpen}
          onClick={() => setMenuOpen(!isMenuOpen)}
        >
          <Icon icon={Ellipsis} />
          {isDocked && t(moreLabel)}
        </button>
      )}
      <Popover
        open={isMenuOpen}
        anchor={toolbarRef}
        label="更多工具"
        align="end"
        actionId={`${actionPrefix}.more-menu`}
        onClose={() => setMenuOpen(false)}
      >
        <div className="node-tools-menu" role="menu">
          {overflow.map((tool) => button(tool, true))}
          {props.externalTools && (
            <NodeExternalToolsMenu {...props.externalTools} onDone={() => setMenuOpen(false)} />
          )}
          {canCustomize && (
            <>
              {(overflow.length > 0 || hasExternal) && <hr className="ui-menu-line" />}
              <button
                type="button"
                className="ui-menu-item"
                role="menuitem"
                disabled={disabled}
                data-action-ui-id={`${actionPrefix}.customize-toolbar`}
                onClick={() => {
                  setMenuOpen(false);
                  props.onCustomizeOpen?.();
                  // React applies both updates together, so the dialog mounts already open.
                  setHasCustomized(true);
                  setCustomizing(true);
                }}
              >
                <Icon icon={SlidersHorizontal} size="menu" />
                <span className="ui-menu-label">{t('编辑工具栏')}</span>
              </button>
            </>
          )}
        </div>
      </Popover>
      {hasCustomized && (
        <NodeToolbarDialog
          open={isCustomizing}
          actionUiId={`${actionPrefix}.customize-dialog`}
          onClose={() => setCustomizing(false)}
          onExited={() => setHasCustomized(false)}
        >
          <MediaToolbarCustomizationBody
            actionPrefix={actionPrefix}
            tools={tools}
            pinned={pinned}
            defaultPinned={props.defaultPinned}
            showNames={showNames}
            clipActionVisible={props.clipActionVisible}
            onSave={save}
            onClose={() => setCustomizing(false)}
          />
        </NodeToolbarDialog>
      )}
    </>
  );
}

interface ToolButtonProps {
  tool: NodeToolbarTool;
  inMenu: boolean;
  /**
   * A visible name already names the button for screen readers, so aria-label is set only without
   * one.
   */
  hasName: boolean;
  isActive: boolean;
  disabled: boolean;
  actionId: string;
  onPick: (tool: string) => void;
}

function ToolButton({ tool, inMenu, hasName, isActive, disabled, actionId, onPick }: ToolButtonProps) {
  const t = useTranslate();
  // A tool with its own content handles everything itself: the disabled state, the active mark and
  // onPick don't reach it, in the row or in the menu.
  if (tool.content) return tool.content;
  // The reason takes the place of the hover label, even on a button that shows its name.
  const reason = tool.unavailableReason && t(tool.unavailableReason);
  return (
    <button
      type="button"
      className={inMenu ? 'ui-menu-item' : hasName ? 'node-toolbar-tool' : 'ui-icon-button'}
      data-size="s"
      role={inMenu ? 'menuitem' : undefined}
      data-action-ui-id={actionId}
      data-hover-label={reason ?? (hasName ? undefined : t(tool.label))}
      aria-label={hasName ? undefined : t(tool.label)}
      aria-haspopup={tool.popup}
      aria-pressed={inMenu ? undefined : isActive}
      disabled={disabled}
      onClick={() => onPick(tool.id)}
    >
      <Icon icon={tool.icon} size={inMenu ? 'menu' : 'toolbar'} />
      {hasName && <span className={inMenu ? 'ui-menu-label' : undefined}>{t(tool.label)}</span>}
    </button>
  );
}
