import { createContext, useContext, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { useTranslate } from '../i18n/language.tsx';
import { feedbackRole } from './feedback-role.ts';
import type { FeedbackLine, SettingsController, SettingsDraft, UnsavedWork } from './settings-controller.ts';

const Settings = createContext<SettingsController | null>(null);
export const SettingsProvider = Settings.Provider;

export function useSettings(): SettingsController {
  const controller = useContext(Settings);
  if (!controller) throw new Error('The settings are not open');
  return controller;
}

const services = new WeakMap<SettingsController, Map<unknown, unknown>>();

/** What a section works with, as long as the settings are open: whoever looks at another page finds it as it was. */
export function useSettingsService<Service>(create: (settings: SettingsController) => Service): Service {
  const settings = useSettings();
  const own = services.get(settings) ?? new Map<unknown, unknown>();
  services.set(settings, own);
  if (!own.has(create)) own.set(create, create(settings));
  return own.get(create) as Service;
}

export const useSettingsDraft = (): SettingsDraft => useStore(useSettings().state, ({ draft }) => draft);

/**
 * For what a field holds until it is left; it goes with the page. Answers what to do when the field is left: the question
 * whether to drop it takes the focus as well.
 */
export function useUnsavedWork(work: UnsavedWork): () => void {
  const { lookAfter, isAsking } = useSettings();
  const newest = useRef(work);
  newest.current = work;
  useEffect(
    () => lookAfter({ isUnsaved: () => newest.current.isUnsaved(), save: () => newest.current.save() }),
    [lookAfter],
  );
  return () => {
    if (!isAsking()) void newest.current.save();
  };
}

/** What a section says of its last action. */
export function SettingsFeedback({ line }: { line: FeedbackLine }) {
  const t = useTranslate();
  const feedback = useStore(useSettings().state, (state) => state.feedback[line]);
  const place = useRef<HTMLParagraphElement>(null);
  // A long form may have it out of sight while "save" stands below.
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever something is said
  useEffect(() => void place.current?.scrollIntoView({ block: 'nearest' }), [feedback]);
  if (!feedback?.text) return null;
  const text = t(feedback.text, feedback.values);
  return (
    <p ref={place} className="settings-feedback" role={feedbackRole(feedback.text)}>
      {text}
    </p>
  );
}

/** Puts the title of a form above it, with a way back. */
export function useSettingsForm(title: string | undefined, backLabel: string, onBack: () => void): void {
  const { setForm } = useSettings();
  useEffect(() => {
    if (!title) return;
    setForm({ title, backLabel, onBack });
    return () => setForm(null);
  }, [setForm, title, backLabel, onBack]);
}
