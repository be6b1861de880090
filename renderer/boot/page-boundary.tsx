import { type ReactNode, useEffect } from 'react';
import { isMobileRemoteLocation } from '../backend/bridge-session.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { beginElsewhere } from '../shell/projects/last-project.ts';
import { Boundary } from '../ui/surfaces/boundary.ts';
import { reloadPage } from '../ui/surfaces/reload-page.ts';
import './page-boundary.css';

/** Around everything: what goes wrong while drawing leaves a way back, not an empty window. */
export const PageBoundary = ({ children }: { children: ReactNode }) => (
  <Boundary instead={() => <PageFailure />}>{children}</Boundary>
);

/** What was open may have left something to save: the desktop asks for that before it loads the page anew. */
async function answerHost(): Promise<void> {
  const [{ connectPersistenceHandshake }, { loadConversations }] = await Promise.all([
    import('../persistence/persistence-handshake.ts'),
    import('../chat/open-conversations.ts'),
  ]);
  connectPersistenceHandshake(getLocalBackend(), { loadConversations });
}

/** It stands by itself: whatever the rest of the page is made of may be what failed. */
export function PageFailure() {
  useEffect(() => {
    void answerHost().catch((error) => console.error('[page] the desktop could not be answered', error));
  }, []);
  const { lang, classList } = document.documentElement;
  const [title, text, reload, other] = lang.startsWith('en')
    ? [
        'Something went wrong',
        'Fabrio has to be reloaded. Your saved work is safe.',
        'Reload',
        'Open another project',
      ]
    : ['出了点问题', 'Fabrio 需要重新加载。已保存的内容不受影响。', '重新加载', '打开其他项目'];
  return (
    <main className="page-failure" data-theme={classList.contains('dark') ? 'dark' : 'light'} role="alert">
      <img src="./favicon.png" alt="" width={48} height={48} />
      <h1>{title}</h1>
      <p>{text}</p>
      <button type="button" onClick={reloadPage}>
        {reload}
      </button>
      {!isMobileRemoteLocation(location) && (
        <button
          type="button"
          data-quiet=""
          onClick={() => {
            beginElsewhere(window);
            reloadPage();
          }}
        >
          {other}
        </button>
      )}
    </main>
  );
}
