// The working copy of the settings while their dialog is open. Most changes take effect at once; what the host must be told
// waits for "save". Whatever is done reports into the one line of its section.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { ConnectionSettings } from '../../config/contracts/comfy/inference-connection.ts';
import { type FailureValues, failureOf, messageOf } from '../../config/contracts/failure.ts';
import { objectOf, pick } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../backend/local-backend.ts';
import { deriveLegacyMediaRoutes, validateMediaRoutes } from '../model-routes/media-route-rules.ts';
import { yieldToPage } from '../persistence/persistence-registry.ts';
import type { AppearancePreferences } from '../settings/appearance.ts';
import type { AppearanceStore } from '../settings/appearance-store.ts';
import { type ApplicationSettings, isValidApplicationSetting } from '../settings/application-settings.ts';
import { INFERENCE_CONFIGURATION_CHANGED_EVENT } from '../settings/model-catalog-event.ts';
import type { SettingsOpening, SettingsSectionId } from '../settings/settings-sections.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import { confirmDiscarding } from '../ui/notices/alerts.ts';
import { showToast } from '../ui/notices/toasts.ts';

export interface DesktopPreferenceDraft {
  runOnStartup: boolean;
  trayVisible: boolean;
  preventSleep: boolean;
  disableGpu: boolean;
  proxyMode: 'auto' | 'direct' | 'system';
}

export interface SettingsDraft extends ApplicationSettings, AppearancePreferences, DesktopPreferenceDraft {}
export type SettingsKey = keyof SettingsDraft;

/** What a section says of its last action. A text may have places for values. */
export interface Feedback {
  text: string;
  values?: FailureValues;
}

/** Where it is said: a section may have several lines. */
export type FeedbackLine =
  | 'general'
  | 'connection'
  | 'network'
  | 'storage'
  | 'assetCenter'
  | 'agentModels'
  | 'generationModels'
  | 'modelFolders'
  | 'memory';

/** Pending ones wait for "save". */
export type FieldState = 'saving' | 'saved' | 'pending' | 'failed';

/** A form that a section shows in place of its usual body. */
export interface SettingsForm {
  title: string;
  backLabel: string;
  onBack(): void;
}

export interface SettingsState {
  activeCategory: SettingsSectionId;
  mediaKind: string;
  mediaSource: SettingsOpening['mediaSource'];
  languageSource: SettingsOpening['languageSource'];
  draft: SettingsDraft;
  feedback: Partial<Record<FeedbackLine, Feedback>>;
  /** Of what was changed since the dialog opened. */
  fields: Partial<Record<SettingsKey, FieldState>>;
  form: SettingsForm | null;
  isSaving: boolean;
}

/** What the agent remembers of the open project. */
export interface ProjectMemory {
  projectId: string;
  read(): unknown;
  write(entries: readonly object[]): Promise<void>;
}

export interface SettingsCollaborators {
  appearance: AppearanceStore;
  application: SettingsStore<ApplicationSettings>;
  backend(): LocalBackend;
  projectMemory?: ProjectMemory;
  onClose(): void;
}

/** What somebody has begun on a page, and would lose with the dialog. */
export interface UnsavedWork {
  isUnsaved(): boolean;
  /** Part of "save": stores what there is. False keeps the dialog open. */
  save(): Promise<boolean> | boolean;
}

export interface SettingsController {
  readonly state: StoreApi<SettingsState>;
  readonly projectMemory: ProjectMemory | undefined;
  backend(): LocalBackend;
  /** Says so in the dialog when it can't be stored. */
  set<Key extends SettingsKey>(key: Key, value: SettingsDraft[Key]): void;
  /** Fails where the value can't be stored. */
  store<Key extends SettingsKey>(key: Key, value: SettingsDraft[Key]): void;
  /** Changes the working copy alone. */
  patchDraft(patch: Partial<SettingsDraft>): void;
  say(line: FeedbackLine, text: string, values?: FailureValues): void;
  /** With what went wrong as `{reason}`. */
  sayFailure(line: FeedbackLine, text: string, error: unknown): void;
  show(category: SettingsSectionId): void;
  setForm(form: SettingsForm | null): void;
  /** Answers how to take leave of it. */
  lookAfter(work: UnsavedWork): () => void;
  /** Something was chosen or begun since the dialog opened. */
  hasChanges(): boolean;
  saveAll(): Promise<void>;
  /** Asks first where something would be lost. */
  close(): Promise<void>;
  /** The user decides whether what was begun is dropped, or has done so. */
  isAsking(): boolean;
  /** Later answers are for nobody. */
  isOpen(): boolean;
  dispose(): void;
}

const APPEARANCE_KEYS: readonly string[] = ['language', 'theme', 'accentTheme', 'motionPreference'];
const DESKTOP_DEFAULTS: DesktopPreferenceDraft = {
  runOnStartup: false,
  trayVisible: false,
  preventSleep: false,
  disableGpu: false,
  proxyMode: 'auto',
};
const DESKTOP_KEYS = Object.keys(DESKTOP_DEFAULTS) as (keyof DesktopPreferenceDraft)[];
const CONNECTION_KEYS: readonly (keyof ConnectionSettings)[] = [
  ...(['inferenceServiceMode', 'localComfyUrl', 'remoteComfyIp', 'remoteComfyPort'] as const),
  ...(['remoteComfyHttps', 'remoteComfyTokenEnv'] as const),
];
/** What was wished for, the member of the answer that tells whether it was granted, and what is said otherwise. */
const REFUSALS = [
  ['trayVisible', 'trayApplied', '此系统没有可用的托盘，图标未显示。'],
  ['preventSleep', 'preventSleepApplied', '此系统不接受防休眠请求。'],
  ['runOnStartup', 'loginItemApplied', '此系统不支持由 Fabrio 设置开机自启动。'],
] as const;
const TYPED_KEYS: readonly string[] = [
  ...CONNECTION_KEYS,
  'localModelDirectory',
  'projectStorageDirectory',
  'assetCenterDirectory',
];
const isOneOf = <Key extends string>(keys: readonly Key[], key: string): key is Key =>
  (keys as readonly string[]).includes(key);

export function createSettingsController(
  { appearance, application, backend, projectMemory, onClose }: SettingsCollaborators,
  { category = 'general', mediaKind = 'image', mediaSource, languageSource }: SettingsOpening = {},
): SettingsController {
  const state = createStore<SettingsState>(() => ({
    activeCategory: category,
    mediaKind,
    mediaSource,
    languageSource,
    draft: deriveLegacyMediaRoutes({
      ...DESKTOP_DEFAULTS,
      ...application.current(),
      ...appearance.current(),
    }),
    feedback: {},
    fields: {},
    form: null,
    isSaving: false,
  }));
  const touchedPreferences = new Set<keyof DesktopPreferenceDraft>();
  const works = new Set<UnsavedWork>();
  let storedPreferences = DESKTOP_DEFAULTS;
  let isAsking = false;
  let isDropped = false;
  let hasTouched = false;
  let isOpen = true;
  let hostWrites = Promise.resolve();
  /** Whose last write the host has refused. */
  const refused = new Set<'connection' | 'managed-root'>();

  const patchDraft = (patch: Partial<SettingsDraft>) =>
    state.setState(({ draft }) => ({ draft: { ...draft, ...patch } }));
  const mark = (keys: readonly SettingsKey[], field: FieldState) =>
    state.setState(({ fields }) => ({
      fields: { ...fields, ...Object.fromEntries(keys.map((key) => [key, field])) },
    }));
  const say: SettingsController['say'] = (line, text, values) =>
    state.setState(({ feedback }) => ({
      feedback: { ...feedback, [line]: { text, ...(values && { values }) } },
    }));
  const sayFailure: SettingsController['sayFailure'] = (line, text, error) =>
    say(line, text, { reason: failureOf(error) });

  function store<Key extends SettingsKey>(key: Key, value: SettingsDraft[Key]): void {
    const isOfHost = isOneOf(DESKTOP_KEYS, key) || isOneOf(CONNECTION_KEYS, key);
    // First of all: what can't be stored must not look chosen.
    if (isOneOf(APPEARANCE_KEYS, key)) appearance.change({ [key]: value });
    else if (!isOfHost && key !== 'localModelDirectory') application.change({ [key]: value });
    patchDraft({ [key]: value } as Partial<SettingsDraft>);
    hasTouched = true;
    if (isOneOf(DESKTOP_KEYS, key)) touchedPreferences.add(key);
    mark([key], isOneOf(DESKTOP_KEYS, key) ? 'pending' : 'saved');
    if (isOneOf(CONNECTION_KEYS, key)) writeConnection(key);
    if (key === 'comfyuiManagedRoot') writeManagedRoot();
  }

  const set: SettingsController['set'] = (key, value) => {
    try {
      store(key, value);
      say('general', '');
    } catch (error) {
      mark([key], 'failed');
      say('general', '设置保存失败，请重试：{reason}', { reason: messageOf(error) });
    }
  };

  /** One after another, each with what holds by then: the last one wins. */
  function writeToHost(
    what: 'connection' | 'managed-root',
    key: SettingsKey,
    write: () => Promise<unknown>,
    failed: string,
  ): void {
    mark([key], 'saving');
    hostWrites = hostWrites.then(async () => {
      try {
        await write();
        refused.delete(what);
        mark([key], 'saved');
        announceConnection(state.getState().draft);
      } catch (error) {
        refused.add(what);
        mark([key], 'failed');
        if (isOpen) sayFailure('connection', failed, error);
        else showToast(failureOf(error), { tone: 'error' });
      }
    });
  }

  function writeConnection(key: SettingsKey): void {
    const authority = backend();
    if (!authority.offers('comfyConnectionWrite')) {
      mark([key], 'failed');
      say('connection', '当前后端不支持推理服务设置，配置尚未生效。');
      return;
    }
    say('connection', '正在保存推理服务…');
    const writeAndFollow = async () => {
      const stored = await authority.comfyConnectionWrite(pick(state.getState().draft, CONNECTION_KEYS));
      // The host also keeps what is still being filled in, as a port that was emptied.
      const whole = CONNECTION_KEYS.filter((key) => isValidApplicationSetting(key, stored[key]));
      application.change(pick(stored, whole));
      say('connection', '推理服务设置已保存。');
    };
    writeToHost('connection', key, writeAndFollow, '推理服务保存失败：{reason}');
  }

  function writeManagedRoot(): void {
    say('connection', '');
    const write = async () =>
      backend().comfyManagedRootWrite({
        root: state.getState().draft.comfyuiManagedRoot ?? '',
        mustStart: true,
      });
    writeToHost('managed-root', 'comfyuiManagedRoot', write, '运行目录保存失败：{reason}');
  }

  async function readConnection(): Promise<void> {
    const { offers, comfyConnectionRead, comfyManagedRootRead } = backend();
    if (!offers('comfyConnectionRead', 'comfyManagedRootRead')) return;
    try {
      const [connection, managed] = await Promise.all([comfyConnectionRead(), comfyManagedRootRead()]);
      const { fields } = state.getState();
      const root = objectOf(managed).root;
      const untouched = CONNECTION_KEYS.filter((key) => !fields[key]);
      patchDraft({
        ...pick(connection, untouched),
        ...(typeof root === 'string' && !fields.comfyuiManagedRoot && { comfyuiManagedRoot: root }),
      });
    } catch (error) {
      if (isOpen) sayFailure('connection', '推理服务读取失败：{reason}', error);
    }
  }

  async function readPreferences(): Promise<void> {
    try {
      const { offers, desktopPreferenceSettings: read } = backend();
      const stored = offers('desktopPreferenceSettings') ? objectOf(await read()) : {};
      if (!isOpen) return;
      storedPreferences = { ...DESKTOP_DEFAULTS, ...stored };
      const untouched = DESKTOP_KEYS.filter(
        (key) => !touchedPreferences.has(key) && stored[key] !== undefined,
      );
      patchDraft(pick(stored, untouched) as Partial<SettingsDraft>);
    } catch (error) {
      if (isOpen) sayFailure('general', '读取桌面偏好失败：{reason}', error);
    }
  }

  async function savePreferences(): Promise<boolean> {
    const { draft } = state.getState();
    const { offers, saveDesktopPreferenceSettings: save } = backend();
    if (!offers('saveDesktopPreferenceSettings')) {
      const isUsual = DESKTOP_KEYS.every((key) => draft[key] === DESKTOP_DEFAULTS[key]);
      if (!isUsual) {
        say('general', '当前 Web 运行环境不能保存开机自启动、托盘、防休眠或 GPU 偏好。');
      }
      return isUsual;
    }
    if (touchedPreferences.size === 0) return true;
    try {
      const sent = [...touchedPreferences];
      const answer = objectOf(await save(pick(draft, sent)));
      const needsRestart = answer.restartRequired === true && sent.includes('disableGpu');
      // The dialog closes, so its own line would be read by nobody.
      if (needsRestart) showToast('桌面偏好已保存；GPU 加速设置将在重启后生效。');
      const wishes = sent.filter((key) => draft[key]);
      const now = state.getState().draft;
      const kept = sent.filter((key) => now[key] === draft[key]);
      for (const key of kept) touchedPreferences.delete(key);
      mark(kept, 'saved');
      storedPreferences = { ...DESKTOP_DEFAULTS, ...pick(draft, DESKTOP_KEYS) };
      // What was chosen meanwhile is still to be saved.
      return tellApplied(answer, wishes) && savePreferences();
    } catch (error) {
      sayFailure('general', '保存桌面偏好失败：{reason}', error);
      return false;
    }
  }

  /** A wish that the system doesn't grant must not look granted. */
  function tellApplied(answer: Record<string, unknown>, wishes: readonly string[]): boolean {
    const refused = REFUSALS.filter(([key, applied]) => wishes.includes(key) && answer[applied] === false);
    const [first, ...others] = refused.map(([, , text]) => text);
    if (!first) return true;
    say('general', first);
    for (const text of others) showToast(text);
    return false;
  }

  const isAnyUnsaved = (): boolean => {
    const { draft } = state.getState();
    return (
      [...touchedPreferences].some((key) => draft[key] !== storedPreferences[key]) ||
      [...works].some((work) => work.isUnsaved())
    );
  };

  async function close(): Promise<void> {
    if (isAsking) return;
    const isUnsaved = isAnyUnsaved();
    isAsking = isUnsaved;
    const mayClose = !isUnsaved || (await confirmDiscarding());
    isAsking = false;
    // What is dropped isn't taken in any more while the dialog goes.
    isDropped = isUnsaved && mayClose;
    if (mayClose) onClose();
  }

  /** What another window has chosen. Fields that are typed here are left alone. */
  function follow(): void {
    const chosen = Object.entries(application.current()).filter(([key]) => !TYPED_KEYS.includes(key));
    patchDraft({ ...Object.fromEntries(chosen), ...appearance.current() });
  }
  const stops = [application.subscribe(follow), appearance.subscribe(follow)];

  // What is written holds all that the host knows of the connection, so that is read first.
  hostWrites = readConnection();
  void readPreferences();

  return Object.freeze<SettingsController>({
    state,
    projectMemory,
    backend,
    set,
    store,
    patchDraft,
    say,
    sayFailure,
    show: (activeCategory) => state.setState({ activeCategory }),
    setForm: (form) => state.setState({ form }),
    lookAfter(work) {
      works.add(work);
      return () => void works.delete(work);
    },
    hasChanges: () => hasTouched || isAnyUnsaved(),
    async saveAll() {
      if (state.getState().isSaving) return;
      const problems = validateMediaRoutes(state.getState().draft);
      if (problems.length > 0) {
        state.setState({ activeCategory: 'generationModels' });
        say('generationModels', '无法保存：{problems}', { problems: problems.join('、') });
        return;
      }
      state.setState({ isSaving: true });
      try {
        for (const work of works) if (!(await work.save())) return;
        await hostWrites;
        if (refused.size > 0) {
          state.setState({ activeCategory: 'comfyui' });
          return;
        }
        if (!(await savePreferences())) return;
        // Fields take in what was stored before they are asked whether more was typed meanwhile.
        await yieldToPage();
        await close();
      } catch (error) {
        say('general', '设置保存失败，请重试：{reason}', { reason: messageOf(error) });
      } finally {
        state.setState({ isSaving: false });
      }
    },
    close,
    isAsking: () => isAsking || isDropped,
    isOpen: () => isOpen,
    dispose() {
      isOpen = false;
      for (const stop of stops) stop();
    },
  });
}

function announceConnection(detail: SettingsDraft): void {
  window.dispatchEvent(new CustomEvent(INFERENCE_CONFIGURATION_CHANGED_EVENT, { detail }));
}
