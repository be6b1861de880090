import { whileWanted } from './while-wanted.ts';

/**
 * Runs what it is given one after another, in the order of the calls. A failure stops nobody else, and whoever gives up before
 * its turn leaves at once.
 */
export function createSerialWork() {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(work: () => Promise<T>, signal?: AbortSignal, givenUp?: () => unknown): Promise<T> => {
    const before = last;
    const next = whileWanted(before, signal, givenUp).then(work);
    const ended = () => before;
    last = next.then(ended, ended);
    return next;
  };
}
