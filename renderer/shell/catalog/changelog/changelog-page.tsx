/*
 * Shows the releases from a bundled JSON list and opens a dialog with the changes of the one that
 * is clicked. The selected release is the page's one piece of state: it marks the entry, fills the
 * header and opens the dialog, and null closes it. The dialog outlives that null for its closing
 * motion by remembering the last release. The header also offers the diagnostics and documentation
 * actions that the backend supports, with a busy state and messages of their own.
 */
import { X } from 'lucide-react';
import { useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { focusQuietly, useFocusTrap, useSurface } from '../../../ui/surfaces/focus.ts';
import { usePresence } from '../../../ui/surfaces/presence.ts';
import { surfaceRoot } from '../../../ui/surfaces/surface-root.ts';
import { PageMessages } from '../catalog-page.tsx';
import { usePageAction } from '../page-action.ts';
import releases from './changelog.json' with { type: 'json' };
import '../../../ui/surfaces/dialog.css';
import './changelog-page.css';

/**
 * Taken from the JSON itself, so a field added or dropped there changes the type with it.
 */
type Release = (typeof releases)[number];

/**
 * Spread into an element to name it: id('list') gives data-action-ui-id="catalog.changelog.list".
 */
const id = (name: string) => ({ 'data-action-ui-id': `catalog.changelog.${name}` });

/** What each version brought, and the way to what helps when something goes wrong. */
export function ChangelogPage() {
  const t = useTranslate();
  const [selected, setSelected] = useState<Release | null>(null);
  // The entry that opened the dialog. It is kept because focus has to return there on closing.
  const opener = useRef<HTMLButtonElement | null>(null);
  // Without a selection the header shows the first entry of the list, so the JSON must hold at
  // least one release.
  const shown = selected ?? releases[0]!;
  const close = () => {
    setSelected(null);
    // Waits for a frame, since at this point the dialog is still rendered as open and its focus
    // trap is still on.
    requestAnimationFrame(() => focusQuietly(opener.current));
  };
  return (
    <main className="catalog-page changelog" data-source-route="changelog" {...id('root')}>
      <header {...id('header')}>
        <strong {...id('brand')}>Fabrio</strong>
        <span {...id('version')}>v{shown.version}</span>
        <span {...id('title')}>{t(shown.title)}</span>
        <Support />
      </header>
      <section {...id('body')}>
        <div {...id('intro')}>
          <h1 {...id('heading')}>{t('更新日志')}</h1>
          <p {...id('subheading')}>{t('查看 Fabrio每个内部版本的具体修复')}</p>
        </div>
        <ul {...id('list')}>
          {releases.map((release) => (
            <li key={release.version}>
              <button
                type="button"
                aria-pressed={release === selected}
                onClick={({ currentTarget }) => {
                  opener.current = currentTarget;
                  setSelected(release);
                }}
                {...id('entry')}
              >
                <span {...id('entry-version')}>
                  <strong {...id('entry-version-text')}>v{release.version}</strong>
                  <time {...id('entry-date')}>{release.date}</time>
                </span>
                <span {...id('entry-title')}>
                  <strong {...id('entry-title-text')}>{t(release.title)}</strong>
                  <span {...id('entry-summary')}>{t(release.summary)}</span>
                </span>
              </button>
            </li>
          ))}
        </ul>
      </section>
      <ReleaseDialog release={selected} onClose={close} />
    </main>
  );
}

/**
 * Stays mounted all the time and is steered by release alone. That lets it see the change to null
 * and play its closing motion before it disappears.
 */
function ReleaseDialog({ release, onClose }: { release: Release | null; onClose: () => void }) {
  const t = useTranslate();
  const panel = useRef<HTMLDivElement>(null);
  // While the dialog closes, release is already null, but its text must stay readable. The first
  // release is only a start value, replaced before anything is shown.
  const last = useRef(releases[0]!);
  if (release) last.current = release;
  const isOpen = release !== null;
  // present remains true for a while after isOpen turns false, and phase drives the motion in the
  // style sheet. The focus trap and Escape follow isOpen, so they end as soon as closing begins.
  const { present, phase } = usePresence(isOpen);
  useFocusTrap(isOpen, panel);
  useSurface(isOpen, { onEscape: onClose });
  // Has to come after all the hooks, as React needs them called in the same order on every render.
  if (!present) return null;
  const { version, title, summary, changes } = last.current;
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has the close button and Escape
    <div
      className="ui-scrim"
      data-surface=""
      data-motion-state={phase}
      aria-hidden={!isOpen || undefined}
      onMouseDown={(event) => event.target === event.currentTarget && onClose()}
      {...id('detail')}
    >
      <div
        ref={panel}
        className="ui-dialog"
        role="dialog"
        aria-modal="true"
        aria-label={t('v{version} 更新详情', { version })}
        data-size="m"
        {...id('detail-dialog')}
      >
        <header className="ui-dialog-header" {...id('detail-header')}>
          <h2 {...id('detail-version')}>
            v{version} · {t(title)}
          </h2>
          <IconButton
            icon={X}
            label="关闭更新详情"
            data-initial-focus=""
            actionId="catalog.changelog.detail-close"
            onClick={onClose}
          />
        </header>
        <div className="ui-dialog-body">
          <p {...id('detail-summary')}>{t(summary)}</p>
          <ul {...id('detail-changes')}>
            {changes.map(({ commit, text }) => (
              <li key={commit} {...id('detail-change')}>
                <code {...id('detail-commit')}>{commit}</code> <span {...id('detail-text')}>{t(text)}</span>
              </li>
            ))}
          </ul>
        </div>
      </div>
    </div>,
    surfaceRoot(),
  );
}

/**
 * Each name serves as the backend method to call, the key asked of offers, and the name run
 * reports as busy. "as const" keeps the names literal, so that backend[name]() type-checks.
 */
const SUPPORT = [
  { name: 'exportRuntimeDiagnostics', label: '导出诊断信息' },
  { name: 'openRuntimeDiagnosticsFolder', label: '打开诊断文件夹' },
  { name: 'openLocalDocumentation', label: '打开说明文档' },
] as const;

/** For whoever asks others for help. A browser has none of it. */
function Support() {
  const t = useTranslate();
  // While one of the actions runs, its button shows as busy and all of them are disabled.
  const action = usePageAction();
  const backend = getLocalBackend();
  return (
    <div className="catalog-tools">
      {SUPPORT.filter(({ name }) => backend.offers(name)).map(({ name, label }) => (
        <Button
          key={name}
          size="s"
          busy={action.busy === name}
          disabled={action.busy !== ''}
          actionId={`catalog.changelog.${name}`}
          onClick={() =>
            void action.run(name, async () => {
              // No text is returned on success, so only a failure has something to say here.
              await backend[name]();
              return undefined;
            })
          }
        >
          {t(label)}
        </Button>
      ))}
      <PageMessages action={action} />
    </div>
  );
}
