import { rmSync } from 'node:fs';

/** Browsers that were just ended still write into their profile for a moment. */
export const removeFolder = (folder: string): void =>
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
