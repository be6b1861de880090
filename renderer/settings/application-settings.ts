/*
 * Keeps the application's settings as one JSON record in storage, checked key by key against a
 * table of rules from which the types and the key list also follow. Reading lays the valid stored
 * values over a base and takes media routes from their authority. Writing either replaces the
 * record or changes only the keys of a patch, and carries along old routes until
 * `migrateStoredMediaRoutes` has handed them over.
 */
import type { DispatchBudgetPolicy } from '../../config/contracts/agents/run-request.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isMediaRouteMap, type MediaRouteMap } from '../../config/contracts/models/media-routes.ts';
import { isPlainObject as isRecord } from '../../config/contracts/values/plain-json.ts';
import mediaKinds from '../../config/media-kinds.json' with { type: 'json' };

export const DEFAULT_AUTO_SAVE_INTERVAL_MINUTES = 1;
export const MAX_AUTO_SAVE_INTERVAL_MINUTES = 1440;

/** For one task. */
export const MAX_REQUESTS = 1000;

const STORAGE_KEY = 'fabrio:application-settings:v1';

export type MediaToolbarPreferences = Record<string, { pinned: string[]; showNames: boolean }>;

/** Who keeps the routes now. */
export interface MediaRoutesAuthority {
  selection(): MediaRouteMap | undefined;
  /** Takes routes over from an older place; true when they are stored. */
  migrate(routes: MediaRouteMap): Promise<boolean>;
}

/**
 * Being a type guard, a rule gives both the check at run time and the type that `Stored` infers.
 */
type Rule<Value> = (value: unknown) => value is Value;
type SettingsStorage = Pick<Storage, 'getItem' | 'setItem'>;

const text = (value: unknown): value is string => typeof value === 'string';
const flag = (value: unknown): value is boolean => typeof value === 'boolean';
/**
 * Both bounds are included. Strings, NaN and fractions such as 2.5 fail the integer test.
 */
const wholeNumber =
  (least: number, most = Number.MAX_SAFE_INTEGER): Rule<number> =>
  (value): value is number =>
    Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;
const oneOf =
  <Value extends string>(...values: Value[]): Rule<Value> =>
  (value): value is Value =>
    values.includes(value as Value);

/** A setting is declared here, and nowhere else. */
const RULES = {
  localComfyUrl: text,
  inferenceServiceMode: oneOf('local-comfyui', 'local-adapter', 'remote-comfyui'),
  remoteComfyIp: text,
  remoteComfyPort: wholeNumber(1, 65535),
  remoteComfyHttps: flag,
  remoteComfyTokenEnv: text,
  comfyLaunchArgs: text,
  comfyuiManagedRoot: text,
  localModelDirectory: text,
  selectedLocalModel: text,
  inferenceEnabled: flag,
  expandReasoningByDefault: flag,
  showReasoningStream: flag,
  contextLengthOverride: wholeNumber(0),
  maxOutputTokens: wholeNumber(0),
  reasoningEffort: text,
  agentProvider: text,
  cloudLlmModel: text,
  mediaToolbarPreferences: isMediaToolbarPreferences,
  autoSave: flag,
  autoSaveDirectory: text,
  autoSaveIntervalMinutes: wholeNumber(1, MAX_AUTO_SAVE_INTERVAL_MINUTES),
  islandLayout: flag,
  completionNotifications: flag,
  completionSoundEnabled: flag,
  projectStorageDirectory: text,
  assetCenterDirectory: text,
  loadUserMemory: flag,
  autoMemoryFeedback: flag,
  memoryCompactionEnabled: flag,
  autoSkillCrystallization: flag,
  /** What one task may ask of a model at most; absent without a limit. */
  agentDispatchBudgetPolicy: (value: unknown): value is DispatchBudgetPolicy =>
    isRecord(value) && wholeNumber(1, MAX_REQUESTS)(value.providerHttp),
};

type StoredKey = keyof typeof RULES;
type Stored = { [Key in StoredKey]?: (typeof RULES)[Key] extends Rule<infer Value> ? Value : never };

/** Settings of this installation. Readers take an absent completion setting as on. */
export type ApplicationSettings = Stored & {
  /** Owned by the route store; read through here, never written. */
  mediaRoutes?: MediaRouteMap;
};

export const APPLICATION_SETTINGS_KEYS = Object.keys(RULES) as readonly StoredKey[];

/**
 * Routes have no rule in the table, which keeps them out of `APPLICATION_SETTINGS_KEYS` and so out
 * of ordinary reads and writes. The own-property test keeps inherited names such as 'toString'
 * from being called as rules.
 */
export function isValidApplicationSetting(key: string, value: unknown): boolean {
  if (key === 'mediaRoutes') return isMediaRouteMap(value, mediaKinds.media);
  return Object.hasOwn(RULES, key) && RULES[key as StoredKey](value);
}

/**
 * An invalid interval is replaced, not clamped: 1441 becomes 1, not 1440. Both auto-save keys are
 * set in the result even when the input lacks them.
 */
export function normalizeAutoSaveSettings(settings: ApplicationSettings): ApplicationSettings {
  const { autoSaveDirectory, autoSaveIntervalMinutes } = settings;
  return {
    ...settings,
    autoSaveDirectory: typeof autoSaveDirectory === 'string' ? autoSaveDirectory.trim() : '',
    autoSaveIntervalMinutes: RULES.autoSaveIntervalMinutes(autoSaveIntervalMinutes)
      ? autoSaveIntervalMinutes
      : DEFAULT_AUTO_SAVE_INTERVAL_MINUTES,
  };
}

export type ApplicationSettingsAccess = {
  readApplicationSettings: (base: ApplicationSettings, storage?: SettingsStorage) => ApplicationSettings;
  writeApplicationSettings: (
    settings: ApplicationSettings,
    storage?: SettingsStorage,
    patch?: ApplicationSettings,
  ) => void;
  migrateStoredMediaRoutes: () => Promise<void>;
};

/** Reads and writes the stored record. Media routes once lived in it and are handed to their own store. */
export function createApplicationSettings(
  mediaRoutes: MediaRoutesAuthority,
  pageStorage: () => SettingsStorage | undefined = () => globalThis.window?.localStorage,
): ApplicationSettingsAccess {
  return Object.freeze({
    readApplicationSettings(base, storage = pageStorage()) {
      const routes = mediaRoutes.selection();
      // Later spreads win: stored values over the base, and the authority's routes over any in the
      // base.
      return normalizeAutoSaveSettings({
        ...base,
        ...validSettings(readStored(storage)),
        ...(routes ? { mediaRoutes: routes } : {}),
      });
    },

    writeApplicationSettings(settings, storage = pageStorage(), patch) {
      if (!storage) return;
      // Normalising comes before the check, so a bad interval is stored as 1, whereas a bad port
      // such as 70000 makes the write throw.
      const next = normalizeAutoSaveSettings({ ...settings, ...patch });
      const stored = readStored(storage);
      // A patch starts from what is stored, less any invalid values; a full write starts empty, so
      // settings it doesn't name disappear.
      const record: Record<string, unknown> = patch ? validSettings(stored) : {};
      // A write must not lose routes that still wait to be handed over.
      if (isValidApplicationSetting('mediaRoutes', stored.mediaRoutes)) {
        record.mediaRoutes = stored.mediaRoutes;
      }
      for (const key of APPLICATION_SETTINGS_KEYS) {
        // The test is for presence, not value: `{ agentProvider: undefined }` gets past it and
        // deletes the key below.
        if (patch && !Object.hasOwn(patch, key)) continue;
        const value = next[key];
        if (value === undefined) delete record[key];
        else if (isValidApplicationSetting(key, value)) record[key] = value;
        else throw failure('application_setting_invalid', { key });
      }
      // Storage is touched only after every key has passed, so a refused value leaves the old
      // record whole.
      storage.setItem(STORAGE_KEY, JSON.stringify(record));
    },

    async migrateStoredMediaRoutes() {
      try {
        const storage = pageStorage();
        const routes = readStored(storage).mediaRoutes;
        if (!storage || !isMediaRouteMap(routes, mediaKinds.media)) return;
        // The routes leave the record only once the authority reports them stored; on false they
        // stay for another attempt.
        if (!(await mediaRoutes.migrate(routes))) return;
        // The record is read again because a write may have happened during the wait; saving the
        // earlier copy would undo it.
        const { mediaRoutes: _moved, ...rest } = readStored(storage);
        storage.setItem(STORAGE_KEY, JSON.stringify(rest));
      } catch {
        // The routes stay stored; a later start hands them over.
      }
    },
  });
}

/**
 * Absent, unreadable or non-object records, such as '[1]', all count as empty, so callers needn't
 * handle a failure.
 */
function readStored(storage: SettingsStorage | undefined): Record<string, unknown> {
  try {
    const record: unknown = JSON.parse(storage?.getItem(STORAGE_KEY) ?? '{}');
    return isRecord(record) ? record : {};
  } catch {
    return {};
  }
}

/**
 * Drops unknown keys and invalid values without a word, the stored routes among them.
 */
function validSettings(stored: Record<string, unknown>): ApplicationSettings {
  return Object.fromEntries(
    APPLICATION_SETTINGS_KEYS.filter(
      (key) => Object.hasOwn(stored, key) && isValidApplicationSetting(key, stored[key]),
    ).map((key) => [key, stored[key]]),
  );
}

/**
 * Exactly two keys, with both `pinned` and `showNames` checked, leaves no room for a third. An
 * empty record passes, but an unknown kind of media fails the whole value.
 */
function isMediaToolbarPreferences(value: unknown): value is MediaToolbarPreferences {
  return (
    isRecord(value) &&
    Object.entries(value).every(
      ([kind, choice]) =>
        mediaKinds.media.includes(kind) &&
        isRecord(choice) &&
        Object.keys(choice).length === 2 &&
        Array.isArray(choice.pinned) &&
        choice.pinned.every(text) &&
        flag(choice.showNames),
    )
  );
}
