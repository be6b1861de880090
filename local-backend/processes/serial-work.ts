/** Runs what it is given one after another, in the order of the calls. A failure stops nobody else. */
export function createSerialWork() {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(work: () => Promise<T>): Promise<T> => {
    const next = last.then(work, work);
    last = next.catch(() => {});
    return next;
  };
}
