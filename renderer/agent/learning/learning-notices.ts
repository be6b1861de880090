// What the user hears of it: each subject has one notice, which the next one replaces.
import { finding } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { pageToasts, type ToastOptions } from '../../ui/notices/toasts.ts';
import type { LearningNotice } from './learning.ts';

/** An offer waits for an answer, but not for ever. */
const OFFER_MS = 60_000;
/** As long as a timer can wait. */
const UNTIL_DONE_MS = 2 ** 31 - 1;

function shownOf(notice: LearningNotice): [Said, ToastOptions] | undefined {
  if ('learned' in notice) {
    return [finding('agent_memory_learned', { count: notice.learned }), { tone: 'success' }];
  }
  const { phase } = notice;
  if (phase === 'failed') {
    const code = notice.about === 'skill' ? 'agent_skill_failed' : 'agent_memory_failed';
    return [finding(code, { reason: notice.reason }), { tone: 'error' }];
  }
  if (phase === 'organizing') return ['正在判断是否沉淀为 Skill…', { milliseconds: UNTIL_DONE_MS }];
  if (phase === 'idle') return undefined;
  const { name } = notice;
  if (phase === 'candidate') {
    const action = { label: '沉淀', run: notice.accept };
    return [finding('agent_skill_candidate', { name }), { action, milliseconds: OFFER_MS }];
  }
  return phase === 'installing'
    ? [finding('agent_skill_installing', { name }), { milliseconds: UNTIL_DONE_MS }]
    : [finding('agent_skill_installed', { name }), { tone: 'success' }];
}

export function createLearningNotices(): (notice: LearningNotice) => void {
  const shown = new Map<string, string>();
  return (notice) => {
    const before = shown.get(notice.about);
    if (before) pageToasts.dismiss(before);
    shown.delete(notice.about);
    const next = shownOf(notice);
    if (next) shown.set(notice.about, pageToasts.show(...next));
  };
}
