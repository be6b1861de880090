// Tells of finished tasks once, whichever windows report them: by the system while nobody looks at the window.
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import type { TaskCompletion } from '../../config/contracts/operations/windows.ts';
import type { AppWindow } from '../runtime/desktop-runtime.ts';
import { notifyThrough, type SystemNotice } from '../runtime/system/notifications.ts';
import { saidOver } from './dialog-texts.ts';

export interface TaskCompletionAnswer {
  /** New, so that the page may sound. */
  accepted: boolean;
  /** The page shows it itself. */
  inApp: boolean;
  /**
   * What `notify` resolved to; false also for a repeat and whenever the system was not asked at
   * all.
   */
  submitted: boolean;
}

/** A window of the workspace, or another one. */
type ReportingWindow = AppWindow & { requestWorkspaceShow?(request: { focus: boolean }): void };

/**
 * The 513th key pushes out the oldest one. A task reported again after that counts as new.
 */
const MOST_REMEMBERED = 512;
const BODIES: Readonly<Record<TaskCompletion['kind'], Sentence>> = {
  agent: ['Agent 任务已完成', 'An agent has finished'],
  media: ['媒体任务已完成', 'A media task has finished'],
  test: ['完成通知测试', 'Test of the notice'],
};

export function createTaskCompletionNotifications({
  notify = notifyThrough,
}: {
  notify?(window: AppWindow, notice: SystemNotice): Promise<boolean>;
} = {}) {
  // Shared by all windows that report through the same returned function. A Set keeps the order of
  // insertion, so its first value is the oldest key; a repeat does not move its key back.
  const delivered = new Set<string>();

  return async (
    window: ReportingWindow,
    { kind, projectId, taskId, notification }: TaskCompletion,
  ): Promise<TaskCompletionAnswer> => {
    // As a JSON array the three parts keep their borders: "a" with "bc" and "ab" with "c" give
    // different keys.
    const key = JSON.stringify([kind, projectId, taskId]);
    if (delivered.has(key)) return { accepted: false, inApp: false, submitted: false };
    // Must stand before the await below: a second window that reports while the system is still
    // being asked is then already turned away.
    delivered.add(key);
    if (delivered.size > MOST_REMEMBERED) delivered.delete(delivered.values().next().value!);

    const inApp = window.visible && window.focused;
    // With `notification` off and nobody looking, the task is accepted though neither the page nor
    // the system is to show it.
    if (!notification || inApp) return { accepted: true, inApp, submitted: false };
    const submitted = await notify(window, {
      title: 'Fabrio',
      body: saidOver(window, BODIES[kind]),
      onClick: () => void reveal(window).catch(console.error),
    });
    // If the system did not take the notice, the page has to show it, although nobody looks at the
    // window.
    return { accepted: true, inApp: !submitted, submitted };
  };
}

/**
 * Runs at the click, when the window may be long gone. A workspace window decides by itself when
 * it can be shown; any other is restored, shown and focused in this order.
 */
async function reveal(window: ReportingWindow): Promise<void> {
  if (window.destroyed) return;
  if (window.requestWorkspaceShow) return window.requestWorkspaceShow({ focus: true });
  if (window.minimized) await window.restore();
  await window.show();
  await window.focus();
}
