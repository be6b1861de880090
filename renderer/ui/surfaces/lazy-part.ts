import { type ComponentType, type LazyExoticComponent, lazy, useEffect, useRef } from 'react';
import { confirmAction } from '../notices/alerts.ts';
import { bounded } from './part-boundary.tsx';
import { loadPatiently } from './patient-load.ts';
import { reloadPage } from './reload-page.ts';

/**
 * A part of the page that comes when it is first drawn. While the server starts anew, and also where the part is gone, the rest of
 * the page stays as it is. So it does where the part can't be drawn.
 */
export function lazyPart<Props>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): LazyExoticComponent<ComponentType<Props>> {
  return lazy(() =>
    loadPatiently(load).then(
      ({ default: Part }) => ({ default: bounded(Part) }),
      (error) => {
        console.error('[page] a part did not load', error);
        return { default: PartGone as ComponentType<Props> };
      },
    ),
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
