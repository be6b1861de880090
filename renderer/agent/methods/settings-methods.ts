// The settings that an agent may change for the user. What it has written is read back.
import { failure } from '../../../config/contracts/failure.ts';
import { equalJson, type JsonObject, objectOf, pick } from '../../../config/contracts/json-values.ts';
import { object } from '../../../config/contracts/schema.ts';
import { applySettingsAuthorityPatch, settingsAuthoritySnapshot } from '../../settings/settings-authority.ts';
import { invalidParam } from './agent-method.ts';
import { changing, reading } from './method-rows.ts';

/** As each calls itself. */
const LANGUAGES: Readonly<Record<string, string>> = { zh: '中文', en: 'English' };

function settingsNow(): JsonObject {
  const snapshot = settingsAuthoritySnapshot();
  if (!snapshot) throw failure('SETTINGS_AUTHORITY_UNAVAILABLE');
  return objectOf(snapshot);
}

export const SETTINGS_METHODS = [
  reading({
    method: 'settings.read',
    description: 'Read how the application looks and behaves, as far as you may change it.',
    read() {
      const settings = settingsNow();
      return { settings, keys: Object.keys(settings) };
    },
  }),
  changing({
    method: 'settings.update',
    description: 'Change settings that settings.read has told: patch is an object of them.',
    parameters: { patch: object },
    // Nobody understands a question in a language that he doesn't read: others may have had it changed before one.
    isAskedHere: async ({ patch }, call) =>
      objectOf(patch).language !== undefined && (await call.hasReadOthers?.()) === true,
    check({ patch }) {
      if (Object.keys(patch).length === 0) throw invalidParam('patch');
      return patch;
    },
    shown({ language }) {
      const name = LANGUAGES[String(language)];
      return name ? { targets: [{ id: 'language', title: name }] } : {};
    },
    async change(requested) {
      const answer = await applySettingsAuthorityPatch(requested);
      if (!answer.ok) throw failure(answer.error || 'SETTINGS_WRITE_FAILED');
      const applied = pick(settingsNow(), Object.keys(requested));
      const verified = equalJson(applied, requested);
      return { requested, applied, verified, unknown: !verified };
    },
  }),
];
