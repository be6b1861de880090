import { type NodeDraft, useNodeDraft } from '../frame/use-node-draft.ts';

export interface PromptDraft extends Pick<NodeDraft<string>, 'write' | 'commit'> {
  text: string;
}

/** The prompt that is being written for a node. */
export function usePromptDraft(projectId: string, stored: string, save: (text: string) => void): PromptDraft {
  const { value, write, commit } = useNodeDraft({ projectId, stored, save, label: '提示词' });
  return { text: value, write, commit };
}
