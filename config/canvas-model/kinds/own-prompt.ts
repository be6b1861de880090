import type { NodeData } from '../../contracts/node-data/node-data.ts';

/** What is written in the node itself, in the order in which a run reads it. */
export const ownPromptText = ({ operation, editInstruction, text, prompt }: NodeData): string =>
  (operation === 'edit' && editInstruction) || text || prompt || '';
