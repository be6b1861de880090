// What each role is told, as it stands in its file.

import { stageDocuments } from './plans/stage-references.ts';
import type { RoleTexts } from './roles.ts';
import comfyuiAgent from './texts/comfyui-agent.md?raw';
import executor from './texts/executor.md?raw';
import internalProtocol from './texts/internal-protocol.md?raw';
import mediaAgent from './texts/media-agent.md?raw';
import mediaEvidence from './texts/media-evidence.md?raw';
import planner from './texts/planner.md?raw';
import router from './texts/router.md?raw';
import semanticJudgement from './texts/semantic-judgement.md?raw';
import adTvc from './texts/stages/ad-tvc.md?raw';
import dramaSeries from './texts/stages/drama-series.md?raw';
import mv from './texts/stages/mv.md?raw';
import pipelines from './texts/stages/pipelines.md?raw';
import verifier from './texts/verifier.md?raw';

export const ROLE_TEXTS: RoleTexts = {
  roles: {
    router,
    planner,
    executor,
    verifier,
    'comfyui-agent': comfyuiAgent,
    'media-agent': mediaAgent,
  },
  contracts: {
    'internal-protocol': internalProtocol,
    'semantic-judgement': semanticJudgement,
    'media-evidence': mediaEvidence,
  },
  stages: stageDocuments({ 'drama-series': dramaSeries, 'ad-tvc': adTvc, mv }, pipelines),
};
