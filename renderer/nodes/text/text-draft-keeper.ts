// Keeps the draft of one card while it is typed, and brings it back after a sudden end.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { TextDraft, TextDrafts } from '../../persistence/text-drafts.ts';

/** A text that is written on a card. */
export interface WrittenText {
  readonly state: Pick<
    StoreApi<{ draft: string; savedText: string; isDirty: boolean }>,
    'getState' | 'subscribe'
  >;
  write(draft: string): void;
}

export interface TextDraftKeeperOptions {
  text: WrittenText;
  /** False when it was not stored. */
  save(): Promise<boolean>;
  drafts: TextDrafts;
  key: string;
  /** Under which an earlier page may have kept it. */
  formerKey?: string;
  onDirtyChange(isDirty: boolean): void;
}

export interface TextDraftKeeper {
  /** Drafts whose text was changed elsewhere since: they take no text's place unasked. */
  readonly offers: StoreApi<readonly TextDraft[]>;
  /** Looks for what an earlier page left, once no other window writes it. */
  recover(signal?: AbortSignal): Promise<void>;
  /** Puts the first offer into the card; the text before it stays a version. */
  restoreOffer(): Promise<void>;
  discardOffer(): void;
  /** What the card holds becomes an offer, since another text is about to take its place. */
  putAside(): void;
  /** What somebody else has stored becomes an offer, since the draft of this card is about to take its place. */
  keepTheirs(text: string): void;
  /** The page may be gone in a moment. */
  keepNow(): void;
  /** There is no text any more that the draft could be stored in: it waits for its card to come back. */
  waitForCard(): void;
  /** The card is gone. What it could not save in the end is free for the next one. */
  leave(settled: Promise<unknown>): void;
}

const WRITE_EVERY_MS = 500;

export const isTheirs = ({ text, base }: TextDraft): boolean => text === base;

export function createTextDraftKeeper(options: TextDraftKeeperOptions): TextDraftKeeper {
  const { text: editor, save, drafts, key, formerKey = key, onDirtyChange } = options;
  const offers = createStore<readonly TextDraft[]>(() => []);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let release: (() => void) | null = null;

  function keep(): void {
    clearTimeout(timer);
    timer = undefined;
    const { draft, savedText, isDirty } = editor.state.getState();
    const typed = isDirty ? [{ text: draft, base: savedText }] : [];
    void drafts.write(key, [...typed, ...offers.getState()]);
  }
  function hold(): void {
    const held = Promise.withResolvers<void>();
    release = held.resolve;
    void drafts.own(key, () => held.promise);
  }
  function letGo(): void {
    release?.();
    release = null;
  }

  editor.state.subscribe((now, before) => {
    // News of an older version that comes back may arrive before its answer, and look like somebody else's words.
    if (now.savedText !== before.savedText) dropOffers(({ text }) => text === now.savedText);
    if (now.isDirty !== before.isDirty) onDirtyChange(now.isDirty);
    if (!now.isDirty) {
      if (before.isDirty) keep();
      letGo();
    } else if (now.draft !== before.draft || !before.isDirty) {
      if (!release) hold();
      timer ??= setTimeout(keep, WRITE_EVERY_MS);
    }
  });

  function keepNow(): void {
    if (timer !== undefined) keep();
  }
  function dropOffers(isDropped: (offer: TextDraft) => boolean): void {
    const all = offers.getState();
    const left = all.filter((offer) => !isDropped(offer));
    if (left.length === all.length) return;
    offers.setState(left, true);
    keep();
  }

  async function recoverFrom(place: string, signal: AbortSignal | undefined): Promise<void> {
    if ((await drafts.read(place)).length === 0) return;
    await drafts.own(
      place,
      async () => {
        const kept = await drafts.takeOver(place);
        // Another card settled them, or they can't be read now: there is nothing to put in their place.
        if (kept.length === 0) return;
        const { savedText, isDirty } = editor.state.getState();
        const unsaved = kept.filter(({ text }) => text !== savedText);
        const continued = isDirty ? undefined : unsaved.find(({ base }) => base === savedText);
        offers.setState(
          unsaved.filter((draft) => draft !== continued),
          true,
        );
        if (continued) editor.write(continued.text);
        if (!continued || place !== key) keep();
        if (place !== key) void drafts.write(place, []);
        if (continued) void save();
      },
      signal,
    );
  }

  return Object.freeze<TextDraftKeeper>({
    offers,
    async recover(signal) {
      // What the former place held comes along to this one first.
      for (const place of new Set([formerKey, key])) await recoverFrom(place, signal);
    },
    async restoreOffer() {
      const [offer] = offers.getState();
      if (!offer || (editor.state.getState().isDirty && !(await save()))) return;
      editor.write(offer.text);
      dropOffers((each) => each === offer);
      await save();
    },
    discardOffer() {
      const [offer] = offers.getState();
      dropOffers((each) => each === offer);
    },
    keepNow,
    putAside() {
      const { draft, savedText } = editor.state.getState();
      offers.setState([{ text: draft, base: savedText }, ...offers.getState()], true);
    },
    keepTheirs(text) {
      const ours = offers.getState().filter((offer) => !isTheirs(offer));
      offers.setState([{ text, base: text }, ...ours], true);
      keep();
    },
    waitForCard: () => onDirtyChange(false),
    leave(settled) {
      keepNow();
      settled.then(letGo, letGo);
    },
  });
}
