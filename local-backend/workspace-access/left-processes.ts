// The programs that run for agents, as a note on the disk. They end with a server that is killed, but not what one of them had left
// running when it ended: the next server ends that.
import { isObject, isText, isWholeNumber, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { atomicFile, readJson } from '../files/atomic-file.ts';
import { signedJson, writtenHere } from '../files/written-here.ts';
import { endForsakenTree } from '../processes/child-process.ts';
import { systemStart } from '../processes/process-alive.ts';
import { type CreatedProcess, readProcessIdentity } from '../processes/process-identity.ts';

export interface LeftProcesses {
  add(pid: number | undefined): void;
  remove(pid: number | undefined): void;
  /** At the start. */
  endLeft(): Promise<void>;
}

/** Whoever could write it would have any program ended. */
const NAME = 'processes of agents';

export function createLeftProcesses(file: string): LeftProcesses {
  const wanted = new Set<number>();
  const running = new Map<number, CreatedProcess>();
  const note = async () => {
    const server = await readProcessIdentity(process.pid);
    const left = { server, system: systemStart(), processes: [...running.values()] };
    await atomicFile(file, signedJson(NAME, left));
  };
  const noteLater = () =>
    void note().catch((error) => console.error('[workspace] no note of a program', error));

  async function endIfLeft(known: CreatedProcess, isSameSystem: boolean): Promise<void> {
    const now = await readProcessIdentity(known.pid);
    // Its group keeps its number for as long as anybody is left in it.
    const isLeft = now ? now.creation === known.creation : isSameSystem;
    if (isLeft) await endForsakenTree(known.pid);
  }

  return Object.freeze({
    add(pid: number | undefined) {
      if (pid === undefined) return;
      wanted.add(pid);
      void readProcessIdentity(pid).then(
        (found) => {
          if (!found || !wanted.has(pid)) return;
          running.set(pid, found);
          noteLater();
        },
        () => {},
      );
    },
    remove(pid: number | undefined) {
      if (pid === undefined) return;
      wanted.delete(pid);
      if (running.delete(pid)) noteLater();
    },
    async endLeft() {
      const { server, system, processes } = objectOf(writtenHere(NAME, await readJson(file, {})));
      const left = listOf(processes).filter(isCreated);
      if (left.length === 0) return;
      const owner = isCreated(server) ? await readProcessIdentity(server.pid) : null;
      if (isCreated(server) && owner?.creation === server.creation) return;
      const now = systemStart();
      await Promise.allSettled(left.map((known) => endIfLeft(known, now !== '' && now === system)));
      await note();
    },
  } satisfies LeftProcesses);
}

const isCreated = (value: unknown): value is CreatedProcess =>
  isObject(value) && isWholeNumber(value.pid) && isText(value.creation);
