// How the local models of one family are run: which files it takes, what it makes, and how its worker is reached.
import type { AdapterPackageFacts } from './adapter-package.ts';
import type { AudioControlCapabilities } from './audio-controls.ts';
import type { MediaControlCapabilities } from './media-controls.ts';

export const ADAPTER_MANIFEST_SCHEMA = 'fabrio.model-adapter.v1';

/** What a model makes: a media kind, or text. */
export type AdapterKind = 'image' | 'video' | 'audio' | '3d' | 'llm';
export type AdapterOperation = 'generate' | 'edit' | 'voice-change';
export type RuntimeEngine = 'independent' | 'comfyui-library';

export type ConditioningKind = 'image' | 'video' | 'audio';
export type ConditioningRole = 'reference' | 'first-frame' | 'last-frame';

/** Media that steer a generation, and how many of them a model takes. */
export interface ConditioningCapability {
  readonly kind: ConditioningKind;
  readonly roles: readonly ConditioningRole[];
  readonly maxItems: number;
  readonly inputFormat?: 'wav';
}

export interface AdapterVoice {
  readonly id: string;
  readonly name: string;
  readonly kind: 'builtin' | 'cloned';
  readonly language?: string;
  readonly accent?: string;
  readonly gender?: string;
  readonly age?: string;
  readonly description?: string;
}

export interface AdapterVoiceCatalog {
  readonly voices: readonly AdapterVoice[];
  readonly referenceAudio: boolean;
  /** The worker is asked for its voices when it runs. */
  readonly discovery?: 'metadata';
  readonly task?: 'speech' | 'voice-change' | 'music';
  readonly voiceRequired?: boolean;
  readonly voiceDesign?: true;
  readonly defaultVoiceId?: string;
  readonly referenceTextRequired?: boolean;
  readonly capabilities?: AudioControlCapabilities;
}

export interface StdioRuntime {
  readonly transport: 'stdio-json';
  readonly engine?: RuntimeEngine;
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd?: string;
}

export interface LoopbackRuntime {
  readonly transport: 'loopback-http';
  readonly engine?: RuntimeEngine;
  readonly endpoint: string;
}

/** One of the application's own workers, on an interpreter that is found when it is needed. */
export interface SharedPythonRuntime {
  readonly transport: 'shared-python';
  readonly worker: string;
  readonly version: 1;
}

export type AdapterRuntime = StdioRuntime | LoopbackRuntime | SharedPythonRuntime;

export interface AdapterManifest {
  readonly $schema: typeof ADAPTER_MANIFEST_SCHEMA;
  readonly id: string;
  readonly family: string;
  readonly kind: AdapterKind;
  readonly label: string;
  /** Extensions without their dot. */
  readonly formats: readonly string[];
  readonly operations: readonly AdapterOperation[];
  readonly conditioning: readonly ConditioningCapability[];
  readonly voiceCatalog?: AdapterVoiceCatalog;
  readonly capabilities?: MediaControlCapabilities;
  readonly match: {
    readonly filePatterns: readonly string[];
    readonly pathPatterns: readonly string[];
    readonly package?: AdapterPackageFacts;
  };
  readonly runtime: AdapterRuntime;
  /** Empty for one that was never stored. */
  readonly sourceFile: string;
}

/** Declarations from one place, and those among them that can't be used. */
export interface AdapterDeclarations {
  readonly accepted: readonly AdapterManifest[];
  readonly rejected: readonly { readonly file: string; readonly error: string }[];
}
