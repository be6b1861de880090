// Finds the takes of a dialogue again when it is opened, and keeps those that are spoken. What comes back after the workspace
// was closed is dropped.
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../../config/contracts/failure.ts';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import type { DialogueSpeech, DialogueTake } from '../draft/dialogue-take.ts';
import type { DialogueTakesInput } from '../draft/dialogue-work.ts';
import { readDialogueMixTakes } from '../mix/read-mix-takes.ts';
import { dialogueLineKey } from '../speech/line-key.ts';
import { isOfAsset, type SavedDialogue, type TakeState } from './line-takes.ts';
import { readProjectAudioTake } from './project-audio.ts';
import {
  hasStoredTake,
  type ProjectAssets,
  readProjectAssets,
  restorePersistedTakes,
  type StoredTakeRequest,
} from './stored-takes.ts';

/**
 * The caller opens the shelf before it calls `follow`, since `follow` waits only for a reading
 * that `open` has already begun. `read` and `subscribe` fit a store hook: the state object is
 * replaced with each change.
 */
export interface TakeShelf {
  readonly saved: SavedDialogue;
  read(): TakeState;
  subscribe(listener: () => void): () => void;
  /** Answers what closes it again. */
  open(): () => void;
  /** Looks for takes that fit the lines as they are now. */
  follow(speech: DialogueSpeech): void;
  put(lineId: string, take: DialogueTake): void;
}

/**
 * Both limits hold for `heard` alone. `takes` has one take for each line id and is never cut down.
 */
const MOST_HEARD = 160;
const MOST_HEARD_BYTES = 200 * 1024 ** 2;

export function createTakeShelf(input: DialogueTakesInput): TakeShelf {
  const { target, receipt, savedClips, onError } = input;
  // The first check matters: without it a receipt that has no asset would match a target that
  // expects none, as both are undefined.
  const isOwn =
    receipt?.assetId !== undefined &&
    receipt.assetId === target.expectedAssetId &&
    input.draft.lines.length > 0;
  const ownReceipt = isOwn ? receipt : undefined;
  // A clip comes after the receipt's take, so for a line found in both the asset of the clip
  // counts. `keys` below follows the same order.
  const savedAssets = new Map([
    ...(ownReceipt?.takes ?? []).map(({ id }) => [id, ownReceipt!.assetId!] as const),
    ...savedClips.map(({ lineId, assetId }) => [lineId, assetId] as const),
  ]);
  const saved: SavedDialogue = {
    draft: input.draft,
    keys: new Map([
      ...(ownReceipt?.takes ?? []).map(({ id, signature }) => [id, signature] as const),
      ...savedClips.map(({ lineId, key }) => [lineId, key] as const),
    ]),
  };
  // `isRestoring` is true before `open` is even called, so that the first drawing doesn't show
  // saved lines as unspoken.
  const state = createStore<TakeState>(() => ({
    takes: new Map(),
    heard: new Map(),
    unreadable: new Map(),
    isRestoring: savedAssets.size > 0,
  }));
  /** The takes that were saved with the dialogue, as long as no newer ones took their place. */
  const ofSaved = new WeakSet<DialogueTake>();
  // Holds a line id with either a key or an asset id. `follow` runs with each edit, and this keeps
  // it from starting the same reading twice.
  const asked = new Set<string>();
  let isOpen = false;
  let pending = 0;
  let assets: ProjectAssets | undefined;
  let opening: Promise<void> | undefined;

  // New maps are made instead of changing the old ones, which earlier snapshots of the state still
  // hold. A line's take is replaced, while `heard` goes by the take's key and so keeps the former
  // one, too.
  function keep(entries: readonly (readonly [lineId: string, take: DialogueTake])[]): void {
    const { takes, heard } = state.getState();
    state.setState({
      takes: new Map([...takes, ...entries]),
      heard: bounded([...heard, ...entries.map(([, take]) => [take.key, take] as const)]),
    });
  }

  // Readings overlap, so they are counted: if two run and one ends, `pending` falls from 2 to 1
  // and the flag stays. `finally` counts down after a failure as well.
  async function during(work: () => Promise<void>): Promise<void> {
    pending += 1;
    state.setState({ isRestoring: true });
    try {
      await work();
    } finally {
      pending -= 1;
      if (pending === 0) state.setState({ isRestoring: false });
    }
  }
  const tell = (message: string) => {
    if (isOpen) onError(message);
  };

  /** What was spoken since the workspace was opened counts more. */
  function keepSaved(entries: readonly (readonly [string, DialogueTake])[]): void {
    if (!isOpen) return;
    const { takes } = state.getState();
    // Marked even if the line has a take already. `readStored` looks at the mark to tell which
    // takes a stored one may replace.
    for (const [, take] of entries) ofSaved.add(take);
    keep(entries.filter(([lineId]) => !takes.has(lineId)));
  }

  // Clips are read first and the receipt's takes after them. As `keepSaved` passes over lines that
  // have a take, the receipt only fills in where no clip came back.
  async function readSaved(): Promise<void> {
    const clips = savedClips.map(async ({ lineId, assetId, key }) => {
      keepSaved([[lineId, { ...(await readProjectAudioTake(target, assetId)), key }]]);
    });
    // Each clip is kept as soon as it is read, and one that fails doesn't hold up the others.
    // However many fail, it is told once.
    const results = await Promise.allSettled(clips);
    if (results.some(({ status }) => status === 'rejected')) tell('部分已保存的配音未能读回。');
    if (!ownReceipt || target.isGroup) return;
    await readDialogueMixTakes(target, target.expectedAssetId!, ownReceipt).then(
      (takes) => keepSaved([...takes]),
      () => tell('无法读回此前的分句录音。原成品仍保留。'),
    );
  }

  async function readStored(requests: readonly StoredTakeRequest[]): Promise<void> {
    const all = () => requests.map(({ lineId, key }) => [lineId, key] as const);
    try {
      // Read once and then used again by `follow`. If the reading fails nothing is assigned, so
      // the next call tries anew.
      assets ??= await readProjectAssets(target);
      const { entries, missing } = await restorePersistedTakes(target, requests, assets);
      if (!isOpen) return;
      const { takes } = state.getState();
      // A stored take steps back only for one of the same key that was not read from the saved
      // dialogue. If the line's take has another key, it no longer fits the request and is
      // replaced.
      const newer = entries.filter(([lineId, take]) => {
        const own = takes.get(lineId);
        return !own || own.key !== take.key || ofSaved.has(own);
      });
      keep(newer.map(([lineId, take]) => [lineId, take] as const));
      noteUnreadable(all().filter(([lineId]) => missing.includes(lineId)));
    } catch {
      noteUnreadable(all());
      // It is asked again with the next edit.
      for (const { lineId, key } of requests) asked.delete(`${lineId} ${key}`);
    }
  }

  function noteUnreadable(lines: readonly (readonly [lineId: string, key: string])[]): void {
    if (lines.length === 0) return;
    state.setState(({ unreadable }) => ({ unreadable: new Map([...unreadable, ...lines]) }));
  }

  // `add` answers the set itself, which is truthy: the question is noted in the same step that
  // finds it new.
  const isNew = (question: string): boolean => !asked.has(question) && Boolean(asked.add(question));

  async function readProjectAudio({ id, audioAssetId }: AudioDialogueLine): Promise<void> {
    await readProjectAudioTake(target, audioAssetId!).then(
      (take) => isOpen && keep([[id, take]]),
      (error) => tell(messageOf(error)),
    );
  }

  return Object.freeze<TakeShelf>({
    saved,
    read: state.getState,
    subscribe: state.subscribe,

    open() {
      isOpen = true;
      // Opened a second time, the shelf doesn't read again. If it was closed only briefly, what
      // the first reading still brings is kept, because `isOpen` is looked at when a take arrives.
      opening ??= savedAssets.size > 0 ? during(readSaved) : Promise.resolve();
      return () => {
        isOpen = false;
      };
    },

    follow(speech) {
      const { takes } = state.getState();
      // Lines that point to a recording of the project, unless the take they have is of that very
      // asset. The filter also ensures the `audioAssetId` that `readProjectAudio` relies on.
      const recorded = speech.draft.lines.filter(({ id, audioAssetId }) => {
        const own = takes.get(id);
        const isHere = audioAssetId === undefined || (own !== undefined && isOfAsset(own, audioAssetId));
        return !isHere && isNew(`${id} ${audioAssetId}`);
      });
      if (recorded.length > 0) {
        void during(async () => void (await Promise.all(recorded.map(readProjectAudio))));
      }
      const requests = speech.draft.lines.flatMap((line): StoredTakeRequest[] => {
        const key = dialogueLineKey(speech, line);
        if (key === undefined || !isNew(`${line.id} ${key}`)) return [];
        // Before the first listing is there, every new key is requested. Later, a key without a
        // stored take costs no reading.
        if (assets && !hasStoredTake(target, assets, line.id, key)) return [];
        return [{ lineId: line.id, key, savedAssetId: savedAssets.get(line.id) }];
      });
      if (requests.length === 0) return;
      // The saved takes must be in place first, or `readStored` would compare with lines that
      // still look empty. The wait lies within `during`, so `isRestoring` covers it.
      void during(async () => {
        await opening;
        await readStored(requests);
      });
    },

    put(lineId, take) {
      keep([[lineId, take]]);
    },
  });
}

/** The latest ones, as far as there is room. */
function bounded(
  entries: readonly (readonly [key: string, take: DialogueTake])[],
): Map<string, DialogueTake> {
  const kept = new Map<string, DialogueTake>();
  for (const [key, take] of entries) {
    // One that came again counts as new.
    kept.delete(key);
    kept.set(key, take);
  }
  let bytes = 0;
  for (const { blob, pcm } of kept.values()) bytes += blob.size + (pcm?.length ?? 0);
  // A map runs in the order of insertion, so the oldest go first. With 161 small takes one is
  // dropped and the loop ends at 160. A single take above the byte limit is dropped too, which
  // leaves the map empty.
  for (const [key, { blob, pcm }] of kept) {
    if (kept.size <= MOST_HEARD && bytes <= MOST_HEARD_BYTES) break;
    bytes -= blob.size + (pcm?.length ?? 0);
    kept.delete(key);
  }
  return kept;
}
