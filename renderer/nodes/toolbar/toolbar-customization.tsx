import { Clapperboard, Maximize, MessageSquarePlus, PackagePlus, X } from 'lucide-react';
import { type DragEvent, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import './toolbar-customization.css';

export interface ToolbarCustomizationProps {
  tools: readonly { id: string; label: string; icon: Parameters<typeof Icon>[0]['icon'] }[];
  pinned: readonly string[];
  defaultPinned: readonly string[];
  showNames: boolean;
  clipActionVisible?: boolean;
  onSave: (pinned: string[], showNames: boolean) => Promise<void> | void;
  onClose: () => void;
}

/** Lets the user choose and order the tools that a toolbar shows. */
export function MediaToolbarCustomizationBody({
  tools,
  pinned,
  defaultPinned,
  clipActionVisible = true,
  onSave,
  onClose,
  ...props
}: ToolbarCustomizationProps) {
  const t = useTranslate();
  const [chosen, setChosen] = useState(() => pinned.filter((id) => tools.some((tool) => tool.id === id)));
  const [showNames, setShowNames] = useState(props.showNames);
  const [message, setMessage] = useState('');
  const [dragged, setDragged] = useState<string | null>(null);
  const byId = new Map(tools.map((tool) => [tool.id, tool]));

  const moveTo = (event: DragEvent, id: string) => {
    event.preventDefault();
    if (dragged === null || dragged === id) return;
    const place = chosen.indexOf(id);
    setChosen(chosen.filter((each) => each !== dragged).toSpliced(place, 0, dragged));
  };
  const save = async () => {
    try {
      await onSave([...chosen], showNames);
      onClose();
    } catch {
      setMessage('工具栏未保存，请重试。');
    }
  };
  const fixed = [PackagePlus, ...(clipActionVisible ? [Clapperboard] : []), MessageSquarePlus, Maximize];
  return (
    <div className="toolbar-customization">
      <header>
        <h2>{t('自定义工具栏')}</h2>
        <IconButton icon={X} label="关闭" onClick={onClose} />
      </header>
      <p className="toolbar-customization-hint">{t('选择你想固定在编辑栏的工具')}</p>
      <ul className="toolbar-customization-preview">
        {chosen.map((id) => {
          const tool = byId.get(id)!;
          return (
            <li
              key={id}
              draggable
              onDragStart={() => setDragged(id)}
              onDragOver={(event) => moveTo(event, id)}
              onDragEnd={() => setDragged(null)}
            >
              <Icon icon={tool.icon} size="menu" />
              {showNames && t(tool.label)}
              <button
                type="button"
                aria-label={`${t('移除')}${t(tool.label)}`}
                onClick={() => setChosen(chosen.filter((each) => each !== id))}
              >
                <Icon icon={X} size="menu" />
              </button>
            </li>
          );
        })}
        {fixed.map((icon) => (
          <li key={icon.displayName} className="toolbar-customization-fixed" aria-hidden="true">
            <Icon icon={icon} size="menu" />
          </li>
        ))}
      </ul>
      <div className="toolbar-customization-tools">
        {tools.map((tool) => {
          const isPinned = chosen.includes(tool.id);
          return (
            <button
              key={tool.id}
              type="button"
              className="toolbar-customization-tool"
              aria-pressed={isPinned}
              onClick={() =>
                setChosen(isPinned ? chosen.filter((each) => each !== tool.id) : [...chosen, tool.id])
              }
            >
              <Icon icon={tool.icon} />
              {t(tool.label)}
            </button>
          );
        })}
      </div>
      {message && <p role="alert">{t(message)}</p>}
      <footer>
        <SettingsSwitch
          checked={showNames}
          label={showNames ? '隐藏工具名称' : '显示工具名称'}
          onChange={setShowNames}
        />
        <span className="toolbar-customization-space" />
        <Button look="quiet" onClick={() => setChosen([...defaultPinned])}>
          {t('重置')}
        </Button>
        <Button onClick={onClose}>{t('取消')}</Button>
        <Button look="primary" onClick={() => void save()}>
          {t('保存')}
        </Button>
      </footer>
    </div>
  );
}
