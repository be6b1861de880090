// Every incident that the host records, with what people read about it.

export interface IncidentKind {
  category: 'renderer' | 'gpu' | 'child' | 'main' | 'diagnostics' | 'lifecycle' | 'recovery';
  /**
   * Describes the incident and doesn't choose the recovery: handleRendererGone counts attempts, so
   * a renderer that ran out of memory is "fatal" here and may still be reloaded.
   */
  severity: 'warning' | 'error' | 'fatal';
  message: string;
}

/**
 * The "satisfies" check holds each entry to IncidentKind while "as const" keeps the exact keys and
 * values. An entry is copied when an incident is recorded, so a changed message shows up in later
 * incidents only.
 */
export const ERROR_CATALOG = Object.freeze({
  E_DESKTOP_RENDERER_CRASHED: { category: 'renderer', severity: 'error', message: '渲染进程异常退出' },
  E_DESKTOP_RENDERER_OOM: { category: 'renderer', severity: 'fatal', message: '渲染进程内存不足' },
  E_DESKTOP_RENDERER_UNRESPONSIVE: { category: 'renderer', severity: 'warning', message: '渲染进程无响应' },
  E_DESKTOP_RENDERER_STARTUP: { category: 'renderer', severity: 'error', message: '界面启动失败' },
  E_DESKTOP_GPU_CRASHED: { category: 'gpu', severity: 'error', message: 'GPU 进程异常退出' },
  E_DESKTOP_CHILD_CRASHED: { category: 'child', severity: 'error', message: '桌面子进程异常退出' },
  E_DESKTOP_MAIN_UNCAUGHT: { category: 'main', severity: 'fatal', message: '主进程发生未捕获异常' },
  E_DESKTOP_MAIN_REJECTION: { category: 'main', severity: 'fatal', message: '主进程发生未处理拒绝' },
  E_DESKTOP_DIAGNOSTIC_PIPE_CLOSED: {
    category: 'diagnostics',
    severity: 'warning',
    message: '诊断输出管道已关闭',
  },
  E_DESKTOP_UNCLEAN_SHUTDOWN: {
    category: 'lifecycle',
    severity: 'warning',
    message: '检测到上次会话未正常退出',
  },
  E_DESKTOP_RECOVERY_LOOP: { category: 'recovery', severity: 'fatal', message: '自动恢复次数已达上限' },
} as const satisfies Record<string, IncidentKind>);

/**
 * Derived from the keys, so a new entry is accepted by the type and by isIncidentCode at once.
 */
export type IncidentCode = keyof typeof ERROR_CATALOG;
