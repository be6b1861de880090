// The least that a page of this build can be: React, one word, and the same mark when it is there.
import { useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { watchApplicationStartup } from '../../renderer/shell/application-readiness.ts';

function Empty() {
  useEffect(watchApplicationStartup, []);
  return <p>Fabrio</p>;
}

createRoot(document.getElementById('root')!).render(<Empty />);
