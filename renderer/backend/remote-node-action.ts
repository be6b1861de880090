// Has the desktop do what a phone can't, and waits for it, also through breaks of the line.
import { failure, thrown } from '../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../config/contracts/json-values.ts';
import type {
  RemoteNodeAction,
  RemoteNodeActionCommand,
} from '../../config/contracts/remote/remote-node-actions.ts';
import { pause } from '../persistence/pause.ts';
import { bridgeFetch } from './bridge-session.ts';

type Settled = (command: RemoteNodeActionCommand) => unknown;

export interface RemoteNodeActionOptions {
  /** Called once, when the desktop has taken it up. */
  onRunning?(): void;
  send?: typeof bridgeFetch;
  pause?(ms: number): Promise<unknown>;
  now?(): number;
}

const SUBMIT_MS = 30_000;
const LOOK_MS = 9000;
const FORGET_MS = 5000;
const REST_MS = 350;
const LONG_REST_MS = 1500;
/** The server gives up a minute earlier. */
const PATIENCE_MS = 46 * 60_000;

/** After these, the canvas or the assets of the project may be others. */
const CHANGING: readonly RemoteNodeAction[] = [
  'generate',
  'generate-clip',
  'reference-image',
  'image-to-model',
  'add-to-clip',
  'promote',
  'audio-candidate-save',
  'sound-effect-save',
  'sound-library-add',
  'video-frame-inputs',
  'video-effect-shot',
  'video-narration',
  'render-stored-motion',
  'comfy-node-run',
];

const listeners = new Set<Settled>();

export async function remoteDesktopNodeAction(
  command: RemoteNodeActionCommand,
  options: RemoteNodeActionOptions = {},
): Promise<unknown> {
  const { onRunning, send = bridgeFetch, now = Date.now } = options;
  const { pause: rest = pause } = options;
  const path = await submit(command, send);
  const deadline = now() + PATIENCE_MS;
  let isRunning = false;
  while (now() < deadline) {
    await rest(isRunning ? LONG_REST_MS : REST_MS);
    const looked = await look(path, send);
    const { status } = looked?.answer ?? {};
    if (status === 'running' && !isRunning) {
      isRunning = true;
      onRunning?.();
    }
    if (!looked || !isVerdict(looked)) continue;
    void send(path, { method: 'DELETE', signal: AbortSignal.timeout(FORGET_MS) }).catch(() => {});
    if (!looked.ok || status !== 'succeeded') throw thrown(looked.answer);
    if (CHANGING.includes(command.action)) {
      await Promise.allSettled([...listeners].map(async (tell) => tell(command)));
    }
    return looked.answer.value;
  }
  throw failure('remote_action_unanswered');
}

async function submit(command: RemoteNodeActionCommand, send: typeof bridgeFetch): Promise<string> {
  const sent = { method: 'POST', body: JSON.stringify(command), signal: AbortSignal.timeout(SUBMIT_MS) };
  let answer: Response;
  let said: Record<string, unknown>;
  try {
    answer = await send('/api/remote-mobile/regenerate-node', sent);
    said = objectOf(await answer.json());
  } catch {
    // It may have arrived: who asks again might pay twice.
    throw failure('remote_action_unanswered');
  }
  if (answer.status === 502) throw failure('remote_action_unanswered');
  if (!answer.ok || said.ok !== true) throw thrown(said.error ? said : `HTTP ${answer.status}`);
  return `/api/remote-mobile/node-action-result?id=${encodeURIComponent(textOf(said.requestId))}`;
}

interface Look {
  ok: boolean;
  httpStatus: number;
  answer: Record<string, unknown>;
}

async function look(path: string, send: typeof bridgeFetch): Promise<Look | undefined> {
  try {
    const got = await send(path, { cache: 'no-store', signal: AbortSignal.timeout(LOOK_MS) });
    return { ok: got.ok, httpStatus: got.status, answer: objectOf(await got.json()) };
  } catch {
    return undefined;
  }
}

/** What the door itself says of a server that it can't reach is none. */
const isVerdict = ({ httpStatus, answer: { status } }: Look): boolean =>
  status === 'succeeded' || status === 'failed' || httpStatus === 401 || httpStatus === 403;
