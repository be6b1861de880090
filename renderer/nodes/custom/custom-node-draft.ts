// What stands in the form in which a kind of node is declared.
import type {
  CustomNodeDataType,
  CustomNodePreviewKind,
} from '../../../config/canvas-model/kinds/custom-nodes.ts';
import type { CustomNodeDefinition } from '../../canvas-engine/custom-nodes/custom-node-definition.ts';

export interface CustomNodeDraft {
  name: string;
  description: string;
  instruction: string;
  /**
   * One text as it is typed, not a list: ['glb', 'png'] stands here as "glb, png", and is split
   * again on saving.
   */
  formats: string;
  inputTypes: CustomNodeDataType[];
  outputTypes: CustomNodeDataType[];
  previewKind: CustomNodePreviewKind;
}

/**
 * The port lists are the definition's own arrays, not copies, so an edit must put a new array in
 * place and never change one. isUnsavedDraft compares JSON text, which makes the order of these
 * keys count: an edited draft has to keep it.
 */
export const customNodeDraft = (definition: CustomNodeDefinition | undefined): CustomNodeDraft => ({
  name: definition?.name ?? '',
  description: definition?.description ?? '',
  instruction: definition?.instruction ?? '',
  formats: definition?.formats.join(', ') ?? '',
  inputTypes: definition?.inputTypes ?? ['asset'],
  outputTypes: definition?.outputTypes ?? ['asset'],
  previewKind: definition?.previewKind ?? 'none',
});

/** Whether closing the form would lose something. */
export const isUnsavedDraft = (
  draft: CustomNodeDraft,
  definition: CustomNodeDefinition | undefined,
): boolean => JSON.stringify(draft) !== JSON.stringify(customNodeDraft(definition));
