// Which take belongs to each line as it stands, and which lines have none.
import { equalJson, pick } from '../../../config/contracts/json-values.ts';
import {
  type AudioDialogueDraft,
  type AudioDialogueLine,
  isHeardLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import type { DialogueSpeech, DialogueTake } from '../draft/dialogue-take.ts';
import type { DialogueTakes } from '../draft/dialogue-work.ts';
import { dialogueLineKey } from '../speech/line-key.ts';

export interface TakeState {
  /** The latest of each line. */
  readonly takes: ReadonlyMap<string, DialogueTake>;
  /** By key, for lines that get their old words back. */
  readonly heard: ReadonlyMap<string, DialogueTake>;
  /** The keys of stored takes that could not be read, by line. */
  readonly unreadable: ReadonlyMap<string, string>;
  readonly isRestoring: boolean;
}

export interface SavedDialogue {
  /** As it was opened. */
  readonly draft: AudioDialogueDraft;
  /** The keys of the takes that were saved with it, by line. */
  readonly keys: ReadonlyMap<string, string>;
}

const SPOKEN = ['text', 'direction', 'cues', 'cueRanges', 'delivery', 'roleId', 'referenceVoiceIds'] as const;

export function lineTakes(
  { takes, heard, unreadable, isRestoring }: TakeState,
  speech: DialogueSpeech,
  saved: SavedDialogue,
): Omit<DialogueTakes, 'put'> {
  const { draft } = speech;
  const keys = new WeakMap<AudioDialogueLine, { key: string | undefined }>();
  const keyOf = (line: AudioDialogueLine): string | undefined => {
    const known = keys.get(line) ?? { key: dialogueLineKey(speech, line) };
    keys.set(line, known);
    return known.key;
  };
  /** Where its voice is gone, or the model can't be asked, an untouched line still has the take that was saved with it. */
  const keyOrSaved = (line: AudioDialogueLine): string | undefined =>
    keyOf(line) ?? (isSpokenAlike(saved.draft, draft, line) ? saved.keys.get(line.id) : undefined);

  function current(line: AudioDialogueLine): DialogueTake | undefined {
    const own = takes.get(line.id);
    if (line.audioAssetId !== undefined) return own && isOfAsset(own, line.audioAssetId) ? own : undefined;
    const key = keyOrSaved(line);
    if (key === undefined) return undefined;
    return own?.key === key ? own : heard.get(key);
  }
  const lacking = draft.lines.filter((line) => isHeardLine(line) && !current(line));
  /** Nobody can speak a recording of the project. */
  const isThere = (line: AudioDialogueLine): boolean => {
    if (line.audioAssetId !== undefined) return true;
    const key = keyOrSaved(line);
    return key !== undefined && (unreadable.get(line.id) === key || saved.keys.get(line.id) === key);
  };
  return {
    isRestoring,
    current,
    displayed: (line) => current(line) ?? (line.audioAssetId === undefined ? takes.get(line.id) : undefined),
    missing: lacking.filter((line) => !isThere(line)).map(({ id }) => id),
    unavailable: lacking.filter(isThere).map(({ id }) => id),
  };
}

export const isOfAsset = ({ replacesAssetId, sourceAssetId }: DialogueTake, assetId: string): boolean =>
  (replacesAssetId ?? sourceAssetId) === assetId;

/** Whether a line has the same words, tone and voice in both. */
export function isSpokenAlike(
  before: AudioDialogueDraft,
  now: AudioDialogueDraft,
  line: AudioDialogueLine,
): boolean {
  const known = before.lines.find(({ id }) => id === line.id);
  const voiceIn = ({ roles }: AudioDialogueDraft) => roles.find(({ id }) => id === line.roleId)?.voiceId;
  return (
    known !== undefined &&
    before.modelId === now.modelId &&
    voiceIn(before) === voiceIn(now) &&
    equalJson(pick(known, SPOKEN), pick(line, SPOKEN))
  );
}
