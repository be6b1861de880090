// What the user hears of it: each subject has one notice, which the next one replaces.
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';
import { pageToasts, type ToastOptions } from '../../ui/notices/toasts.ts';
import {
  type MemoryOrganizingStatus,
  memoryOrganizingNotice,
  NOTHING_LEARNED,
  reduceMemoryOrganizingStatus,
} from '../answers/memory-notice.ts';
import type { LearningNotice } from './learning.ts';

/** An offer waits for an answer, but not for ever. */
const OFFER_MS = 60_000;
/** As long as a timer can wait. */
const UNTIL_DONE_MS = 2 ** 31 - 1;

type Shown = [Said, ToastOptions] | undefined;
type SkillNotice = Extract<LearningNotice, { about: 'skill' }>;

function shownOfMemory(status: MemoryOrganizingStatus): Shown {
  const { visible, label, tone } = memoryOrganizingNotice(status);
  const { learned: count, message } = status;
  // Most answers teach nothing: only what came of it is told.
  if (!visible || tone === 'loading') return undefined;
  if (tone === 'success') return [finding('agent_memory_learned', { count }), { tone }];
  if (tone === 'error') return [finding('agent_memory_failed', { reason: failureOf(message) }), { tone }];
  return [label, {}];
}

function shownOfSkill(notice: SkillNotice): Shown {
  const { phase } = notice;
  if (phase === 'failed')
    return [finding('agent_skill_failed', { reason: notice.reason }), { tone: 'error' }];
  if (phase === 'organizing' || phase === 'idle') return undefined;
  const { name } = notice;
  if (phase === 'candidate') {
    const action = { label: '查看', run: () => void askAbout(notice) };
    return [finding('agent_skill_candidate', { name }), { action, milliseconds: OFFER_MS }];
  }
  return phase === 'installing'
    ? [finding('agent_skill_installing', { name }), { milliseconds: UNTIL_DONE_MS }]
    : [finding('agent_skill_installed', { name }), { tone: 'success' }];
}

/** Something that was read may have proposed it: the user sees what would hold from then on. */
async function askAbout({ name, instructions, accept }: Extract<SkillNotice, { phase: 'candidate' }>) {
  const isWanted = await confirmAction({
    title: '沉淀为 Skill？',
    text: finding('agent_skill_tells', { name }),
    quoted: instructions,
    confirmLabel: '沉淀',
  });
  if (isWanted) accept();
}

export function createLearningNotices(): (notice: LearningNotice) => void {
  const shown = new Map<string, string>();
  let memory = NOTHING_LEARNED;
  return (notice) => {
    if (notice.about === 'memory') {
      const next = reduceMemoryOrganizingStatus(memory, notice);
      if (next === memory) return;
      memory = next;
    }
    const before = shown.get(notice.about);
    if (before) pageToasts.dismiss(before);
    shown.delete(notice.about);
    const next = notice.about === 'memory' ? shownOfMemory(memory) : shownOfSkill(notice);
    if (next) shown.set(notice.about, pageToasts.show(...next));
  };
}
