// The programs behind the workspace, as the host or, in a browser, the server tells of them.
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';

export interface ShownRuntimes {
  /** By name, with a word such as "ready" or "stopped". */
  helpers: readonly { name: string; status: string }[];
  /** Whether the program that compares pictures of the stage is there, and what it lacks. */
  director?: string;
}

const COMFY = 'comfyui';

export function shownRuntimes(answer: unknown): ShownRuntimes {
  const { helpers, comfyHealth, plans } = objectOf(answer);
  const shown = listOf(helpers).map((helper) => {
    const { name, status } = objectOf(helper);
    return { name: textOf(name), status: textOf(status) };
  });
  // ComfyUI is no helper of the host, which only sees whether one answers.
  if (comfyHealth && !shown.some(({ name }) => name === COMFY)) {
    const isReady = Object.values(objectOf(comfyHealth)).some((health) => objectOf(health).ready === true);
    shown.push({ name: COMFY, status: isReady ? 'ready' : 'stopped' });
  }
  const director = listOf(plans)
    .map(objectOf)
    .find(({ name }) => name === 'director-compare');
  if (!director) return { helpers: shown };
  const missing = listOf(director.missing).join(', ');
  return { helpers: shown, director: director.ready === true ? 'ready' : `missing: ${missing}` };
}

export const RUNTIME_NAMES: Readonly<Record<string, string>> = {
  'agent-bridge': 'Fabrio 服务',
  [COMFY]: 'ComfyUI',
};

export const RUNTIME_STATUSES: Readonly<Record<string, string>> = {
  ready: '运行中',
  external: '运行中',
  starting: '启动中',
  stopping: '停止中',
  stopped: '未运行',
  error: '出错',
  crashed: '意外结束',
};
