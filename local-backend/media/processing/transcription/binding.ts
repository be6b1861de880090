// A transcript belongs to one recording, heard in one way by one model. Everything that it leaves behind is named by that.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { AudioTranscriptionSettings } from '../../../../config/contracts/media/audio-transcription.ts';
import { ensureContained } from '../../../files/contained-path.ts';
import type { Recogniser } from '../../runtimes/recognition.ts';

/** Its members keep their order: agents compute the names again from the same text. */
export type TranscriptionIdentity = Readonly<JsonObject>;

export interface Binding {
  /** Holds all that is kept of it. */
  readonly root: string;
  readonly workDir: string;
  readonly key: string;
  readonly identity: TranscriptionIdentity;
  readonly recipe: AudioTranscriptionSettings;
  readonly model: Recogniser;
}

export const WORK_PREFIX = 'audio-transcription-';

export function bindTranscription(
  source: Readonly<JsonObject>,
  recipe: AudioTranscriptionSettings,
  model: Recogniser,
  { root, staging }: { root: string; staging: string },
): Binding {
  const identity = { ...source, ...recipe, modelSha256: model.sha256 };
  const key = createHash('sha256').update(JSON.stringify(identity)).digest('hex').slice(0, 24);
  return {
    root,
    workDir: ensureContained(root, join(staging, WORK_PREFIX + key)),
    key,
    identity,
    recipe,
    model,
  };
}
