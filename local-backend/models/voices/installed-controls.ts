// What an installed CosyVoice can do, and which packs of voices it has. Its own Python tells, without loading the model, and
// is asked again only after a file has changed.
import { lstatSync, readdirSync } from 'node:fs';
import { extname, isAbsolute, join, resolve } from 'node:path';
import {
  isDigest,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type AudioControlCapabilities,
  validateAudioCapabilities,
} from '../../../config/contracts/models/audio-controls.ts';
import { stampOf } from '../../files/path-facts.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { createKeptAnswers } from '../../processes/kept-answers.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import type { Found } from './found-programs.ts';

/** As far as its Python has to know it. */
export interface InstalledRuntime extends Found {
  readonly root: string;
  readonly python: string;
  readonly modelDirectory?: string | undefined;
}

export interface InstalledControlProfile {
  /**
   * Left out when the check of the answer yields nothing, so a reader has to expect its absence.
   */
  readonly capabilities?: AudioControlCapabilities;
  /** Whether it can say a recording again in the voice of another one. */
  readonly referenceVoiceConversion: boolean;
  readonly modelDirectory?: string;
}

/** A voice that was made ready for the model before. */
export interface CosyVoicePack {
  readonly id: string;
  readonly name: string;
  readonly format: string;
  readonly sha256: string;
  readonly filePath: string;
}

export interface InstalledVoicePacks {
  readonly voicePacks: readonly CosyVoicePack[];
  /**
   * Handed on as the Python told them, without a look at their form.
   */
  readonly voicePackIssues: readonly unknown[];
}

export interface InstalledControlReader {
  describe(runtime: InstalledRuntime): Promise<InstalledControlProfile>;
  voicePacks(runtime: InstalledRuntime): Promise<InstalledVoicePacks>;
}

const MAX_KEPT = 16;
/**
 * Given to the descriptions alone. The lists of packs get no lifetime, as their key already holds
 * the state of each pack file.
 */
const DESCRIPTION_LIFETIME_MS = 30_000;
const DESCRIBE = { timeout: 10_000, maxBytes: 128 * 1024 };
const DESCRIBE_PACKS = { timeout: 20_000, maxBytes: 512 * 1024 };
/** The voices are read without a graphics card, and beside whatever else is at work. */
const MODEST = {
  CUDA_VISIBLE_DEVICES: '',
  HIP_VISIBLE_DEVICES: '',
  ROCR_VISIBLE_DEVICES: '',
  OMP_NUM_THREADS: '1',
  OPENBLAS_NUM_THREADS: '1',
};
const MAX_NAME = 120;
/**
 * Counted from the end of the error output, where Python puts the error itself after the trace.
 */
const SHOWN_CHARACTERS = 2048;

export function createInstalledControlReader(
  controlScript: string,
  settings: () => CosyVoiceSettings,
): InstalledControlReader {
  const descriptions = createKeptAnswers(MAX_KEPT, DESCRIPTION_LIFETIME_MS);
  const packLists = createKeptAnswers(MAX_KEPT);

  // Runs the control script with the runtime's own Python and returns its parsed output unchecked;
  // `profileOf` and `packsOf` decide whether it can be used. Output that is no JSON rejects as
  // well.
  async function ask(
    { root, python, modelDirectory }: InstalledRuntime,
    mode: '--describe' | '--describe-voice-packs',
  ): Promise<unknown> {
    const model = modelDirectory ? ['--model-directory', modelDirectory] : [];
    const args = [controlScript, '--runtime-root', resolve(root), ...model, mode];
    const isLight = mode === '--describe-voice-packs';
    // The later entries win: for the packs, `MODEST` overrides what the user's environment says
    // about graphics cards and threads. For a description the spread of `false` adds nothing.
    const { stdout, stderr, exit, endedBy } = await runCaptured(python, args, {
      ...(isLight ? DESCRIBE_PACKS : DESCRIBE),
      env: { ...process.env, PYTHONUTF8: '1', ...(isLight && MODEST) },
    });
    // A run that was ended early counts as failed even if its exit code is 0, since its output may
    // be cut short.
    if (exit.code !== 0 || endedBy) {
      const reason = exit.error?.message ?? (endedBy ? `ended by ${endedBy}` : `exit ${exit.code}`);
      // Private text is taken out before the cut, because a cut through the middle of it could
      // leave a piece that is no longer recognised.
      const words = withoutPrivateText(stderr).trim().slice(-SHOWN_CHARACTERS);
      // A run with exit code 1 and no words gives `COSYVOICE_CONTROLS_UNREADABLE:exit 1`; the
      // empty part is dropped together with its colon.
      throw new Error(`COSYVOICE_CONTROLS_UNREADABLE:${[reason, words].filter(Boolean).join(':')}`);
    }
    return JSON.parse(stdout.toString('utf8'));
  }

  /** Whatever its answer depends on. */
  function keyOf({ root, python, modelDirectory }: InstalledRuntime): unknown[] {
    // An absolute model folder stands as it is, a relative one lies below the root. With root
    // `/opt/cosy` and nothing else set this gives `/opt/cosy/pretrained_models/CosyVoice2-0.5B`.
    // An empty setting counts as none.
    const model = resolve(
      root,
      modelDirectory || process.env.COSYVOICE_MODEL_DIR || 'pretrained_models/CosyVoice2-0.5B',
    );
    const files = [
      controlScript,
      join(root, 'cosyvoice/cli/cosyvoice.py'),
      ...['cosyvoice.yaml', 'cosyvoice2.yaml', 'cosyvoice3.yaml'].map((name) => join(model, name)),
    ];
    // The stamps make a changed file lead to a new key, so the answer kept under the old one is no
    // longer met.
    return [resolve(root), python, model, files.map(stampOf)];
  }

  return Object.freeze({
    async describe(runtime) {
      // Whoever wants to hear it is asked about it, and then it tells.
      if (runtime.isUnread) return { capabilities: settings().controls, referenceVoiceConversion: true };
      // The key is built anew for each call, so the files are looked at each time, while Python
      // runs only if no answer is kept for it.
      return descriptions.ask(JSON.stringify(keyOf(runtime)), async () =>
        profileOf(await ask(runtime, '--describe'), settings()),
      );
    },
    async voicePacks(runtime) {
      // Read before Python is involved: the list decides whether there is anything to ask, and it
      // is part of the key, so a pack that is added, replaced or removed leads to a new question.
      const files = settings().voicePack.relativeDirectories.flatMap((folder) =>
        packFilesIn(resolve(runtime.root, folder)),
      );
      // Without a pack, or for a program that its user hasn't read yet, no process is started.
      if (runtime.isUnread || files.length === 0) return { voicePacks: [], voicePackIssues: [] };
      return packLists.ask(JSON.stringify([...keyOf(runtime), files]), async () =>
        packsOf(await ask(runtime, '--describe-voice-packs'), settings()),
      );
    },
  } satisfies InstalledControlReader);
}

function profileOf(answer: unknown, { schema }: CosyVoiceSettings): InstalledControlProfile {
  // `metadataOnly` has to be exactly `true`: an answer that leaves it out is refused like one with
  // a foreign schema.
  if (!isObject(answer) || answer.schema !== schema || answer.metadataOnly !== true) {
    throw new Error('COSYVOICE_CONTROLS_UNCONFIRMED');
  }
  const capabilities = validateAudioCapabilities(answer.capabilities);
  // A relative folder is dropped below, as resolving it here would start from the folder of this
  // process and not from that of the runtime.
  const modelDirectory = textOf(answer.modelDirectory);
  return {
    ...(capabilities && { capabilities }),
    referenceVoiceConversion: answer.referenceVoiceConversion === true,
    ...(isAbsolute(modelDirectory) && { modelDirectory: resolve(modelDirectory) }),
  };
}

/**
 * All or nothing: a single pack that fails the check, or one more than `maximumFiles`, refuses the
 * whole list. The issues are no ground for refusal.
 */
function packsOf(answer: unknown, { schema, voicePack }: CosyVoiceSettings): InstalledVoicePacks {
  const { voicePacks, voicePackIssues, ...head }: JsonObject = objectOf(answer);
  const isSound =
    head.schema === schema &&
    head.metadataOnly === true &&
    head.modelLoaded === false &&
    Array.isArray(voicePacks) &&
    voicePacks.length <= voicePack.maximumFiles &&
    voicePacks.every((pack) => isVoicePack(pack, voicePack.format));
  if (!isSound) throw new Error('COSYVOICE_VOICE_PACK_CATALOG_INVALID');
  return { voicePacks, voicePackIssues: listOf(voicePackIssues) };
}

/**
 * The id has to be `cosyvoice2-pack:` followed by the pack's own digest, so two packs with
 * different digests can't share an id. The path must be absolute and end in `.pt`, in whatever
 * case.
 */
function isVoicePack(value: unknown, expectedFormat: string): value is CosyVoicePack {
  if (!isObject(value)) return false;
  const { id, name, format, sha256, filePath } = value;
  return (
    isDigest(sha256) &&
    id === `cosyvoice2-pack:${sha256}` &&
    isNonBlank(name) &&
    name.length <= MAX_NAME &&
    format === expectedFormat &&
    isAbsolute(textOf(filePath)) &&
    extname(textOf(filePath)).toLowerCase() === '.pt'
  );
}

/** With all that changes when one of them does. Nothing for a folder with a file that can't be looked at. */
function packFilesIn(folder: string): unknown[] {
  try {
    // Sorted, because the list becomes part of a key: the same files in another order would look
    // like a change.
    return readdirSync(folder)
      .filter((name) => extname(name).toLowerCase() === '.pt')
      .sort()
      .map((name) => {
        const path = join(folder, name);
        // Looks at a link itself and not at its target, so a link that is put in the place of a
        // file is noticed, but a change behind the link is not.
        const found = lstatSync(path);
        return [path, found.ino, found.size, found.mtimeMs, found.ctimeMs, found.isSymbolicLink()];
      });
  } catch {
    // A folder that doesn't exist ends here too, and so counts as one without packs.
    return [];
  }
}
