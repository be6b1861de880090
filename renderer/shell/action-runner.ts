import type { Translate } from '../i18n/translate.ts';
import { showToast, tellWhenLong } from '../ui/notices/toasts.ts';
import { isCancelled, projectFailure } from './projects/project-failure.ts';

/** Runs a command of the user and reports its failure under its label. Answers whether it succeeded. */
export type ActionRunner = (label: string, action: () => Promise<unknown>) => Promise<boolean>;

export function createActionRunner(t: Translate): ActionRunner {
  return async (label, action) => {
    const endNotice = tellWhenLong('请稍候…');
    try {
      await action();
      return true;
    } catch (error) {
      if (!isCancelled(error))
        showToast(`${t(label)}${t('：')}${t(projectFailure(error))}`, { tone: 'error' });
      return false;
    } finally {
      endNotice();
    }
  };
}
