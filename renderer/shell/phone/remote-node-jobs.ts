// Takes up what paired phones want done with a node, has it done in this window, and tells how that went.
import { refusal } from '../../../config/contracts/failure.ts';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type {
  ClaimedNodeAction,
  RemoteNodeActionCommand,
} from '../../../config/contracts/remote/remote-node-actions.ts';

export interface RemoteNodeJobsOptions {
  /** With the session of this window. */
  send(path: string, request: { method: 'GET' | 'POST'; body?: string }): Promise<Response>;
  execute(command: RemoteNodeActionCommand): Promise<unknown>;
}

export interface RemoteNodeJobs {
  /** One that this window is at already goes on as it is. */
  take(id: string): Promise<void>;
  /** Whatever was asked for while nobody listened. */
  catchUp(): Promise<void>;
  /** What is under way is finished. */
  stop(): void;
}

const PATH = '/api/remote-mobile/node-action-host';

export function createRemoteNodeJobs({ send, execute }: RemoteNodeJobsOptions): RemoteNodeJobs {
  const inFlight = new Set<string>();
  let isStopped = false;
  const post = (body: object) => send(PATH, { method: 'POST', body: JSON.stringify(body) });

  async function claim(id: string): Promise<ClaimedNodeAction | undefined> {
    const answer = await post({ id });
    if (!answer.ok) throw new Error(`REMOTE_DESKTOP_CLAIM_FAILED:${answer.status}`);
    const { job } = objectOf(await answer.json());
    return isObject(job) ? (job as unknown as ClaimedNodeAction) : undefined;
  }

  async function take(id: string): Promise<void> {
    if (isStopped || inFlight.has(id)) return;
    inFlight.add(id);
    try {
      const job = await claim(id);
      // Another window has it.
      if (!job) return;
      const { command, lease } = job;
      const receipt = await execute(command).then((value) => ({ ok: true, value }), refusal);
      const answer = await post({ id, lease, receipt });
      if (!answer.ok) throw new Error(`REMOTE_DESKTOP_RESULT_FAILED:${answer.status}`);
    } catch (error) {
      // The phone learns from the server that nobody knows how it ended.
      console.warn('桌面远程操作回执未送达', error);
    } finally {
      inFlight.delete(id);
    }
  }

  return Object.freeze<RemoteNodeJobs>({
    take,
    async catchUp() {
      if (isStopped) return;
      const answer = await send(PATH, { method: 'GET' }).catch(() => undefined);
      if (!answer?.ok) return;
      const { ids } = objectOf(await answer.json().catch(() => undefined));
      await Promise.all(listOf(ids).map(textOf).filter(Boolean).map(take));
    },
    stop() {
      isStopped = true;
    },
  });
}
