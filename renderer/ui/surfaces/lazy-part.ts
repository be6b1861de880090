import { type ComponentType, type LazyExoticComponent, lazy } from 'react';

const ATTEMPTS = 60;
const PAUSE_MS = 1000;

/** A part of the page that comes when it is first drawn. While the server starts anew, the rest of the page stays as it is. */
export function lazyPart<Props>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): LazyExoticComponent<ComponentType<Props>> {
  return lazy(() => loadPatiently(load));
}

/** `isThere` tells whether the server answers: what it doesn't have then is gone for good, as after an update. */
export async function loadPatiently<Part>(
  load: () => Promise<Part>,
  isThere = isServerThere,
  pauseMs = PAUSE_MS,
): Promise<Part> {
  let wasThere = false;
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await load();
    } catch (error) {
      if (wasThere || attempt === ATTEMPTS) throw error;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      wasThere = await isThere();
    }
  }
}

/** The desktop's page comes from this disk. */
const isServerThere = async (): Promise<boolean> =>
  location.protocol === 'file:' ||
  fetch(location.href, { method: 'HEAD' }).then(
    () => true,
    () => false,
  );
