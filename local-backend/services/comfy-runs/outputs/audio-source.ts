/*
 * The sound that a run makes may replace that of the node it was asked for at. People go on editing meanwhile: what the sound
 * is made from is captured before the run, checked when its prompt leaves, and checked again when the sound is there.
 */
import {
  type AudioGenerationRecipe,
  audioGenerationRecipe,
  audioGenerationRecipeMatches,
  audioOutputBinding,
} from '../../../../config/canvas-model/kinds/audio-recipe.ts';
import type { ComfyRunReceipt, PromotedOutput } from '../../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest } from '../../../../config/contracts/comfy/product-execution.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../../../../config/contracts/project-answers.ts';
import { GENERATED_OUTPUT_RUN_GUARD } from '../../../repositories/writes/host-write-guards.ts';

export interface AudioSourceRepository {
  openProject(projectId: string, view?: { canvasId?: string }): Promise<ProjectSnapshot>;
  captureGeneratedOutputState(
    projectId: string,
    expectedRevision: number | undefined,
    sourceNodeId: string,
    canvasId: string | undefined,
    options: object,
  ): Promise<object>;
  // The state is only handed on: it is what the project's store has made.
  validateGeneratedOutputState(
    projectId: string,
    state: never,
    context: never,
    guard: unknown,
  ): Promise<{ valid: boolean }>;
  restoreGeneratedOutputBasis(
    projectId: string,
    state: never,
    context: never,
    guard: unknown,
  ): Promise<object>;
}

export interface AudioPreparation {
  outputBinding?: string;
  audioOutputBasis?: JsonObject;
  /** The settings of the node that the sound is made from. */
  audioGenerationRecipe?: AudioGenerationRecipe;
}

/** What a node is given with its first sound, if it says nothing of these. */
const IMPORTED = { text: '', speakerVoice: '', speed: 1, pitch: 0 };
const invalid = () => new Error('generated_output_basis_invalid');

export function createAudioSource(repository: AudioSourceRepository) {
  return Object.freeze({
    /** Without a run nothing is captured: there is nothing to come back to. */
    async prepare(request: CompiledRequest, projectId: string, runId?: string): Promise<AudioPreparation> {
      const { snapshot, contextTextBindings = [] } = request.productExecution ?? {};
      const operation = request.operation ?? snapshot?.operation;
      const outputBinding =
        request.outputBinding === undefined
          ? undefined
          : audioOutputBinding(operation, request.outputBinding);
      const replaces = outputBinding === 'replace-source';
      const sourceNodeId = textOf(request.sourceNodeId);
      const canvasId = isNonEmptyText(request.canvasId) ? request.canvasId : undefined;
      const others = [
        ...listOf(request.audioTextSourceNodeIds),
        ...listOf(request.sourceBindings).map((binding) => objectOf(binding).sourceNodeId),
      ].filter((id) => isNonEmptyText(id) && id !== sourceNodeId);
      const audioOutputBasis =
        replaces && runId
          ? await repository.captureGeneratedOutputState(projectId, undefined, sourceNodeId, canvasId, {
              runId,
              operation: 'generate',
              outputBinding,
              includeContextTextSources: contextTextBindings.length > 0,
              sourceNodeIds: [...new Set(others)],
              sourceAssetIds: isNonEmptyText(request.sourceAssetId) ? [request.sourceAssetId] : [],
            })
          : undefined;

      const document = sourceNodeId && (await repository.openProject(projectId, { canvasId })).document;
      const source = document ? document.nodes.find(({ id }) => id === sourceNodeId) : undefined;
      const { generationRecipe } = request;
      if (replaces && generationRecipe && !audioGenerationRecipeMatches(generationRecipe, source)) {
        throw new Error('generated_output_recipe_changed');
      }
      const recipe = audioGenerationRecipe(source);
      return {
        ...(outputBinding && { outputBinding }),
        ...(audioOutputBasis && { audioOutputBasis: audioOutputBasis as JsonObject }),
        ...(recipe && { audioGenerationRecipe: recipe }),
      };
    },

    /** Fails when the source has changed since `prepare`. */
    async validate(
      { sourceNodeId }: JsonObject,
      { projectId, runId }: { projectId: string; runId: string },
      { audioOutputBasis, outputBinding }: AudioPreparation,
    ): Promise<void> {
      if (!audioOutputBasis) return;
      const context = { runId, operation: 'generate', outputBinding, sourceNodeId };
      await repository.validateGeneratedOutputState(
        projectId,
        audioOutputBasis as never,
        context as never,
        GENERATED_OUTPUT_RUN_GUARD,
      );
    },

    /** The permission to replace the source's sound. */
    async replacementBasis(run: ComfyRunReceipt): Promise<object> {
      const { projectId, audioOutputBasis, sourceReferences } = run;
      const usesContext = sourceReferences?.some(({ kind, role }) => kind === 'text' && role === 'context');
      if (!audioOutputBasis || (usesContext && audioOutputBasis.contextResolutionVersion !== 1)) {
        throw invalid();
      }
      return repository.restoreGeneratedOutputBasis(
        projectId,
        audioOutputBasis as never,
        contextOf(run) as never,
        GENERATED_OUTPUT_RUN_GUARD,
      );
    },

    /** Whether the source node still lacks a sound that is made from what it now says. */
    async isGenerationRequired(run: ComfyRunReceipt, outputs: readonly PromotedOutput[]): Promise<boolean> {
      const { projectId, sourceNodeId, outputBinding, audioOutputBasis } = run;
      const hasSound = outputs.some(({ mediaType }) => mediaType === 'audio');
      if (outputBinding === 'derive' || !sourceNodeId || !hasSound) return false;
      if (outputBinding !== 'replace-source' || !audioOutputBasis) return true;
      const { sourceNodeIds = [], promptId, workflowId } = run;
      const { audioGenerationRecipe: recipe } = run;
      const generationRecipe = { ...recipe, data: { ...IMPORTED, ...recipe?.data } };
      const settled = { sourceNodeIds, generationRecipe, promptId, workflowId, settledOutputs: outputs };
      const isValid = (more: object) =>
        repository.validateGeneratedOutputState(
          projectId,
          audioOutputBasis as never,
          { ...contextOf(run), ...more } as never,
          GENERATED_OUTPUT_RUN_GUARD,
        );
      if ((await isValid(settled)).valid) return false;
      // The same sound once more changes nothing: the source is as it was before the run.
      const isUnchanged = await isValid({}).then(
        () => true,
        () => false,
      );
      return !(isUnchanged && outputs.some(({ nodeId }) => nodeId === sourceNodeId));
    },
  });
}

const contextOf = ({ runId, generationOperation, outputBinding, sourceNodeId }: ComfyRunReceipt) => ({
  runId,
  operation: generationOperation,
  outputBinding,
  sourceNodeId,
});
