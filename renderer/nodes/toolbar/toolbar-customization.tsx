/*
 * Draws the dialog body in which a user pins, orders and names toolbar tools. Pins and the names
 * switch are copied from the props into local state, and the chips above and the list below edit
 * that one draft, so they stay in step. Nothing leaves the component until a save hands the draft
 * to `onSave`. Closing or cancelling calls `onClose` and drops the draft.
 */
import { Clapperboard, Maximize, MessageSquarePlus, PackagePlus, RotateCcw, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { moveToolbarPin, type NodeToolbarTool, splitToolbarTools } from './node-tools.ts';
import './toolbar-customization.css';

export interface ToolbarCustomizationProps {
  actionPrefix: string;
  tools: readonly Pick<NodeToolbarTool, 'id' | 'label' | 'icon'>[];
  pinned: readonly string[];
  defaultPinned: readonly string[];
  showNames: boolean;
  /**
   * Affects only the fixed icons at the end of the preview; left out, it counts as true.
   */
  clipActionVisible?: boolean;
  /**
   * May finish at once or return a promise. A throw or a rejection keeps the dialog open with the
   * draft intact.
   */
  onSave: (pinned: string[], showNames: boolean) => Promise<void> | void;
  onClose: () => void;
}

/** Lets the user choose and order the tools that a toolbar shows. */
export function MediaToolbarCustomizationBody(props: ToolbarCustomizationProps) {
  const { actionPrefix, tools, pinned, defaultPinned, clipActionVisible = true, onSave, onClose } = props;
  const t = useTranslate();
  // The prop only seeds the draft: a new `pinned` that arrives while the dialog is mounted doesn't
  // replace what the user has arranged.
  const [pins, setPins] = useState<readonly string[]>(pinned);
  const [showNames, setShowNames] = useState(props.showNames);
  const [isSaving, setSaving] = useState(false);
  const [message, setMessage] = useState('');
  const [dragged, setDragged] = useState<string | null>(null);
  // Worked out anew from the draft on each render. The save takes its ids from this list and not
  // from `pins`, so what is stored is what the preview shows.
  const { visible } = splitToolbarTools(tools, pins);
  const action = (name: string) => `${actionPrefix}.customize-${name}`;
  const unpin = (id: string) => setPins(pins.filter((pin) => pin !== id));

  const save = async () => {
    if (isSaving) return;
    setSaving(true);
    setMessage('');
    try {
      // `await` inside the `try` covers both kinds of `onSave`: a synchronous throw and a rejected
      // promise end in the same `catch`.
      await onSave(
        visible.map(({ id }) => id),
        showNames,
      );
      // Reached only when `onSave` has succeeded, so a failed save leaves the user's choices on
      // screen for another try.
      onClose();
    } catch {
      // Kept untranslated in state and passed through `t` when drawn, so the message follows a
      // change of language.
      setMessage('工具栏未保存，请重试。');
    }
    setSaving(false);
  };
  // These icons stand in the preview only to show its full extent. They can't be dragged or
  // removed, and they never enter the saved pins.
  const fixed = [...(clipActionVisible ? [Clapperboard] : []), MessageSquarePlus, Maximize];
  return (
    <div className="toolbar-customization">
      <header>
        <h2>{t('自定义工具栏')}</h2>
        <IconButton icon={X} label="关闭" actionId={action('close')} onClick={onClose} />
      </header>
      <p className="toolbar-customization-hint">{t('选择你想固定在编辑栏的工具')}</p>
      <div className="toolbar-customization-preview" data-action-ui-id={action('preview')}>
        {visible.map(({ id, icon, label }) => (
          // biome-ignore lint/a11y/noStaticElementInteractions: dragging is one way more; the list below does the same
          <span
            key={id}
            className="toolbar-customization-chip"
            draggable
            data-action-ui-id={action(`chip-${id}`)}
            onDragStart={() => setDragged(id)}
            onDragOver={(event) => {
              // By default a browser refuses a drop on an element; cancelling `dragover` marks the
              // chip as a valid target while the pointer is over it.
              event.preventDefault();
              // The order changes while the chip is dragged over its neighbours, not on the drop,
              // so the preview shows the result at once and letting go only clears `dragged`. When
              // `dragged` is null, the thing being dragged is no chip of this list, and the pins
              // stay as they are.
              if (dragged !== null) setPins(moveToolbarPin(pins, dragged, id));
            }}
            onDragEnd={() => setDragged(null)}
          >
            <Icon icon={icon} size="menu" />
            {showNames && t(label)}
            <button
              type="button"
              aria-label={`${t('移除')}${t(label)}`}
              data-action-ui-id={action(`remove-${id}`)}
              onClick={() => unpin(id)}
            >
              <Icon icon={X} size="menu" />
            </button>
          </span>
        ))}
        <span className="node-toolbar-divider" />
        <span className="toolbar-customization-fixed" aria-hidden="true">
          <Icon icon={PackagePlus} size="menu" />
          {showNames && t('存为资产')}
          {fixed.map((icon) => (
            <Icon key={icon.displayName} icon={icon} size="menu" />
          ))}
        </span>
        <IconButton
          icon={RotateCcw}
          label="重置"
          actionId={action('reset')}
          onClick={() => setPins([...defaultPinned])}
        />
      </div>
      <div className="toolbar-customization-tools">
        {tools.map(({ id, icon, label }) => {
          // Read from the draft, so a press here toggles. With pins a, b, pressing c appends it
          // and gives a, b, c; pressing a then leaves b, c.
          const isPinned = pins.includes(id);
          return (
            <button
              key={id}
              type="button"
              className="toolbar-customization-tool"
              aria-pressed={isPinned}
              data-action-ui-id={action(id)}
              onClick={() => (isPinned ? unpin(id) : setPins([...pins, id]))}
            >
              <Icon icon={icon} />
              {t(label)}
            </button>
          );
        })}
      </div>
      {message && <p role="alert">{t(message)}</p>}
      <footer>
        <SettingsSwitch
          checked={showNames}
          label="显示工具名称"
          actionId={action('show-names')}
          onChange={setShowNames}
        />
        <span className="toolbar-customization-space">{t(showNames ? '显示工具名称' : '隐藏工具名称')}</span>
        <Button actionId={action('cancel')} onClick={onClose}>
          {t('取消')}
        </Button>
        <Button look="primary" busy={isSaving} actionId={action('save')} onClick={() => void save()}>
          {t('保存')}
        </Button>
      </footer>
    </div>
  );
}
