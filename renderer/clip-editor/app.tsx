/*
 * Puts the clip editor on the page and keeps its looks in step with the workspace and the system.
 * App hands the studio down by context, and Look and Editor take it from there, so both must stay
 * inside that provider. State lives in stores of the studio; only whether the export dialog is
 * open is held here. Look writes its attributes straight to the elements, past React's rendering.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { LanguageProvider, useTranslate } from '../i18n/language.tsx';
import { useDroppedFiles } from './dropped-files.ts';
import { useKeyboard } from './keyboard.ts';
import { ExportDialog } from './panels/export-dialog.tsx';
import { Inspector } from './panels/inspector.tsx';
import { Preview } from './panels/preview.tsx';
import { Toolbar } from './panels/toolbar.tsx';
import { type Studio, StudioContext, useStudio } from './studio.ts';
import { Timeline } from './timeline/timeline.tsx';
import './app.css';

export function App({ studio }: { studio: Studio }) {
  const language = useStore(studio.language);
  // Whatever `begin` returns goes to React as the cleanup, for when the studio changes or App goes
  // away.
  useEffect(() => studio.begin(), [studio]);
  return (
    <StudioContext value={studio}>
      <LanguageProvider value={language}>
        <Look>
          <Editor />
        </Look>
      </LanguageProvider>
    </StudioContext>
  );
}

function Editor() {
  const studio = useStudio();
  const t = useTranslate();
  const [isExporting, setIsExporting] = useState(false);
  const { text } = useStore(studio.notice);
  const dropped = useDroppedFiles(studio);
  useKeyboard(studio, t);
  // A notice stands for five seconds. Another text clears the running timer and starts a new one;
  // the empty text that ends it starts none.
  useEffect(() => {
    if (!text) return;
    const timer = setTimeout(() => studio.notice.setState({ text: '' }, true), 5000);
    return () => clearTimeout(timer);
  }, [text, studio]);
  return (
    <main className="film-editor" {...dropped}>
      <div className="film-stage">
        <Preview />
        <Inspector />
      </div>
      <Toolbar onExport={() => setIsExporting(true)} />
      <Timeline />
      <p className="film-notice" role="status">
        {text && t(text)}
      </p>
      <ExportDialog open={isExporting} onClose={() => setIsExporting(false)} />
    </main>
  );
}

const DARK = matchMedia('(prefers-color-scheme: dark)');
/**
 * Kept outside the component so that it stays the same function: useSyncExternalStore subscribes
 * anew whenever it is given another one.
 */
const onScheme = (tell: () => void) => {
  DARK.addEventListener('change', tell);
  return () => DARK.removeEventListener('change', tell);
};

/** The colours and faces of the workspace. Whether it is dark the frame tells, also when that changes. */
function Look({ children }: { children: ReactNode }) {
  const { look, language } = useStudio();
  const given = useStore(look);
  const spoken = useStore(language);
  const isDark = useSyncExternalStore(onScheme, () => DARK.matches);
  const root = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the first picture already has the right
  // colours.
  useLayoutEffect(() => {
    for (const [name, value] of Object.entries(given)) root.current!.setAttribute(name, value);
    // Set after the given attributes, so the scheme of the frame wins if they name a theme as
    // well.
    root.current!.dataset.theme = isDark ? 'dark' : 'light';
    const page = document.documentElement;
    // These go on the root element of the document, which React doesn't render here. Any language
    // but "en" is marked as Chinese.
    page.lang = spoken === 'en' ? 'en' : 'zh-CN';
    page.classList.toggle('dark', isDark);
    page.dataset.motionPreference = matchMedia('(prefers-reduced-motion: reduce)').matches
      ? 'reduced'
      : 'full';
  }, [given, isDark, spoken]);
  return (
    <div className="shell-root" ref={root}>
      {children}
    </div>
  );
}
