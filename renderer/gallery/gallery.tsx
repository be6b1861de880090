/*
 * Puts all the sections on one scrolling page under a toolbar that changes theme, language and
 * accent colour. The toolbar writes each choice to the appearance store and reads it back through
 * a subscription, so it keeps no copy of its own. The sections take no props from here and each
 * holds its own sample state.
 */
import { useSyncExternalStore } from 'react';
import type { AppearancePreferences } from '../settings/appearance.ts';
import type { AppearanceStore } from '../settings/appearance-store.ts';
import { ACCENT_THEMES, THEME_OPTIONS } from '../settings/choices.ts';
import { BrandMark } from '../shell/brand-mark.tsx';
import { SettingsSelect } from '../ui/controls/select.tsx';
import { Tabs } from '../ui/controls/tabs.tsx';
import { AgentPieces } from './agent-pieces.tsx';
import { AgentTurns } from './agent-turns.tsx';
import { CanvasColours } from './canvas-colours.tsx';
import { Chats } from './chats.tsx';
import { Choices } from './choices.tsx';
import { Composers } from './composers.tsx';
import { Controls } from './controls.tsx';
import './gallery.css';
import { Messages } from './messages.tsx';
import { Surfaces } from './surfaces.tsx';

/** Every shared piece in all its states, in the look chosen above. Part of no shipped page. */
export function Gallery({ appearance }: { appearance: AppearanceStore }) {
  // The toolbar stands outside the scrolling part, so it is not carried away with the sections.
  return (
    <div className="gallery">
      <Toolbar appearance={appearance} />
      <main className="gallery-scroll">
        <div className="gallery-sections">
          <Controls />
          <Choices />
          <Composers />
          <Surfaces />
          <Messages />
          <Chats />
          <AgentTurns />
          <AgentPieces />
          <CanvasColours />
        </div>
      </main>
    </div>
  );
}

/**
 * Its labels are fixed text and don't follow the chosen language; the language tabs are named in
 * both languages, so they can be found from either.
 */
function Toolbar({ appearance }: { appearance: AppearanceStore }) {
  // Both functions are handed over without their object, so the store must not rely on this in
  // them. React also needs current to return the same object until something changes, or it would
  // render without end.
  const { theme, language, accentTheme } = useSyncExternalStore(appearance.subscribe, appearance.current);
  // Sends only the field that changed, as a partial update; picking a theme says nothing about
  // language or accent.
  const change = (patch: Partial<AppearancePreferences>) => appearance.change(patch);
  // The controls report plain strings, hence the casts. They hold as long as the items offered are
  // real values of the preference, so an option added to a list here has to exist in its type as
  // well.
  return (
    <header className="gallery-toolbar">
      <BrandMark />
      <Tabs
        label="主题"
        look="segments"
        items={THEME_OPTIONS}
        value={theme}
        onChange={(value) => change({ theme: value as AppearancePreferences['theme'] })}
      />
      <Tabs
        label="语言 / Language"
        look="segments"
        items={[
          { value: 'zh', label: '中文' },
          { value: 'en', label: 'English' },
        ]}
        value={language}
        onChange={(value) => change({ language: value as AppearancePreferences['language'] })}
      />
      <SettingsSelect
        label="主题色"
        value={accentTheme}
        options={ACCENT_THEMES.map(({ id, label }) => ({ value: id, label }))}
        onChange={(value) => change({ accentTheme: value as AppearancePreferences['accentTheme'] })}
      />
    </header>
  );
}
