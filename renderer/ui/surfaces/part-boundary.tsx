import { type ComponentType, type ReactNode, useEffect, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../controls/button.tsx';
import { EmptyState } from '../controls/empty-state.tsx';
import { showToast } from '../notices/toasts.ts';
import { Boundary } from './boundary.ts';

export interface PartBoundaryProps {
  children: ReactNode;
  /** What is drawn: with another value it is tried again. */
  shown?: unknown;
  title?: string;
  /** Of a dialog: it closes, and its user is told. */
  onClose?: (() => void) | undefined;
}

const TITLE = '这部分暂时无法显示';

/** Around each part of the page that shows what a project holds: nothing in it may take the other parts along. */
export function PartBoundary({ children, shown, title = TITLE, onClose }: PartBoundaryProps) {
  const instead = (again: () => void) =>
    onClose ? <ClosedPart onClose={onClose} /> : <PartFailure title={title} again={again} />;
  return (
    <Boundary shown={shown} instead={instead}>
      {children}
    </Boundary>
  );
}

/** The same part with a boundary of its own. */
export const bounded =
  <Props,>(Part: ComponentType<Props>): ComponentType<Props> =>
  (props) => (
    <PartBoundary onClose={(props as { onClose?: () => void }).onClose}>
      <Part {...(props as Props & object)} />
    </PartBoundary>
  );

function PartFailure({ title, again }: { title: string; again: () => void }) {
  const t = useTranslate();
  return (
    <EmptyState
      className="part-failure"
      tone="error"
      variant="page"
      compact
      title={title}
      description="内容没有改动。"
      action={
        <Button size="s" onClick={again}>
          {t('重试')}
        </Button>
      }
    />
  );
}

function ClosedPart({ onClose }: { onClose: () => void }) {
  const close = useRef(onClose);
  useEffect(() => {
    showToast(TITLE, { tone: 'error' });
    close.current();
  }, []);
  return null;
}
