import { useTranslate } from '../../i18n/language.tsx';
import './task-progress-bar.css';

/** Without a value the bar says that work goes on, not how far. */
export function TaskProgressBar({ label, value }: { label: string; value?: number }) {
  const t = useTranslate();
  return <progress className="task-progress" aria-label={t(label)} max={100} value={value} />;
}
