import { sha256Hex } from '../values/sha256.ts';

const TAILS = 'tails';

/** Where ComfyUI writes the last frames that clips leave for the next ones. */
export const tailFramePrefix = (clipId: string): string => `Quillion/${TAILS}/${clipId}`;

export const isTailFrame = ({
  mediaType,
  subfolder,
  filename,
}: Readonly<Record<'mediaType' | 'subfolder' | 'filename', string>>): boolean =>
  mediaType === 'image' && `${subfolder}/${filename}`.split(/[\\/]/).includes(TAILS);

/** The one run of a clip's task, however often it is submitted. */
export function comfyClipRunId(projectId: string, taskId: string): string {
  if (taskId.length > 120 || !/^node:[a-zA-Z0-9:_-]+:run:[a-zA-Z0-9_-]+$/.test(taskId)) {
    throw new Error('comfy_clip_task_id_invalid');
  }
  const digits = sha256Hex(JSON.stringify(['fabrio.clip-run.v1', projectId, taskId]));
  const part = (from: number, to: number) => digits.slice(from, to);
  return `${part(0, 8)}-${part(8, 12)}-8${part(13, 16)}-a${part(17, 20)}-${part(20, 32)}`;
}
