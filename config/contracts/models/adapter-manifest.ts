// How the local models of one family are run: which files it takes, what it makes, and how its worker is reached.

import * as s from '../schema.ts';
import type { AdapterPackageFacts } from './adapter-package.ts';
import type { AudioControlCapabilities } from './audio-controls.ts';
import type { GenerationOperation } from './generation-operations.ts';
import type { MediaControlCapabilities } from './media-controls.ts';

export const ADAPTER_MANIFEST_SCHEMA = 'fabrio.model-adapter.v1';

/** What a model makes: a media kind, or text. */
export type AdapterKind = 'image' | 'video' | 'audio' | '3d' | 'llm';
export type RuntimeEngine = 'independent' | 'comfyui-library';

export const MAX_CONDITIONING_ITEMS = 8;

/** Media that steer a generation, and how many of them a model takes. */
const CONDITIONING = s.closed({
  kind: s.oneOf('image', 'video', 'audio'),
  roles: s.list(s.oneOf('reference', 'first-frame', 'last-frame'), 1),
  maxItems: s.wholeBetween(1, MAX_CONDITIONING_ITEMS),
  inputFormat: s.optional(s.oneOf('wav')),
});
/** One for each kind of media. */
export const CONDITIONING_CAPABILITIES = s.where(
  s.list(s.where(CONDITIONING, fitsKind), 0, 3),
  (entries) => new Set(entries.map(({ kind }) => kind)).size === entries.length,
);

export type ConditioningCapability = s.Of<typeof CONDITIONING>;
export type ConditioningKind = ConditioningCapability['kind'];
export type ConditioningRole = ConditioningCapability['roles'][number];

function fitsKind({ kind, roles, inputFormat }: ConditioningCapability): boolean {
  return (
    (inputFormat === undefined || kind === 'audio') &&
    new Set(roles).size === roles.length &&
    (kind === 'image' || roles.every((role) => role === 'reference'))
  );
}

export const ADAPTER_VOICE = s.closed({
  id: s.labelUpTo(120),
  name: s.labelUpTo(120),
  kind: s.oneOf('builtin', 'cloned'),
  language: s.optional(s.labelUpTo(40)),
  accent: s.optional(s.labelUpTo(40)),
  gender: s.optional(s.labelUpTo(40)),
  age: s.optional(s.labelUpTo(40)),
  description: s.optional(s.labelUpTo(240)),
});
export type AdapterVoice = s.Of<typeof ADAPTER_VOICE>;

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
  readonly operations: readonly GenerationOperation[];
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
  /** The digest of a program that nobody has chosen here: it came with this file, and its user reads first what is started. */
  readonly unread?: string;
}

/** Declarations from one place, and those among them that can't be used. */
export interface AdapterDeclarations {
  readonly accepted: readonly AdapterManifest[];
  readonly rejected: readonly { readonly file: string; readonly error: string }[];
}
