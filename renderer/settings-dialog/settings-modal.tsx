/*
 * Shows the settings dialog and connects it to one controller per opening. The controller holds
 * the active section, the form and the saving state; the component reads them from its store and
 * sends clicks back as calls. Section bodies come in as props and reach the controller through
 * `SettingsProvider`. Escape, the scrim and both close buttons share one path, so unsaved work is
 * asked about whichever is used.
 */
import { X } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { objectOf } from '../../config/contracts/json-values.ts';
import { useTranslate } from '../i18n/language.tsx';
import {
  SETTINGS_SECTIONS,
  type SettingsOpening,
  type SettingsSectionId,
} from '../settings/settings-sections.ts';
import { Button } from '../ui/controls/button.tsx';
import { Icon } from '../ui/controls/icon.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useFocusTrap, useInitialFocus, useRestoreFocus, useSurface } from '../ui/surfaces/focus.ts';
import { usePresence } from '../ui/surfaces/presence.ts';
import { Scrim } from '../ui/surfaces/scrim.tsx';
import { OPEN_SETTINGS_EVENT } from '../ui/text/said-text.tsx';
import {
  createSettingsController,
  type SettingsCollaborators,
  type SettingsController,
} from './settings-controller.ts';
import './settings-modal.css';
import { SettingsFeedback, SettingsProvider } from './settings-context.tsx';

export interface SettingsModalProps extends SettingsCollaborators, SettingsOpening {
  open: boolean;
  /** The body of each section. */
  sections: Readonly<Record<SettingsSectionId, ReactNode>>;
}

/** Every setting of the application, a page for each subject. */
export function SettingsModal({ open, ...props }: SettingsModalProps) {
  // `present` can outlast `open` while the dialog fades, which keeps the same controller alive.
  // Once it is false, `OpenSettings` unmounts, and the next opening starts with a new working
  // copy.
  const { present, phase } = usePresence(open);
  if (!present) return null;
  return <OpenSettings {...props} isShown={open} phase={phase} />;
}

type OpenSettingsProps = Omit<SettingsModalProps, 'open'> & {
  /**
   * False while the dialog is still mounted but on its way out.
   */
  isShown: boolean;
  phase: ReturnType<typeof usePresence>['phase'];
};

function OpenSettings({ isShown, phase, sections, ...own }: OpenSettingsProps) {
  const t = useTranslate();
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  // The initializer runs for the first render alone, since creating a controller subscribes to the
  // stores and starts reading from the host. Props that change later, `onClose` among them, don't
  // reach it. `own` is passed twice because it holds both the collaborators and the opening.
  const [controller] = useState(() => createSettingsController(own, own));
  // `dispose` is returned as the cleanup, so it runs on unmount. From then on the stores are no
  // longer followed, and a host write that fails late is told in a toast instead of the dialog.
  useEffect(() => controller.dispose, [controller]);
  useEffect(() => {
    // Something that stands over this dialog may lead to another page of it.
    const follow = (event: Event) => {
      const { section } = objectOf((event as CustomEvent<unknown>).detail);
      // The event's detail may have any shape, so only the id of a known section changes the page;
      // anything else is ignored.
      const meant = SETTINGS_SECTIONS.find(({ id: each }) => each === section);
      if (meant) controller.show(meant.id);
    };
    window.addEventListener(OPEN_SETTINGS_EVENT, follow);
    return () => window.removeEventListener(OPEN_SETTINGS_EVENT, follow);
  }, [controller]);
  // These hooks follow `isShown` rather than the mount, as the dialog stays mounted while it
  // fades.
  useRestoreFocus(isShown);
  useFocusTrap(isShown, panel);
  // Doesn't close by itself: the controller may ask first, and `open` changes only if the owner
  // acts on `onClose`.
  const close = () => void controller.close();
  useSurface(isShown, { onEscape: close });
  // Each selector picks one member, so typing that changes just the draft doesn't render the whole
  // dialog again.
  const active = useStore(controller.state, ({ activeCategory }) => activeCategory);
  const isSaving = useStore(controller.state, (state) => state.isSaving);
  const form = useStore(controller.state, (state) => state.form);
  // Enables "save", and stays true after a field has been stored by itself.
  const hasChanges = useHasChanges(controller, panel);
  const body = useRef<HTMLDivElement>(null);
  // A form replaces the section's body without a change of section, so `key={active}` doesn't
  // remount it and focus has to be moved separately.
  useInitialFocus(form !== null, body);
  // Falls back to the general title if no section has the active id. An open form's title goes
  // before either.
  const title = SETTINGS_SECTIONS.find((section) => section.id === active)?.label ?? '常规';
  return (
    <SettingsProvider value={controller}>
      <Scrim open={isShown} phase={phase} onPressBeside={close}>
        <div
          ref={panel}
          className="ui-dialog settings-dialog"
          role="dialog"
          aria-modal="true"
          aria-labelledby={`${id}-title`}
          tabIndex={-1}
          data-action-ui-id="settings.settings-modal.root"
        >
          <nav className="settings-sections" aria-label={t('设置')}>
            <h2>{t('设置')}</h2>
            {SETTINGS_SECTIONS.map((section) => (
              <button
                key={section.id}
                type="button"
                className="settings-section"
                aria-current={section.id === active ? 'page' : undefined}
                data-initial-focus={section.id === active ? '' : undefined}
                data-action-ui-id={`settings-${section.id}`}
                onClick={() => controller.show(section.id)}
              >
                <Icon icon={section.icon} />
                <span>{t(section.label)}</span>
              </button>
            ))}
          </nav>
          <div className="settings-page">
            <header className="settings-header">
              {form && (
                <Button size="s" onClick={form.onBack}>
                  {t(form.backLabel)}
                </Button>
              )}
              <h2 id={`${id}-title`}>{t(form?.title ?? title)}</h2>
              <IconButton icon={X} label="关闭设置" actionId="settings.close" onClick={close} />
            </header>
            <SettingsFeedback line="general" />
            <div key={active} ref={body} className="settings-body">
              {sections[active]}
            </div>
            <footer className="settings-footer">
              <Button actionId="settings.cancel" onClick={close}>
                {t('关闭')}
              </Button>
              {/* A form has its own way to save. */}
              {!form && (
                <Button
                  look="primary"
                  busy={isSaving}
                  disabled={!hasChanges}
                  actionId="settings.save"
                  onClick={() => void controller.saveAll()}
                >
                  {t('保存设置')}
                </Button>
              )}
            </footer>
          </div>
        </div>
      </Scrim>
    </SettingsProvider>
  );
}

/**
 * Whether there was anything to save since the dialog opened. Most of it is stored when its field is left, and that must not
 * take "save" from under the pointer.
 */
function useHasChanges(controller: SettingsController, panel: RefObject<HTMLElement | null>): boolean {
  const [hasChanges, setHasChanges] = useState(false);
  useEffect(() => {
    const place = panel.current;
    // Once there are changes, the effect runs again, its cleanup removes the listeners and none
    // are added. That is what keeps the button enabled.
    if (hasChanges || !place) return undefined;
    const look = () => setHasChanges(controller.hasChanges());
    // Fields take in what was typed or pressed first.
    const lookSoon = () => void setTimeout(look);
    // Catches changes to the store that come without a click or typing in the dialog.
    const release = controller.state.subscribe(lookSoon);
    // Work registered through `lookAfter` may keep its text outside the store, so the events that
    // bubble up to the panel are needed too.
    for (const name of ['input', 'click']) place.addEventListener(name, lookSoon);
    return () => {
      release();
      for (const name of ['input', 'click']) place.removeEventListener(name, lookSoon);
    };
  }, [controller, panel, hasChanges]);
  return hasChanges;
}
