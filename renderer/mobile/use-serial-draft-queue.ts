import { useState } from 'react';
import { createSerialDraftQueue, type SerialDraftQueue } from './serial-draft-queue.ts';

/** It outlives the sheet in which one types. */
export function useSerialDraftQueue<Value>(): SerialDraftQueue<Value> {
  const [queue] = useState(() => createSerialDraftQueue<Value>());
  return queue;
}
