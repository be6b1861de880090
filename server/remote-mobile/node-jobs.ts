// What phones ask desktop windows to do, from the request to the receipt. Kept in memory only: after a restart nobody could
// say how far such work had come, and doing it again might cost the user a second time.
import { randomUUID } from 'node:crypto';
import { refusal } from '../../config/contracts/failure.ts';
import { isObject, type JsonObject, pick } from '../../config/contracts/json-values.ts';
import {
  type ClaimedNodeAction,
  REMOTE_NODE_ACTION_CHANNEL,
  REMOTE_NODE_ACTION_COMMAND,
  REMOTE_NODE_ACTION_EVENT,
  type RemoteNodeActionCommand,
  type RemoteNodeActionView,
} from '../../config/contracts/remote/remote-node-actions.ts';
import { required } from '../../config/contracts/schema.ts';
import { createElapsedClock } from '../../local-backend/processes/elapsed-clock.ts';
import type { ProjectEventBus } from '../../local-backend/services/projects/project-event-bus.ts';

export interface RemoteNodeJobs {
  /** Answers the id of the job. */
  submit(body: unknown): string;
  pending(): string[];
  /** Nothing for a job that another window has, or that is over. */
  claim(id: unknown): ClaimedNodeAction | null;
  complete(id: unknown, lease: unknown, receipt: unknown): boolean;
  read(id: string): RemoteNodeActionView | null;
  forget(id: string): void;
}

type Settled = Extract<RemoteNodeActionView, { status: 'succeeded' | 'failed' }>;
type Job = { deadline: number } & (
  | { status: 'waiting'; command: RemoteNodeActionCommand }
  | { status: 'running'; lease: string }
  | { status: 'settled'; view: Settled }
);

const WAIT_FOR_HOST_MS = 20_000;
const RUNNING_LIFETIME_MS = 45 * 60_000;
/** A phone in a pocket asks for nothing, and what it hasn't heard may have been paid for. */
const UNHEARD_LIFETIME_MS = 45 * 60_000;
const RESULT_LIFETIME_MS = 90_000;
const MOST_ACTIVE = 6;
const MOST_RECORDS = 24;
const LONGEST_ERROR = 2000;

const FIELDS = Object.keys(REMOTE_NODE_ACTION_COMMAND.members) as (keyof RemoteNodeActionCommand)[];

export function createRemoteNodeJobs(
  eventBus: Pick<ProjectEventBus, 'publish'>,
  now: () => number = createElapsedClock(),
): RemoteNodeJobs {
  const jobs = new Map<string, Job>();

  const settle = (id: string, view: Settled) =>
    jobs.set(id, { status: 'settled', view, deadline: now() + UNHEARD_LIFETIME_MS });

  const sweep = () => {
    for (const [id, { status, deadline }] of [...jobs]) {
      if (deadline > now()) continue;
      if (status === 'settled') jobs.delete(id);
      else
        settle(
          id,
          failed(status === 'waiting' ? 'remote_action_unclaimed' : 'remote_action_outcome_unknown'),
        );
    }
  };

  return Object.freeze({
    submit(body) {
      sweep();
      const given = required(REMOTE_NODE_ACTION_COMMAND, body, 'invalid_remote_node_action');
      const settled = [...jobs].filter(([, { status }]) => status === 'settled');
      if (jobs.size - settled.length >= MOST_ACTIVE) throw new Error('remote_actions_busy');
      const [oldest] = settled;
      if (oldest && jobs.size >= MOST_RECORDS) jobs.delete(oldest[0]);
      const id = randomUUID();
      const command = pick(given, FIELDS) as RemoteNodeActionCommand;
      jobs.set(id, { status: 'waiting', command, deadline: now() + WAIT_FOR_HOST_MS });
      eventBus.publish(REMOTE_NODE_ACTION_CHANNEL, REMOTE_NODE_ACTION_EVENT, { requestId: id });
      return id;
    },

    pending() {
      sweep();
      return [...jobs].filter(([, { status }]) => status === 'waiting').map(([id]) => id);
    },

    claim(id) {
      sweep();
      const job = jobs.get(id as string);
      if (job?.status !== 'waiting') return null;
      const lease = randomUUID();
      jobs.set(id as string, { status: 'running', lease, deadline: now() + RUNNING_LIFETIME_MS });
      return { command: job.command, lease };
    },

    complete(id, lease, receipt) {
      sweep();
      const job = jobs.get(id as string);
      if (job?.status !== 'running' || job.lease !== lease) return false;
      if (!isObject(receipt) || typeof receipt.ok !== 'boolean') return false;
      const reason = receipt.error ? receipt : 'remote_action_failed';
      settle(id as string, receipt.ok ? { status: 'succeeded', value: receipt.value } : failed(reason));
      return true;
    },

    read(id) {
      sweep();
      const job = jobs.get(id);
      if (!job) return null;
      if (job.status !== 'settled') return { status: job.status };
      job.deadline = Math.min(job.deadline, now() + RESULT_LIFETIME_MS);
      return job.view;
    },

    forget(id) {
      if (jobs.get(id)?.status === 'settled') jobs.delete(id);
    },
  } satisfies RemoteNodeJobs);
}

/** With what the text was made from, so that the phone can say it in its own language. */
function failed(reason: string | JsonObject): Settled {
  const { error, failure } = refusal(reason);
  const isShort = failure !== undefined && JSON.stringify(failure).length <= LONGEST_ERROR;
  return { status: 'failed', error: error.slice(0, LONGEST_ERROR), ...(isShort && { failure }) };
}
