/*
 * Frames a catalogue page: a hero with title, description and actions, and the page's own content
 * below it. The outcome of the last action is shown inside the hero. That part is exported by
 * itself too, for pages such as the changelog that build their own frame.
 */
import type { ReactNode } from 'react';
import { CatalogHero } from '../../ui/controls/catalog.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import type { ShellView } from '../layout/views.ts';
import './catalog-page.css';
import type { PageAction } from './page-action.ts';

export interface CatalogPageProps {
  view: ShellView;
  title: string;
  description?: string;
  actions?: ReactNode;
  action: Pick<PageAction, 'status' | 'error'>;
  children: ReactNode;
}

/** The frame of the pages that stand in place of the canvas. */
export function CatalogPage({ view, title, description, actions, action, children }: CatalogPageProps) {
  return (
    <main className="catalog-page" data-source-route={view}>
      <CatalogHero
        title={title}
        description={description}
        messages={<PageMessages action={action} />}
        primaryAction={actions}
      />
      {children}
    </main>
  );
}

/** What became of the last thing that was done. */
export function PageMessages({
  action: { status, error },
}: {
  action: Pick<PageAction, 'status' | 'error'>;
}) {
  // Status and error don't exclude each other. With an empty status and a null error nothing is
  // drawn, which is what the capability market passes.
  return (
    <>
      {status && (
        <p className="catalog-status" role="status">
          {status}
        </p>
      )}
      {error && (
        <p className="catalog-status ui-error" role="alert">
          <SaidText said={error} />
        </p>
      )}
    </>
  );
}
