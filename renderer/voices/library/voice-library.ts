/*
 * The voices that the user has collected. The library itself lies with the back end; this is what the page does with it:
 * it keeps the newest list, and has every recording written down before a model imitates it, one after the other.
 */
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import { equalJson, isObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type {
  VoiceFileEntry,
  VoiceLibraryEntry,
  VoiceLibrarySnapshot,
  VoiceLibraryUpdate,
  VoiceRecording,
  VoiceRecordingSaved,
} from '../../../config/contracts/media/voice-library.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { isOptionOfPath } from '../voice-options.ts';
import {
  announceVoiceChange,
  backUpLegacyVoices,
  readCachedVoiceLibrary,
  writeCachedVoiceLibrary,
} from './cached-library.ts';
import {
  isProvenText,
  isRecordingEntry,
  isVerifiedVoiceReference,
  requestVoiceReferenceTranscription,
  type VerifiedVoice,
} from './voice-proof.ts';

/**
 * Both maps go by `keyOf`: the running work of a voice, and the message of its last failure.
 */
interface Preparations {
  readonly pending: Map<string, Promise<VoiceLibraryEntry>>;
  readonly failures: Map<string, string>;
}

const preparations = new WeakMap<object, Preparations>();
let connected: LocalBackend;
/** Answers come back in the order of their questions, so that none overtakes a newer one. */
let section: Promise<unknown> = Promise.resolve();
/** Models that listen are large: one recording after the other. */
let listening: Promise<unknown> = Promise.resolve();

/**
 * Runs `work` after all earlier work has ended. The caller gets the failure through `done`, while
 * the chain swallows it, so one failure does not block what follows. Never await `inSection` from
 * inside `work`: the inner call would wait for the outer one, which waits for it.
 */
function inSection<Result>(work: () => Promise<Result>): Promise<Result> {
  const done = section.then(work);
  section = done.catch(() => {});
  return done;
}

/**
 * Hands back the snapshot as it came, even if the cache refuses it for being older than its own.
 */
function keep<Snapshot extends VoiceLibrarySnapshot>(snapshot: Snapshot): Snapshot {
  writeCachedVoiceLibrary(snapshot);
  return snapshot;
}

/**
 * The words are part of the key, so an entry with changed text counts as new, and an earlier
 * failure no longer applies to it.
 */
const keyOf = ({ id, filePath, referenceText = '' }: VoiceLibraryEntry): string =>
  JSON.stringify([id, filePath, referenceText]);

function preparationsOf(backend: object): Preparations {
  const found = preparations.get(backend) ?? { pending: new Map(), failures: new Map() };
  preparations.set(backend, found);
  return found;
}

/**
 * Call it within `inSection`: two calls at once could both find the old list and import it twice.
 */
async function connect(prepareExisting = false): Promise<LocalBackend> {
  const library = getLocalBackend();
  if (!library.offers('voiceLibraryList', 'voiceLibraryUpdate')) throw failure('voice_library_unconnected');
  if (connected === library) return library;
  const { entries, updatedAt } = readCachedVoiceLibrary();
  // A list that came from the library may name voices that were removed since: only one from before it is brought in.
  const isLegacy = entries.length > 0 && updatedAt === 0;
  if (isLegacy) {
    // The backup copies the cache, so it must come before `keep` overwrites that with the imported
    // list.
    backUpLegacyVoices();
    const imported = keep(await library.voiceLibraryUpdate({ action: 'import-legacy', entries }));
    // Set before the throw below, so that skipped files are reported once and the next call goes
    // through.
    connected = library;
    if (imported.skipped) {
      // The throw keeps `refreshVoiceLibrary` from reaching its own `prepareAll`, so the voices
      // that did come in are started here.
      if (prepareExisting) prepareAll(library, imported.entries);
      throw failure('voice_legacy_files_unreadable', { count: imported.skipped });
    }
  }
  connected = library;
  return library;
}

/** Whoever waits for one of them hears of its failure; here it is only kept. */
function prepareAll(backend: LocalBackend, entries: readonly VoiceLibraryEntry[]): void {
  for (const entry of entries) prepareVoiceReference(backend, entry).catch(() => {});
}

export async function refreshVoiceLibrary({ prepareExisting = false } = {}): Promise<void> {
  const { library, entries } = await inSection(async () => {
    const connection = await connect(prepareExisting);
    return { library: connection, ...keep(await connection.voiceLibraryList({})) };
  });
  // Started outside the section and not awaited: each preparation enters the section itself when
  // it has its words.
  if (prepareExisting) prepareAll(library, entries);
}

/** Why the voice could not be written down the last time. */
export const voicePreparationFailure = (entry: VoiceLibraryEntry): string | undefined =>
  preparationsOf(getLocalBackend()).failures.get(keyOf(entry));

export const isPreparingVoice = (entry: VoiceLibraryEntry): boolean =>
  preparationsOf(getLocalBackend()).pending.has(keyOf(entry));

export const needsPreparation = (entry: VoiceLibraryEntry): boolean =>
  isRecordingEntry(entry) && !isVerifiedVoiceReference(entry);

/**
 * Entries with the same key share one promise while it runs. Different ones queue behind
 * `listening`, so with three recordings the third starts when the second has ended, whether that
 * succeeded or failed.
 */
export function prepareVoiceReference(
  backend: LocalBackend,
  entry: VoiceLibraryEntry,
): Promise<VoiceLibraryEntry> {
  if (!needsPreparation(entry)) return Promise.resolve(entry);
  const { pending, failures } = preparationsOf(backend);
  const key = keyOf(entry);
  const running = pending.get(key);
  if (running) return running;
  const prepare = async (): Promise<VoiceLibraryEntry> => {
    try {
      const verified = await requestVoiceReferenceTranscription(backend, entry);
      // Fetches the list again so that the cache gets the result, unless the backend was changed
      // meanwhile. If this fetch fails, the preparation counts as failed too.
      await inSection(async () => {
        if (getLocalBackend() === backend) keep(await backend.voiceLibraryList({}));
      });
      return verified;
    } catch (error) {
      failures.set(key, messageOf(error));
      throw error;
    } finally {
      // Removed before the announcement, so listeners that ask `isPreparingVoice` already hear
      // false.
      pending.delete(key);
      announceVoiceChange();
    }
  };
  // `then` runs `prepare` later even when the queue is empty, so the entry is in `pending` before
  // `finally` can delete it.
  const prepared = listening.then(prepare);
  listening = prepared.catch(() => {});
  pending.set(key, prepared);
  // A new attempt clears the old failure, which would otherwise show while it runs.
  failures.delete(key);
  announceVoiceChange();
  return prepared;
}

export async function updateVoiceLibrary(payload: VoiceLibraryUpdate): Promise<VoiceLibrarySnapshot> {
  const { library, snapshot } = await inSection(async () => {
    const connection = await connect();
    return { library: connection, snapshot: keep(await connection.voiceLibraryUpdate(payload)) };
  });
  const given = 'entries' in payload ? payload.entries : [];
  // Of the whole library, only voices from the files named in the payload are prepared; an action
  // without entries touches none.
  const touched = snapshot.entries.filter((entry) =>
    given.some(({ filePath }) => isOptionOfPath(entry, filePath)),
  );
  // A directory may hold many recordings, so the answer does not wait for them; their failures are
  // found through `voicePreparationFailure`.
  if (payload.action === 'replace-directory') {
    prepareAll(library, touched);
    return snapshot;
  }
  // Waits for all of them even if one fails. With three voices and one failure the error carries
  // count 1, while the update and the other two stay.
  const settled = await Promise.allSettled(touched.map((entry) => prepareVoiceReference(library, entry)));
  const failed = settled.filter(({ status }) => status === 'rejected').length;
  if (failed > 0) {
    throw failure('voice_references_not_prepared', { count: failed });
  }
  // Read anew, as the preparations may have renewed the list since `snapshot`.
  return readCachedVoiceLibrary();
}

/** With `verifySource` the recording itself is looked at again, right before a request uses it. */
export async function ensureVerifiedVoiceReference(
  voiceId: string,
  { verifySource = false } = {},
): Promise<VerifiedVoice> {
  const cached = () => readCachedVoiceLibrary().entries.find(({ id }) => id === voiceId);
  const known = cached();
  // The quick way: a verified voice in the cache is answered without asking the backend.
  if (!verifySource && known && isVerifiedVoiceReference(known) && isProvenText(known)) {
    if (equalJson(known, cached())) return known;
  }
  const { library, entry } = await inSection(async () => {
    const connection = await connect();
    const { entries } = keep(await connection.voiceLibraryList({}));
    return { library: connection, entry: entries.find(({ id }) => id === voiceId) };
  });
  if (!entry || !isRecordingEntry(entry)) throw failure('voice_changed');
  if (!isVerifiedVoiceReference(entry)) {
    // A voice that failed before is not tried again here; the failure stays until
    // `prepareVoiceReference` is called for it anew.
    if (preparationsOf(library).failures.has(keyOf(entry))) {
      throw failure('voice_recording_unprepared');
    }
    // Must stay outside the section above, because the preparation enters it again.
    return (await prepareVoiceReference(library, entry)) as VerifiedVoice;
  }
  if (!isProvenText(entry)) throw failure('voice_recording_words_changed');
  return verifySource ? requestVoiceReferenceTranscription(library, entry, true) : entry;
}

export async function saveVoiceRecordingToLibrary(
  payload: VoiceRecording & { projectId: string },
): Promise<VoiceRecordingSaved> {
  const { library, answer, entry } = await inSection(async () => {
    const connection = await connect();
    if (!connection.offers('projectSaveVoiceRecording')) throw failure('voice_recording_storage_unavailable');
    const saved = await connection.projectSaveVoiceRecording(payload);
    if (!isSavedRecording(saved, payload.projectId)) throw failure('voice_recording_answer_invalid');
    // A backend that does not send the library along with its answer is asked to add the entry in
    // a second step.
    const listed =
      saved.library ?? (await connection.voiceLibraryUpdate({ action: 'upsert', entries: [saved.entry] }));
    // Goes on with the entry as the library lists it, not as the save answered it.
    const own = keep(listed).entries.find(({ id }) => id === saved.entry.id);
    if (!own) throw failure('voice_recording_not_kept');
    return { library: connection, answer: saved, entry: own };
  });
  const prepared = await prepareVoiceReference(library, entry);
  // The cache is read after the preparation, so the library returned is not the one from before
  // it.
  return { ...answer, entry: prepared, library: readCachedVoiceLibrary() };
}

function isSavedRecording(saved: VoiceRecordingSaved | undefined, projectId: string): boolean {
  if (!isObject(saved) || saved.ok !== true || saved.projectId !== projectId) return false;
  const { entry, duration } = saved as unknown as VoiceRecordingSaved;
  // Both bounds are included: 3 and 10 pass, 2.9 does not. A missing duration fails the comparison
  // as well.
  return /\.wav$/i.test(entry?.filePath ?? '') && duration >= 3 && duration <= 10;
}

/** The named ones, or those that the user picks. */
export async function voiceFiles(paths?: readonly string[]): Promise<VoiceFileEntry[]> {
  const backend = getLocalBackend();
  if (paths) return (await backend.describeVoiceFiles({ paths })) ?? [];
  return (await backend.selectVoiceFiles()) ?? [];
}
