import type { ReactNode } from 'react';
import { useTranslate } from '../i18n/language.tsx';

export function Section({ title, children }: { title: string; children: ReactNode }) {
  const t = useTranslate();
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
