// Tells of finished tasks once, whichever windows report them: by the system while nobody looks at the window.
import { failure } from '../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { hasControlCharacter, isNonBlank, objectOf } from '../../config/contracts/json-values.ts';
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import type { AppWindow } from '../runtime/desktop-runtime.ts';
import { notifyThrough, type SystemNotice } from '../runtime/system/notifications.ts';
import { saidOver } from './dialog-texts.ts';

export interface TaskCompletionNotice {
  kind: 'agent' | 'media' | 'test';
  projectId: string;
  taskId: string;
  /** Whether the user wants the system to tell of it. */
  notification: boolean;
}

export interface TaskCompletionAnswer {
  /** New, so that the page may sound. */
  accepted: boolean;
  /** The page shows it itself. */
  inApp: boolean;
  submitted: boolean;
}

/** A window of the workspace, or another one. */
type ReportingWindow = AppWindow & { requestWorkspaceShow?(request: { focus: boolean }): void };

const MOST_REMEMBERED = 512;
const BODIES: Readonly<Record<TaskCompletionNotice['kind'], Sentence>> = {
  agent: ['Agent 任务已完成', 'An agent has finished'],
  media: ['媒体任务已完成', 'A media task has finished'],
  test: ['完成通知测试', 'Test of the notice'],
};

export function createTaskCompletionNotifications({
  notify = notifyThrough,
}: {
  notify?(window: AppWindow, notice: SystemNotice): Promise<boolean>;
} = {}) {
  const delivered = new Set<string>();

  return async (window: ReportingWindow, payload: unknown): Promise<TaskCompletionAnswer> => {
    const { kind, projectId, taskId, notification } = requireNotice(payload);
    const key = JSON.stringify([kind, projectId, taskId]);
    if (delivered.has(key)) return { accepted: false, inApp: false, submitted: false };
    delivered.add(key);
    if (delivered.size > MOST_REMEMBERED) delivered.delete(delivered.values().next().value!);

    const inApp = window.visible && window.focused;
    if (!notification || inApp) return { accepted: true, inApp, submitted: false };
    const submitted = await notify(window, {
      title: 'Fabrio',
      body: saidOver(window, BODIES[kind]),
      onClick: () => void reveal(window).catch(console.error),
    });
    return { accepted: true, inApp: !submitted, submitted };
  };
}

async function reveal(window: ReportingWindow): Promise<void> {
  if (window.destroyed) return;
  if (window.requestWorkspaceShow) return window.requestWorkspaceShow({ focus: true });
  if (window.minimized) await window.restore();
  await window.show();
  await window.focus();
}

function requireNotice(payload: unknown): TaskCompletionNotice {
  const { kind, projectId, taskId, notification } = objectOf(payload);
  const isValid =
    typeof kind === 'string' &&
    Object.hasOwn(BODIES, kind) &&
    typeof projectId === 'string' &&
    PROJECT_ID.test(projectId) &&
    isNonBlank(taskId) &&
    taskId.length <= 240 &&
    !hasControlCharacter(taskId) &&
    typeof notification === 'boolean';
  if (!isValid) throw failure('task_completion_notification_invalid');
  return { kind: kind as TaskCompletionNotice['kind'], projectId, taskId, notification };
}
