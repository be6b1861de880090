/*
 * Sums up how the tools of an answer ended, from a loosely typed JSON object. Fields are read
 * through textOf, objectOf and listOf or compared by type before use, since their shape is not
 * known beforehand. Up to four parts follow: what settled, what recovered, the error, and a footer
 * with the failure text and a button to report it.
 */
import { Check, CircleAlert } from 'lucide-react';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { reportProblem } from '../../ui/notices/feedback-request.ts';
import './timeline.css';

/** How the tools of an answer ended, all in all. Each line only where there is something to tell. */
export function ToolStates({ states }: { states: JsonObject }) {
  const t = useTranslate();
  const { settledStatuses, settledCount, feedback } = states;
  // Carries its whole row: without this label neither the count nor the status icons are drawn,
  // even if they were sent.
  const settled = textOf(states.settledLabel);
  const recovered = textOf(states.recovered);
  const failed = textOf(states.failure);
  const error = objectOf(states.error);
  const title = textOf(error.title);
  // Drawn only beneath a title, though the report below can use it without one.
  const detail = textOf(error.detail);
  // The most exact text wins: detail before title, title before the failure line. The button that
  // calls this needs feedback to be exactly true.
  const report = () => reportProblem({ source: 'agent-chat', reason: detail || title || failed });
  return (
    <section className="agent-card" data-tool-states="">
      {settled && (
        <p className="agent-row">
          <span>{t(settled)}</span>
          {typeof settledCount === 'number' && <small>{t('共 {count} 项', { count: settledCount })}</small>}
          {listOf(settledStatuses).map((status, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: many end alike
            <span key={at} data-status={textOf(status)} aria-hidden="true">
              <Icon icon={status === 'failed' ? CircleAlert : Check} size="menu" />
            </span>
          ))}
        </p>
      )}
      {recovered && <p>{t(recovered)}</p>}
      {title && (
        <div className="chat-failure">
          <strong>{t(title)}</strong>
          {detail && <p>{t(detail)}</p>}
        </div>
      )}
      {(failed || feedback === true) && (
        <footer>
          <span>{t(failed)}</span>
          {feedback === true && (
            <button type="button" className="agent-quiet-button" onClick={report}>
              {t('记录问题')}
            </button>
          )}
        </footer>
      )}
    </section>
  );
}
