// What the application knows of CosyVoice, from its own files.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { AudioControlCapabilities } from '../../../config/contracts/models/audio-controls.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';

export interface CosyVoiceSettings {
  /** The mark that each answer about a runtime's controls carries. */
  readonly schema: string;
  readonly emotionOptions: readonly {
    readonly value: string;
    readonly label: string;
    readonly instruction: string;
  }[];
  readonly voicePack: {
    /** Below the folder of a runtime. */
    readonly relativeDirectories: readonly string[];
    readonly maximumFiles: number;
    readonly format: string;
  };
  /** What every runtime takes. */
  readonly controls: AudioControlCapabilities;
  /** Stored with what was spoken. */
  readonly capabilities: Readonly<JsonObject>;
  readonly modelPackages: readonly CosyModelPackage[];
  readonly requiredPackageFiles: readonly string[];
}

/** One way in which the files of a model lie in their folder. */
export interface CosyModelPackage {
  readonly yaml: string;
  readonly speechTokenizer: string;
  readonly modelClass: string;
}

export function readCosyVoiceSettings(configRoot: string): CosyVoiceSettings {
  const read = (name: string) => objectOf(parseCatalogJson(readFileSync(join(configRoot, name))));
  const { cosyVoice } = read('model-audio-speech.json');
  const { 'x-cosyvoice': controls } = read('model-audio-clone.json');
  return Object.freeze({ ...objectOf(cosyVoice), ...objectOf(controls) }) as unknown as CosyVoiceSettings;
}
