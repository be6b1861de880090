// What the application knows of Qwen3-TTS: its settings form, its three tasks, and what a whole package holds.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { AdapterVoiceCatalog } from '../../../../config/contracts/models/adapter-manifest.ts';
import { parseCatalogJson } from '../../../files/catalog-files.ts';

/**
 * Reads the settings file of the clone models and offers it as one typed contract, whose shape is
 * asserted and not checked here, so a wrong file shows only where a member is used.
 */
export const QWEN_TTS_CLONE_RUNTIME_SCHEMA = 'fabrio.qwen3-tts-clone.runtime.v1';
export const QWEN_WORKER = 'qwen_tts_clone_worker.py';

export type QwenTask = 'base' | 'custom_voice' | 'voice_design';

export interface QwenTaskFacts {
  family: string;
  label: string;
  modelSizes: string[];
  defaultVoice?: string;
}

export interface QwenCloneContract {
  /** The settings form. */
  schema: JsonObject & {
    properties: Record<string, JsonObject> & {
      device: { pattern: string };
      dtype: { enum: string[] };
      language: { enum: string[]; default: string };
    };
  };
  family: string;
  tasks: Record<QwenTask, QwenTaskFacts>;
  modelIdentity: JsonObject;
  /**
   * Keyed by the size as config.json writes it; the value is the text that an adapter's label
   * shows after "Qwen3-TTS".
   */
  supportedModelSizes: Record<string, string>;
  requiredModelFiles: string[];
  requiredTokenizerFiles: string[];
  requiredPackages: string[];
  voiceCatalog: AdapterVoiceCatalog;
  /** Where a request describes the voice that it wants. */
  instructionControl: { key: string };
  voiceDesignDefaultInstruction: string;
}

export function readQwenCloneContract(configRoot: string): QwenCloneContract {
  const schema = parseCatalogJson(readFileSync(join(configRoot, 'model-audio-clone.json'))) as JsonObject;
  // The members of "x-fabrio" are laid beside the whole form, which also still holds them under
  // that key.
  return { schema, ...(schema['x-fabrio'] as object) } as QwenCloneContract;
}

/**
 * Gives the first task whose family matches, and undefined for a family that belongs to none.
 */
export function taskOfFamily(contract: QwenCloneContract, family: string): QwenTask | undefined {
  const tasks = Object.keys(contract.tasks) as QwenTask[];
  return tasks.find((task) => contract.tasks[task].family === family);
}
