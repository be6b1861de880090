import { Component, type ReactNode } from 'react';
import './page-boundary.css';

/** Around everything: what goes wrong while drawing leaves a way back, not an empty window. */
export class PageBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true };
  }

  override render(): ReactNode {
    return this.state.failed ? <PageFailure /> : this.props.children;
  }
}

/** Speaks both languages: whatever knows the chosen one may be what failed. */
export function PageFailure() {
  return (
    <main className="page-failure" role="alert">
      <h1>Fabrio 界面未能显示 · Fabrio could not be shown</h1>
      <p>已保存的内容不受影响。 Your saved work is safe.</p>
      <button type="button" onClick={() => location.reload()}>
        重新加载 · Reload
      </button>
    </main>
  );
}
