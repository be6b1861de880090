// The elements of a scene, drawn by React into the page.
import { createElement, Fragment, type ReactNode, useLayoutEffect } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

export interface SceneTree {
  /** Settles when the whole tree stands, what it waits for included. */
  render(content: ReactNode): Promise<void>;
  /** Does the work, and fails as soon as anything in the tree does: React takes the tree away then, whoever waits for it. */
  guarded<Value>(work: () => Promise<Value>): Promise<Value>;
  fail(error: unknown): void;
}

export function createSceneTree(element: HTMLElement): SceneTree {
  let fail: (error: unknown) => void = () => {};
  const root = createRoot(element, { onUncaughtError: (error) => fail(error), onCaughtError: () => {} });
  return {
    render: (content) =>
      new Promise((onCommit) => {
        const end = createElement(Committed, { onCommit });
        flushSync(() => root.render(createElement(Fragment, null, content, end)));
      }),
    guarded(work) {
      const broken = Promise.withResolvers<never>();
      fail = broken.reject;
      return Promise.race([broken.promise, work()]);
    },
    fail: (error) => fail(error),
  };
}

/** Stands last, and so commits after all others. */
function Committed({ onCommit }: { onCommit(): void }): ReactNode {
  useLayoutEffect(onCommit);
  return null;
}
