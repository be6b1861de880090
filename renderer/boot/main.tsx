import { createRoot } from 'react-dom/client';

const root = document.getElementById('root');
if (root) {
  // The host shows its window once this mark stands on a page with content.
  const ready = () => root.setAttribute('data-app-startup-ready', 'true');
  createRoot(root).render(<h1 ref={ready}>Fabrio</h1>);
}
