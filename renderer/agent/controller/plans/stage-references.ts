// What whoever works on a stage gets to read about it.
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';

/** Texts by their paths. */
export type StageDocuments = Readonly<Record<string, string>>;

export interface WorkflowStageReference {
  readonly id: string;
  readonly workflowId: string;
  readonly stageId: string;
  readonly path: string;
  readonly content: string;
  readonly sha256: string;
}

const SUBTITLES = /字幕|subtitle|歌词|caption/i;
const pathOf = (workflowId: string, stageId: string) => `workflows/${workflowId}/references/${stageId}.md`;
const sharedPath = (name: string) => `workflows/_shared/${name}.md`;

/**
 * The stage's own text comes first, then the shared ones. For 'post' with a user text that
 * mentions captions, these are the execution plan, the video merge and the subtitle pipeline.
 */
export function loadWorkflowStageReferences(
  documents: StageDocuments,
  workflowId: string,
  stageId: string,
  userText: string,
): WorkflowStageReference[] {
  const isPost = stageId === 'post';
  const shared = [
    'stage-execution-plan',
    ...(/anchor|asset/.test(stageId) ? ['asset-pipeline'] : []),
    ...(stageId === 'audio' || stageId === 'music-prep' ? ['audio-pipeline'] : []),
    ...(isPost ? ['video-merge'] : []),
    ...(isPost && SUBTITLES.test(userText) ? ['subtitle-pipeline'] : []),
  ];
  return [pathOf(workflowId, stageId), ...shared.map(sharedPath)].map((name) => {
    const content = documents[name];
    // An empty text counts as missing, and one missing text fails the whole load, so nobody works
    // from half of the references.
    if (!content) throw new Error('WORKFLOW_STAGE_REFERENCE_MISSING');
    // The prefix is added after the lookup, so the documents' keys must come without it.
    const path = `agent-${name}`;
    return { id: path, workflowId, stageId, path, content, sha256: sha256Hex(content) };
  });
}
