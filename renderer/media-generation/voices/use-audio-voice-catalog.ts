/*
 * Keeps the list of voices that a card shows for its audio model, and loads it anew when the
 * model, the voice path or the library changes. One effect listens to window events, drops cached
 * catalogs and raises a version; another depends on that version and loads the catalog. The status
 * of a model adaptation arrives separately and can cover what was loaded, so the view is put
 * together at each render from both. A catalog that can't be read or declares too little leads to
 * a request for adaptation. Results carry a key of model and path, so that one model never shows
 * the voices of another.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import {
  type AudioVoiceCatalog,
  NATIVE_SPEECH,
  NATIVE_VOICE_MODELS,
} from '../../../config/contracts/media/audio-voice-catalog.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { modelCatalogStoreFor } from '../../model-routes/catalog/model-catalog.ts';
import { MODEL_CHANGE_EVENTS } from '../../model-routes/catalog/model-catalog-store.ts';
import {
  dropVoiceCatalog,
  dropVoiceCatalogs,
  knownVoiceCatalog,
  loadAudioVoiceCatalog,
  placeholderVoiceCatalog,
} from '../../model-routes/catalog/voice-catalogs.ts';
import {
  ADAPTATION_OFFERED,
  isAboutModel,
  type ModelAutoAdaptationStatus,
  onModelAdaptationStatus,
  requestModelAdaptation,
} from '../../model-routes/model-adaptation.ts';
import { VOICE_CATALOG_CHANGED_EVENT } from '../../voices/library/cached-library.ts';
import {
  dependsOnVoiceLibrary,
  isVoicePack,
  isVoiceWeight,
  type VoiceCatalogView,
} from '../../voices/voice-catalog-view.ts';

/**
 * What a card needs to draw the list and its buttons. `adaptationMessage` is there while an
 * adaptation runs, waits or has failed; `retryAdaptation` is missing while it runs.
 */
export interface VoiceCatalogState {
  readonly catalog: VoiceCatalogView;
  /** The program that speaks can be started from here. */
  readonly canStartRuntime: boolean;
  readonly adaptationPending: boolean;
  readonly adaptationMessage?: string;
  /** Only where another attempt makes sense. */
  readonly retryAdaptation?: () => void;
  refresh(): void;
  startRuntime(): void;
}

/**
 * Codes which say that a catalog tells nothing about the model's voices, so that an adaptation may
 * help even where no adapter is named.
 */
const UNDECLARED = ['AUDIO_VOICE_CATALOG_UNDECLARED', 'AUDIO_MODEL_RUNTIME_UNAVAILABLE'];
/**
 * `waiting-input` counts as under way, so the card shows loading, yet it also offers another
 * attempt.
 */
const UNDER_WAY: readonly string[] = ['running', 'waiting-input'];
const FAILED: readonly string[] = ['failed', 'blocked'];

/** However many cards hear one change, it empties the cache once. */
const seenChanges = new WeakSet<Event>();

/** What the model of an audio node can speak with, as long as a card shows it. */
export function useAudioVoiceCatalog(
  modelId: string,
  voicePath = '',
  initial?: AudioVoiceCatalog,
): VoiceCatalogState {
  const backend = getLocalBackend();
  // Only a voice weight, or a voice pack for the native model, brings a catalog of its own. Any
  // other path, such as a plain recording, is dropped, so choosing one doesn't load the catalog
  // again.
  const isOwnVoice = isVoiceWeight(voicePath) || (isVoicePack(voicePath) && modelId === NATIVE_SPEECH);
  const path = isOwnVoice ? voicePath : undefined;
  // A catalog handed in by the caller spares the loading, but only if it is ready, belongs to this
  // model and no voice of its own is chosen.
  const given = !path && initial?.modelId === modelId && initial.status === 'ready' ? initial : undefined;
  // A missing path is written as null: model `m` without a path gives `["m",null]`. JSON keeps the
  // two parts apart whatever characters they contain.
  const key = JSON.stringify([modelId, path]);
  // Each change makes a new object, which is what runs the loading effect again. `start` holds the
  // model whose program is to be started, not a plain flag.
  const [version, setVersion] = useState<{ count: number; start?: string }>({ count: 0 });
  const [loaded, setLoaded] = useState<{ key: string; catalog: VoiceCatalogView }>();
  const [adaptation, setAdaptation] = useState<ModelAutoAdaptationStatus>();
  const request = useMemo(
    () => ({ modelId, kind: 'audio', providerId: 'local-adapter' }) as const,
    [modelId],
  );
  // Every card hears the status of every adaptation; one about another model is ignored here.
  const told = adaptation && isAboutModel(adaptation, request) ? adaptation : undefined;
  const isAdaptable =
    modelId !== '' && !NATIVE_VOICE_MODELS.includes(modelId) && !modelId.startsWith('workflow:');
  const bump = (start?: string) => setVersion(({ count }) => ({ count: count + 1, start }));

  useEffect(() => onModelAdaptationStatus(setAdaptation), []);

  // The listeners below are added once and would otherwise keep the model and path of the first
  // render. The ref gives them those of the latest one.
  const latest = useRef({ modelId, path });
  latest.current = { modelId, path };
  useEffect(() => {
    const onModelChange = (event: Event) => {
      const current = getLocalBackend();
      // The first card to hear the event empties the cache. The others must not, or they would
      // throw away what the first has begun to load; they still raise their version below.
      if (current && !seenChanges.has(event)) dropVoiceCatalogs(current);
      seenChanges.add(event);
      setVersion(({ count }) => ({ count: count + 1 }));
    };
    const onVoiceChange = () => {
      const { modelId: model, path: voice = '' } = latest.current;
      const current = getLocalBackend();
      // A change in the voice library matters only to catalogs that contain it, so the other cards
      // load nothing.
      if (!current || !dependsOnVoiceLibrary(model, voice)) return;
      dropVoiceCatalog(current, model, voice);
      setVersion(({ count }) => ({ count: count + 1 }));
    };
    for (const name of MODEL_CHANGE_EVENTS) window.addEventListener(name, onModelChange);
    window.addEventListener(VOICE_CATALOG_CHANGED_EVENT, onVoiceChange);
    return () => {
      for (const name of MODEL_CHANGE_EVENTS) window.removeEventListener(name, onModelChange);
      window.removeEventListener(VOICE_CATALOG_CHANGED_EVENT, onVoiceChange);
    };
  }, []);

  useEffect(() => {
    // Compared with the model, so that a start asked for one model doesn't start the program after
    // the card has moved to another. Starting also overrides a given catalog, which would
    // otherwise end the effect here.
    const isStarting = version.start === modelId;
    if (!modelId || (given && !isStarting)) return undefined;
    // Set to false by the cleanup. An answer that arrives after the model changed or the card
    // closed is then dropped, and asks for no adaptation either.
    let isCurrent = true;
    const load = async () => {
      try {
        const options = { voicePath: path, ensureRuntime: isStarting };
        const catalog = await loadAudioVoiceCatalog(backend, modelId, options);
        if (!isCurrent) return;
        setLoaded({ key, catalog });
        if (isAdaptable && isUndeclared(catalog)) {
          requestModelAdaptation({ ...request, reason: 'metadata-missing' });
        }
      } catch {
        if (!isCurrent) return;
        const message = '无法读取当前模型的音色目录，请刷新后重试。';
        setLoaded({ key, catalog: placeholderVoiceCatalog(modelId, message) });
        // The failure may come from a model that has been removed, so an adaptation is requested
        // only for one that the model catalog still lists.
        const isListed = modelCatalogStoreFor(backend)
          .read()
          .models.some(({ id }) => id === modelId);
        if (isListed) requestModelAdaptation({ ...request, reason: 'metadata-failed' });
      }
    };
    void load();
    return () => {
      isCurrent = false;
    };
  }, [backend, modelId, path, key, given, version, isAdaptable, request]);

  // The order decides: no model, an adaptation under way, a failed one, the loaded or given
  // catalog, the cached one, and last the loading state.
  const shown = (): VoiceCatalogView => {
    if (!modelId) return placeholderVoiceCatalog('', '请先选择音频模型。');
    const loading = (message: string, code?: string): VoiceCatalogView => ({
      ...placeholderVoiceCatalog(modelId, message, code),
      status: 'loading',
    });
    if (told && UNDER_WAY.includes(told.status)) return loading(told.message, told.code);
    // A result under another key is passed over until the new one arrives. On a refresh the key
    // stays the same, so the old list remains visible meanwhile.
    const found = given ?? (loaded?.key === key ? loaded.catalog : undefined);
    // What an agent could do for a model that speaks already is no reason to keep it silent.
    const isOnlyOffered = told?.code === ADAPTATION_OFFERED && found?.status === 'ready';
    if (told && FAILED.includes(told.status) && !isOnlyOffered) {
      return placeholderVoiceCatalog(modelId, told.message, told.code);
    }
    if (found) return found;
    return knownVoiceCatalog(backend, modelId, path) ?? loading('');
  };
  const retry = () => void requestModelAdaptation({ ...request, reason: 'metadata-missing', retry: true });
  const isPending = told !== undefined && UNDER_WAY.includes(told.status);
  const hasFailed = told !== undefined && FAILED.includes(told.status);
  return {
    catalog: shown(),
    canStartRuntime: modelId === NATIVE_SPEECH,
    adaptationPending: isPending,
    ...((isPending || hasFailed) && { adaptationMessage: told.message }),
    ...((hasFailed || told?.status === 'waiting-input') && { retryAdaptation: retry }),
    // The cache has to be dropped before the version is raised, or the effect could be answered
    // from it. After a failed adaptation this also asks for another attempt, since the failure
    // would still cover a newly loaded list.
    refresh() {
      if (backend) dropVoiceCatalog(backend, modelId, path);
      if (hasFailed) retry();
      bump();
    },
    startRuntime: () => bump(modelId),
  };
}

/** Whoever adapts models may find out what it can. */
function isUndeclared({ source, adapterId, code, capabilities }: VoiceCatalogView): boolean {
  // A catalog from the provider's protocol, or from runtime metadata with capabilities, is taken
  // as complete. Beyond that, an adapter id or one of the known codes is enough to call it
  // undeclared.
  if (source === 'provider-protocol' || (source === 'runtime-metadata' && capabilities)) return false;
  return adapterId !== undefined || UNDECLARED.includes(code ?? '');
}
