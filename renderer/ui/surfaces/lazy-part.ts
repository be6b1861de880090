import { type ComponentType, type LazyExoticComponent, lazy } from 'react';

const ATTEMPTS = 60;
const PAUSE_MS = 1000;

/** A part of the page that comes when it is first drawn. While the server starts anew, the rest of the page stays as it is. */
export function lazyPart<Props>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): LazyExoticComponent<ComponentType<Props>> {
  return lazy(() => loadPatiently(load));
}

export async function loadPatiently<Part>(load: () => Promise<Part>, pauseMs = PAUSE_MS): Promise<Part> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await load();
    } catch (error) {
      // After an update, what this page asks for is gone for good.
      if (attempt === ATTEMPTS) throw error;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
  }
}
