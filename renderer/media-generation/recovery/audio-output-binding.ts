// Whether a sound may still take the place of the one in its node. People go on changing the node while it is made.
import {
  type AudioGenerationRecipe,
  audioGenerationRecipeMatches,
  isAudioGenerationRecipe,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';

export interface AudioOutputRecord {
  recipe?: unknown;
  operation?: string;
  outputBinding?: string;
}

export interface ExpectedAudioOutput {
  sameRoute: boolean;
  operation: string;
  binding: string;
}

export interface AudioOutputBindingOfRecord {
  /** It gets a node of its own. */
  detached: boolean;
  output: {
    operation: string;
    outputBinding: string;
    generationRecipe?: AudioGenerationRecipe;
    generationParametersUnknown?: true;
  };
}

export function audioOutputBindingOfRecord(
  { recipe: told, operation = 'generate', outputBinding }: AudioOutputRecord,
  source: Pick<CanvasNode, 'id' | 'type' | 'data'>,
  expected: ExpectedAudioOutput,
): AudioOutputBindingOfRecord {
  const recipe = isAudioGenerationRecipe(told) && told.sourceNodeId === source.id ? told : undefined;
  const isSame =
    recipe !== undefined &&
    expected.sameRoute &&
    operation === expected.operation &&
    outputBinding === expected.binding &&
    audioGenerationRecipeMatches(recipe, source);
  return {
    detached: !isSame,
    output: {
      operation,
      outputBinding: isSame ? expected.binding : 'derive',
      ...(recipe ? { generationRecipe: recipe } : { generationParametersUnknown: true }),
    },
  };
}
