// The file that names the runtime for cloned voices. People edit it by hand as well, so a write names what it replaces,
// and a broken file is shown as it is.
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type {
  NativeAudioCloneConfiguration,
  NativeAudioCloneConfigurationSnapshot,
  NativeAudioCloneConfigurationUpdate,
} from '../../../config/contracts/models/voice-clone-runtime.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { parseCatalogJson, sha256 } from '../../files/catalog-files.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { optionalBytes } from '../../files/optional-file.ts';
import { openOwnMarks } from '../../files/own-marks.ts';
import type { ProjectFileLock } from '../../repositories/projects/project-lock.ts';
import { namedVoiceProgram, requireReadProgram, voiceProgramMark } from '../unread-program.ts';

/**
 * These must be absolute when present, a rule checked in addition to the schema.
 */
const PATHS = ['root', 'python', 'modelDirectory'];

export function createVoiceCloneConfiguration(dataRoot: string, configRoot: string, lock: ProjectFileLock) {
  const path = join(dataRoot, '.quillion', 'catalogs', 'model-audio-clone.json');

  // The callback uses stored() because read() consults ownPrograms, which doesn't exist until this
  // call has returned.
  const ownPrograms = openOwnMarks('own-voice-programs', path, () => {
    const { configuration } = stored();
    return configuration ? [voiceProgramMark(configuration)] : [];
  });

  // Adds the program's mark as `unread` when it isn't among our own marks. Unconfigured and
  // invalid files carry no configuration, so they pass through unchanged.
  function read(): NativeAudioCloneConfigurationSnapshot {
    const found = stored();
    const digest = found.configuration && voiceProgramMark(found.configuration);
    return digest && !ownPrograms.has(digest) ? { ...found, unread: digest } : found;
  }

  // The digest is taken from the raw bytes before parsing, so a broken file has one too and can be
  // replaced by naming it.
  function stored(): NativeAudioCloneConfigurationSnapshot {
    const file = ensureContained(dataRoot, path);
    const schema = runtimeSchema(configRoot);
    const bytes = optionalBytes(file);
    if (!bytes) return { status: 'unconfigured', sourceDigest: null, file, schema };
    const sourceDigest = sha256(bytes);
    try {
      // Bad JSON and a broken schema rule both end in the catch below, which turns them into an
      // `invalid` snapshot with the raw text.
      const configuration = validateCloneConfiguration(parseCatalogJson(bytes), schema);
      return { status: 'valid', sourceDigest, file, schema, configuration };
    } catch (error) {
      const rawText = bytes.toString('utf8');
      return { status: 'invalid', sourceDigest, file, schema, rawText, error: (error as Error).message };
    }
  }

  // A null expectedDigest says that no file is there yet; a null configuration removes the file.
  async function configure(
    update: NativeAudioCloneConfigurationUpdate,
  ): Promise<NativeAudioCloneConfigurationSnapshot> {
    const { expectedDigest, configuration } = update ?? {};
    if (expectedDigest !== null && !/^[a-f0-9]{64}$/.test(textOf(expectedDigest))) {
      throw new Error('audio_clone_expected_digest_required');
    }
    // Checked before the lock is taken, so a bad configuration neither waits nor leaves a mark.
    if (configuration !== null) validateCloneConfiguration(configuration, runtimeSchema(configRoot));
    // Comparison and write share one lock. If two writers both expect digest A, the second finds
    // the first one's digest and gets a conflict instead of overwriting it.
    const release = await lock.acquire(['model-audio-clone-configuration']);
    try {
      const { sourceDigest, file } = read();
      if (sourceDigest !== expectedDigest) throw new Error('audio_clone_configuration_conflict');
      // Marked before the write, so that a read right after it doesn't report our own program as
      // unread.
      if (configuration) ownPrograms.add(voiceProgramMark(configuration));
      await (configuration ? atomicJson(file, configuration) : rm(file, { force: true }));
    } finally {
      release();
    }
    return read();
  }

  return Object.freeze({
    path,
    read,
    configure,
    // Returns silently when there is no valid configuration or its mark is known; otherwise
    // requireReadProgram decides with what was given.
    requireRead(given?: readonly unknown[]): void {
      const { configuration, unread } = read();
      if (configuration && unread) {
        requireReadProgram(ownPrograms, namedVoiceProgram('CosyVoice', configuration), given);
      }
    },
  });
}

/** The value, when it is what the schema asks for. */
export function validateCloneConfiguration(
  value: unknown,
  schema: JsonObject,
): NativeAudioCloneConfiguration {
  const properties = objectOf(schema.properties);
  const required = listOf(schema.required);
  // Unknown members are refused just like missing ones, so a misspelt name can't slip by.
  if (
    !isObject(value) ||
    !Object.keys(value).every((member) => Object.hasOwn(properties, member)) ||
    !required.every((member) => Object.hasOwn(value, String(member)))
  ) {
    throw new Error('audio_clone_configuration_invalid');
  }
  for (const [member, rule] of Object.entries(properties)) {
    if (Object.hasOwn(value, member) && !keeps(objectOf(rule), value[member])) {
      throw new Error(`audio_clone_configuration_invalid:${member}`);
    }
  }
  for (const member of PATHS) {
    if (value[member] !== undefined && !isAbsolute(textOf(value[member]))) {
      throw new Error(`audio_clone_path_must_be_absolute:${member}`);
    }
  }
  return value as unknown as NativeAudioCloneConfiguration;
}

/**
 * Knows `const` and, for strings, `minLength`; a rule of another type passes after the `const`
 * check. With minLength 1, "" fails and "a" holds.
 */
function keeps(rule: JsonObject, value: unknown): boolean {
  if (Object.hasOwn(rule, 'const') && value !== rule.const) return false;
  if (rule.type !== 'string') return true;
  return typeof value === 'string' && value.length >= Number(rule.minLength ?? 0);
}

/**
 * Follows the reference by its last segment: "#/$defs/runtime" would pick `runtime` from `$defs`.
 */
function runtimeSchema(configRoot: string): JsonObject {
  const document = objectOf(parseCatalogJson(readFileSync(join(configRoot, 'model-audio-clone.json'))));
  const reference = objectOf(objectOf(document['x-cosyvoice']).runtimeConfiguration).$ref;
  return objectOf(objectOf(document.$defs)[textOf(reference).split('/').at(-1)!]);
}
