/*
 * Lays out the gallery in titled sections and rows; a section translates its title itself, so the
 * Chinese text can be passed.
 */
import type { ReactNode } from 'react';
import { useSampleText } from './sample-text.ts';

export function Section({ title, children }: { title: string; children: ReactNode }) {
  const t = useSampleText();
  return (
    <section className="gallery-section">
      <h2>{t(title)}</h2>
      {children}
    </section>
  );
}

export function Row({ children }: { children: ReactNode }) {
  return <div className="gallery-row">{children}</div>;
}
