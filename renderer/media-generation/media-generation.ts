// The executor of the page, with every road that it knows.
import { getLocalBackend } from '../backend/local-backend.ts';
import { rememberLastUsedMediaRoute } from '../settings/chosen-media-routes.ts';
import { announceTaskCompletion } from '../settings/completion-notices.ts';
import {
  createMediaGenerationExecutor,
  type ExecuteMediaGeneration,
} from './executor/execute-media-generation.ts';
import type { GenerationRoad } from './executor/generation-run.ts';
import { withVoiceReference } from './executor/voice-reference.ts';
import { recoverEarlierAttempt } from './recovery/earlier-attempt.ts';
import { cloudProviderRoad } from './roads/cloud-provider.ts';
import { codexImageRoad } from './roads/codex-image.ts';
import { comfyWorkflowRoad } from './roads/comfy-workflow.ts';
import { localAdapterRoad } from './roads/local-adapter.ts';

/**
 * The executor below gets this very array, so a road that is left out here is unknown to it. The
 * type keeps callers from changing the list, but the array itself is not frozen.
 */
export const GENERATION_ROADS: readonly GenerationRoad[] = [
  codexImageRoad,
  comfyWorkflowRoad,
  localAdapterRoad,
  cloudProviderRoad,
];

/**
 * Built once, when the module is first loaded, so everyone who imports it shares one executor. It
 * gets `getLocalBackend` as a function and not a backend that was already chosen.
 */
export const executeMediaGeneration: ExecuteMediaGeneration = createMediaGenerationExecutor({
  backendOf: getLocalBackend,
  recoverEarlier: recoverEarlierAttempt,
  prepareVoice: withVoiceReference,
  roads: GENERATION_ROADS,
  rememberLastUsedMediaRoute,
  announceTaskCompletion,
});
