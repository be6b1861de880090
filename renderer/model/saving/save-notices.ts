// What the canvas store tells the person through the window: the shell shows these events.
import type { Said } from '../../../config/contracts/messages/said.ts';
import { changeOf } from '../project/project-change-policy.ts';

/** Something was stored or brought up to date. */
export const SAVE_RECEIPT_EVENT = 'quillion:save-receipt';
export const SAVE_FAILURE_EVENT = 'quillion:save-failure';

export interface SaveNotice {
  projectId: string;
  canvasId?: string;
  revision?: number;
  message: Said;
}

export function announceCanvasSync(change: Required<Omit<SaveNotice, 'message'>> & { kind?: string }): void {
  const { kind, ...detail } = change;
  const message = changeOf(kind, 'generation')
    ? '当前画布已同步生成任务的更新'
    : changeOf(kind, 'asset')
      ? '当前画布已同步素材更新'
      : '当前画布已同步内容更新';
  raise(SAVE_RECEIPT_EVENT, { ...detail, message });
}

export const announceSaveFailure = (notice: SaveNotice): void => raise(SAVE_FAILURE_EVENT, notice);

function raise(name: string, detail: SaveNotice): void {
  if (typeof globalThis.window?.dispatchEvent !== 'function') return;
  window.dispatchEvent(new CustomEvent(name, { detail }));
}
