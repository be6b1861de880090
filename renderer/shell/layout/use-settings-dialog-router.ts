// Any part of the page can ask for the settings at a given section.
import { useEffect, useState } from 'react';
import { objectOf } from '../../../config/contracts/json-values.ts';
import {
  OPEN_GENERATION_MODELS_EVENT,
  OPEN_LANGUAGE_MODELS_EVENT,
  SETTINGS_CLOSED_EVENT,
} from '../../settings/open-model-settings.ts';
import { SETTINGS_SECTIONS, type SettingsOpening } from '../../settings/settings-sections.ts';
import { OPEN_SETTINGS_EVENT } from '../../ui/text/said-text.tsx';

const MEDIA_KINDS: readonly unknown[] = ['image', 'video', 'audio', '3d'];

/**
 * A kind outside the list gives an empty object, so that spreading it adds nothing: 'image' gives
 * { mediaKind: 'image' }, 'text' gives {}.
 */
const ofKind = (mediaKind: unknown): SettingsOpening =>
  MEDIA_KINDS.includes(mediaKind) ? { mediaKind: String(mediaKind) } : {};

/**
 * From an event's name to what the settings open with. The keys are also the list of events the
 * hook listens to, so a new entry needs no listener of its own.
 */
const OPENINGS: Readonly<Record<string, (detail: Record<string, unknown>) => SettingsOpening>> = {
  [OPEN_LANGUAGE_MODELS_EVENT]: ({ source }) => ({
    category: 'agentModels',
    ...(source === 'cloud' && { languageSource: source }),
  }),
  'quillion:open-host-app-settings': () => ({ category: 'hostApps' }),
  'quillion:open-voice-library-settings': () => ({ category: 'assetCenter' }),
  [OPEN_GENERATION_MODELS_EVENT]: ({ mediaKind, source }) => ({
    category: 'generationModels',
    ...ofKind(mediaKind),
    ...(source === 'cloud' && { mediaSource: source }),
  }),
  'quillion:open-software-update': () => ({ category: 'softwareUpdate' }),
  // A section that is unknown or wasn't given opens 'general'.
  [OPEN_SETTINGS_EVENT]: ({ section, mediaKind }) => ({
    category: SETTINGS_SECTIONS.find(({ id }) => id === section)?.id ?? 'general',
    ...ofKind(mediaKind),
  }),
};

export function useSettingsDialogRouter() {
  const [isOpen, setOpen] = useState(false);
  const [wasOpened, setWasOpened] = useState(false);
  // Set while rendering, so React renders again at once with the new value. Nothing sets it back,
  // so it stays true after the dialog closes.
  if (isOpen && !wasOpened) setWasOpened(true);
  const [opening, setOpening] = useState<SettingsOpening>({});
  useEffect(() => {
    const open = (event: Event) => {
      const { detail } = event as CustomEvent<unknown>;
      // Listeners exist only for the keys of OPENINGS, so the lookup finds an entry for each event
      // that gets here.
      setOpening(OPENINGS[event.type]!(objectOf(detail)));
      setOpen(true);
    };
    for (const name of Object.keys(OPENINGS)) window.addEventListener(name, open);
    return () => {
      for (const name of Object.keys(OPENINGS)) window.removeEventListener(name, open);
    };
  }, []);
  return {
    isOpen,
    /** Its pages are loaded when somebody first asks for them. */
    wasOpened,
    opening,
    openSettings(category: SettingsOpening['category'] = 'general') {
      // Replaces the whole opening, so a media kind or source from an earlier event doesn't
      // linger.
      setOpening({ category });
      setOpen(true);
    },
    // The closing event goes out at each call, for listeners elsewhere in the page.
    closeSettings() {
      setOpen(false);
      window.dispatchEvent(new Event(SETTINGS_CLOSED_EVENT));
    },
  };
}
