// Runs one motion program and draws its frames on request: for a host that films them, or for the window around its frame.
import type {
  MotionOpenPayload,
  MotionPageApi,
  MotionPreviewMessage,
} from '../../config/contracts/motion/script-page.ts';
import { MOTION_TOKEN } from '../../config/contracts/motion/script-page.ts';
import { openProgram, type ScriptScene } from './open-program.ts';

const DETAIL_LENGTH = 350;
const root = document.documentElement;
const nonce = document.currentScript?.nonce ?? '';

let isOpened = false;
let scene: ScriptScene | undefined;

/** A page serves one program. Who opens it twice is not heard. */
async function open(payload: MotionOpenPayload) {
  if (isOpened) return undefined;
  isOpened = true;
  scene = await openProgram(payload, nonce);
  if (!payload.controlOnly) await seek(0);
  return scene.geometry ?? null;
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

async function seek(time: number): Promise<void> {
  if (!scene || !Number.isFinite(time)) throw new Error('动画时间无效。');
  await scene.prepareFrame(time);
  // Laid out by the first, composed by the second.
  await nextFrame();
  await nextFrame();
}

if (root.dataset.host === 'desktop') {
  const api: MotionPageApi = { open, seek, controls: async (request) => scene?.controls?.(request) };
  Object.defineProperty(window, '__fboMotion', { value: Object.freeze(api) });
} else listenToParent();

function listenToParent(): void {
  const token = location.hash.slice(1);
  if (!MOTION_TOKEN.test(token) || window.parent === window) return;
  // What a policy can't forbid.
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection', 'WebTransport']) {
    Reflect.deleteProperty(window, name);
  }
  const tell = (kind: 'ready' | 'frame' | 'error', detail?: string) =>
    window.parent.postMessage({ kind, token, detail } satisfies MotionPreviewMessage, '*');
  let isDrawing = false;

  async function answer(message: MotionPreviewMessage): Promise<void> {
    if (message.kind === 'open' && !isOpened) {
      await open(message as MotionOpenPayload);
      tell('ready');
    } else if (message.kind === 'frame' && 'time' in message && scene && !isDrawing) {
      isDrawing = true;
      try {
        await seek(message.time);
        tell('frame');
      } finally {
        isDrawing = false;
      }
    }
  }
  window.addEventListener('message', ({ source, data }) => {
    if (source !== window.parent || data?.token !== token) return;
    answer(data).catch((error) => tell('error', messageOf(error)));
  });
}

const messageOf = (error: unknown): string =>
  String((error as Error | undefined)?.message || error).slice(0, DETAIL_LENGTH);
