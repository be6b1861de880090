import { type ComponentType, type LazyExoticComponent, lazy, useEffect, useRef } from 'react';
import { confirmAction } from '../notices/alerts.ts';
import { reloadPage } from './reload-page.ts';

const ATTEMPTS = 60;
const PAUSE_MS = 1000;

/**
 * A part of the page that comes when it is first drawn. While the server starts anew, and also where the part is gone, the rest of
 * the page stays as it is.
 */
export function lazyPart<Props>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): LazyExoticComponent<ComponentType<Props>> {
  return lazy(() =>
    loadPatiently(load).catch((error) => {
      console.error('[page] a part did not load', error);
      return { default: PartGone as ComponentType<Props> };
    }),
  );
}

let asked: Promise<boolean> | undefined;

/** Whoever has something under way reloads later, and is asked again where he opens it again. */
function PartGone({ onClose }: { onClose?: () => void }) {
  const close = useRef(onClose);
  close.current = onClose;
  useEffect(() => {
    asked ??= confirmAction({
      title: '重新加载 Fabrio？',
      text: 'Fabrio 可能已更新，重新加载后才能打开这一部分。已保存的内容不受影响。',
      confirmLabel: '重新加载',
      cancelLabel: '稍后',
    }).finally(() => {
      asked = undefined;
    });
    void asked.then((isAgreed) => (isAgreed ? reloadPage() : close.current?.()));
  }, []);
  return null;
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
