// The one file of all transcripts. It may be large, so each transcript is kept as the bytes that stand in the file: only the one
// that is asked for is read, and only the one that has changed is written anew.

import { mkdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { isCount, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { keepDamaged, replaceCacheFileSync } from '../../files/atomic-file.ts';
import { unlessMissing } from '../../files/optional-file.ts';
import { readSettingsFile } from '../../files/settings-file.ts';
import { signedJson, writtenHere } from '../../files/written-here.ts';
import type { PayloadFileReference } from '../../repositories/database/payload-files.ts';
import type { ChatMessage } from '../drivers/chat-message.ts';
import type { ContextLimits } from './context-budgets.ts';

export interface StoredTranscript extends ContextLimits {
  namespace: string;
  revision: number;
  messages: readonly ChatMessage[];
  /** All that was said before the latest compaction. */
  historyArchive?: PayloadFileReference;
  compactionCount: number;
  /** As the provider told it with its last answer. */
  usage?: JsonObject;
  updatedAt: number;
}

export interface TranscriptFile {
  read(conversationId: string | undefined): StoredTranscript | undefined;
  /** With `trim` the oldest make room. */
  write(conversationId: string, transcript: StoredTranscript, trim: boolean): void;
  remove(conversationId: string): void;
}

interface KeptTranscript {
  bytes: Buffer;
  updatedAt: number;
}

const MAX_CONVERSATIONS = 200;
/** Beyond it every answer would wait for the disk. What is dropped begins anew from the conversation. */
const MAX_BYTES = 64 * 1024 ** 2;

const kept = (transcript: object, text = JSON.stringify(transcript)): KeptTranscript => {
  const { updatedAt } = transcript as Partial<StoredTranscript>;
  return { bytes: Buffer.from(text), updatedAt: isCount(updatedAt) ? updatedAt : 0 };
};

/** A model takes all that stands in one for what its user has said, and for what it has answered itself. */
const nameOf = (conversationId: string) => `transcript ${conversationId}`;

export function createTranscriptFile(path: string): TranscriptFile {
  let known: { state: string; isWhole: boolean; transcripts: Map<string, KeptTranscript> } | undefined;

  /** Another text whenever somebody has written the file. */
  function stateNow(): string {
    try {
      const { ino, size, mtimeMs } = statSync(path);
      return `${ino}:${size}:${mtimeMs}`;
    } catch (error) {
      return unlessMissing(error) ?? 'missing';
    }
  }

  /** A file that can't be read at the moment may be whole: only a missing or a damaged one counts as empty. */
  function current() {
    const state = stateNow();
    if (known?.state === state) return known;
    const found = readSettingsFile(path);
    const transcripts = Object.entries(found ?? {}).filter(([, transcript]) => isObject(transcript));
    known = {
      state,
      isWhole: found !== undefined,
      transcripts: new Map(transcripts.map(([id, transcript]) => [id, kept(transcript as object)])),
    };
    return known;
  }

  function replace(next: Map<string, KeptTranscript>): void {
    mkdirSync(dirname(path), { recursive: true });
    // The conversation itself is the project's.
    replaceCacheFileSync(path, fileOf(next));
    known = { state: stateNow(), isWhole: true, transcripts: next };
  }

  return Object.freeze({
    read(conversationId = '') {
      const found = current().transcripts.get(conversationId);
      const own = found && writtenHere(nameOf(conversationId), JSON.parse(found.bytes.toString()));
      return own as StoredTranscript | undefined;
    },
    write(conversationId: string, transcript: StoredTranscript, trim: boolean) {
      const { isWhole, transcripts } = current();
      if (!isWhole) keepDamaged(path);
      const signed = kept(transcript, signedJson(nameOf(conversationId), transcript));
      const changed = new Map(transcripts).set(conversationId, signed);
      replace(trim ? newestOf(changed) : changed);
    },
    remove(conversationId: string) {
      const { transcripts } = current();
      if (transcripts.has(conversationId)) {
        replace(new Map([...transcripts].filter(([id]) => id !== conversationId)));
      }
    },
  });
}

function newestOf(transcripts: ReadonlyMap<string, KeptTranscript>): Map<string, KeptTranscript> {
  const sorted = [...transcripts].sort(([, one], [, other]) => other.updatedAt - one.updatedAt);
  let size = 0;
  const newest = sorted.slice(0, MAX_CONVERSATIONS).filter(([, { bytes }], index) => {
    size += bytes.length;
    return index === 0 || size <= MAX_BYTES;
  });
  return new Map(newest);
}

function fileOf(transcripts: ReadonlyMap<string, KeptTranscript>): Buffer[] {
  const parts = [...transcripts].flatMap(([id, { bytes }], index) => [
    Buffer.from(`${index === 0 ? '{' : ','}${JSON.stringify(id)}:`),
    bytes,
  ]);
  return [...parts, Buffer.from(parts.length > 0 ? '}' : '{}')];
}
