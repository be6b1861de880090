// The pages' calls in flight: which may begin while windows save, and which a closing window has to wait for.
import {
  EXIT_CONTROL_CHANNELS,
  PROJECT_EXIT_OPTIONAL_SNAPSHOT_CHANNELS,
  participatesInExitSave,
} from '../../../config/contracts/exit-persistence.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import type { SavingPage } from './save-handshake-types.ts';

/** The pages whose windows are closing; all of them when the application exits. */
export type Scope = 'all' | ReadonlySet<SavingPage>;

export const NO_PAGES: Scope = new Set<SavingPage>();
export const covers = (scope: Scope, page: SavingPage): boolean => scope === 'all' || scope.has(page);

const TASK_PREFIXES = [
  'runtime:ensure',
  'comfy-run:queue',
  'media-provider-request:submit',
  'model-adapter:generate',
  'media:codex-image-generate',
  'media:codex-image-recover',
  'media:render-master',
  'media:render-timeline',
  'media:render-motion-script',
  'media-transform:',
  'project:generation-create',
  'project:generation-start',
];
const TASK_CHANNELS: ReadonlySet<string> = new Set([
  CHANNELS.modelSourceDownload,
  CHANNELS.downloadUpdateArtifact,
  CHANNELS.directorModelCompare,
  CHANNELS.mediaTransform,
  CHANNELS.mediaTransformStart,
]);
const WRITE_WORD =
  /(?:^|[:-])(?:save|write|patch|update|import|create|delete|remove|rename|move|commit|persist|set)(?:$|[:-])/;

export function startsTask(channel: string): boolean {
  return (
    TASK_CHANNELS.has(channel) ||
    TASK_PREFIXES.some((prefix) => channel.startsWith(prefix)) ||
    /^agent:.*(?:run|stream|send)/.test(channel)
  );
}

export const isWriteChannel = (channel: string): boolean => WRITE_WORD.test(channel);

/** What must not begin any more once a window saves, because the save would not hold it. */
export function isRefusedWhilePreparing(channel: string): boolean {
  return (
    startsTask(channel) ||
    PROJECT_EXIT_OPTIONAL_SNAPSHOT_CHANNELS.includes(channel) ||
    channel === CHANNELS.newWorkspaceWindow ||
    channel === CHANNELS.reloadWorkspaceWindow
  );
}

export const isControlChannel = (channel: string): boolean => EXIT_CONTROL_CHANNELS.has(channel);

interface Operation {
  channel: string;
  page: SavingPage;
  settled: Promise<unknown>;
}

export function createPageOperations() {
  const operations = new Set<Operation>();
  const within = (scope: Scope) => [...operations].filter(({ page }) => covers(scope, page));

  return {
    count: () => operations.size,

    /** Counts the call from before it begins, so that one that fails at once has been seen too. */
    run(channel: string, invocation: () => unknown, page: SavingPage): Promise<unknown> {
      if (!participatesInExitSave(channel)) return Promise.try(invocation);
      const { promise: begun, resolve: begin } = Promise.withResolvers<void>();
      const settled = begun.then(invocation);
      const operation = { channel, page, settled };
      operations.add(operation);
      const remove = () => operations.delete(operation);
      settled.then(remove, remove);
      begin();
      return settled;
    },

    hasWrites: (scope: Scope) => within(scope).some(({ channel }) => isWriteChannel(channel)),

    /** Rejects with the first failure among the calls that it waits for. */
    async settle(scope: Scope): Promise<void> {
      for (let left = within(scope); left.length; left = within(scope)) {
        const results = await Promise.allSettled(left.map(({ settled }) => settled));
        const failed = results.find((result) => result.status === 'rejected');
        if (failed) throw failed.reason;
      }
    },
  };
}
