import { useTranslate } from '../i18n/language.tsx';
import './generation-status.css';

interface TaskNameProps {
  /** Empty when its card is on another canvas. */
  title: string;
  nodeId?: string;
  onShow: (nodeId: string) => void;
}

/** Leads to the card that a task works for. */
export function TaskName({ title, nodeId, onShow }: TaskNameProps) {
  const t = useTranslate();
  const name = title || t('其他画布中的节点');
  if (nodeId === undefined) return <span className="task-name">{name}</span>;
  return (
    <button
      type="button"
      className="task-name"
      title={t('在画布中显示')}
      data-action-ui-id="shell.task.show"
      onClick={() => onShow(nodeId)}
    >
      {name}
    </button>
  );
}
