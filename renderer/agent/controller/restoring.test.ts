/*
 * Checks what a stored request looks like after `restoredRun`, and which role and tools a stage
 * may have. `begun` makes a fresh run from a text and lays the stored members over it, and the
 * tests then compare the restored run with what was put in. Some members must survive as they
 * were, such as the language and the sequence. Others are limited, refused or worked out anew:
 * step counts, the state of a plan, the route and the chosen tools. Everything runs in memory,
 * with no model and no project opened.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  adaptationContext,
  type ModelRepairIdentity,
} from '../../../config/contracts/agents/adaptation-identity.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { decideAgentRoute } from '../intent/route-decision.ts';
import { newControllerRun } from './new-request.ts';
import { createStageExecutionPlan } from './plans/create-plan.ts';
import { type AgentStageExecutionPlan, startPlanStage } from './plans/stage-plan.ts';
import { restoredRun } from './restoring.ts';
import { controllerRoleForStage, ownedToolAllowed, type RoleTexts } from './roles.ts';

/**
 * Maps each name to itself, so that a role's text is simply its name.
 */
const named = (...names: string[]) => Object.fromEntries(names.map((name) => [name, name]));
const TEXTS = {
  roles: named('router', 'planner', 'executor', 'verifier', 'comfyui-agent', 'media-agent'),
  contracts: named('semantic-judgement', 'media-evidence'),
  knowledge: {},
  documents: {},
} as unknown as RoleTexts;
const place = { projectId: 'film', canvasId: 'film', threadKey: 'chat' };
/**
 * The changes are spread last and replace whole members: a `route` given here isn't merged with
 * the one of the new run.
 */
const begun = (text: string, changes: object = {}): AgentControllerRun => ({
  ...newControllerRun({ place, text, context: '' }, 'local', TEXTS),
  ...changes,
});

test('each stage has its role, and the way of the request chooses among those that work', () => {
  const role = (stage: string, routeOwner?: string, requiredCapabilities?: string[]) =>
    controllerRoleForStage(stage, { routeOwner, requiredCapabilities });
  // The specialist's role is taken when `comfyui` is among the capabilities or none are given at
  // all. With `canvas` and `media` alone the same owner falls back to the executor, and a verifier
  // stays one whoever owns the route.
  const cases: [string, string][] = [
    [role('executor', 'comfy-specialist', ['canvas', 'comfyui']), 'comfyui-agent'],
    [role('executor', 'comfy-specialist', ['canvas', 'media']), 'executor'],
    [role('executor', 'comfy-specialist'), 'comfyui-agent'],
    [role('executor', 'skill-owned'), 'media-agent'],
    [role('executor', 'direct'), 'executor'],
    [role('verifier', 'skill-owned'), 'verifier'],
  ];
  for (const [found, meant] of cases) assert.equal(found, meant);
});

test('a request for a ComfyUI workflow may need any tool besides; whoever checks it changes nothing', () => {
  const said = 'Import the ComfyUI workflow from flow.json, run it and remove the background of the result';
  const decision = decideAgentRoute({ userText: said });
  // Also narrows the type, without which `decision.route` couldn't be read below.
  assert.ok(decision.kind === 'owned-route' && decision.route.routeOwner === 'comfy-specialist');
  // Every tool counts as visible, so a refusal can only come from the stage and the route.
  const mayUse = (stage: string, method: string) =>
    ownedToolAllowed(begun(said, { stage, route: decision.route }), method, { isVisible: () => true });
  for (const method of ['workspace.write', 'workflow.queue', 'image.edit', 'project.edit']) {
    assert.deepEqual([mayUse('executor', method), mayUse('verifier', method)], [true, false], method);
  }
  // What was written is looked at.
  for (const method of ['file.content.read', 'workspace.read']) assert.ok(mayUse('verifier', method), method);
});

test('a request that is taken up again keeps its language, and gets no more steps than it had', () => {
  assert.deepEqual([begun('改标题').workingLanguage, begun('Go on').workingLanguage], ['zh-CN', 'en']);
  // The text alone would give `en`, as the line above shows. That `zh-CN` is still there at the
  // end proves that the language is kept and not found again from the text.
  const stored = begun('Go on', { workingLanguage: 'zh-CN' });
  const policies = stored.configuration!.rolePolicies!;
  // What a new run grants the executor, and thus the ceiling for a restored one.
  const most = policies.executor!.maxSteps!;
  const withSteps = (maxSteps: number) =>
    restoredRun(
      { ...stored, configuration: { rolePolicies: { ...policies, executor: { maxSteps } } } },
      TEXTS,
    );
  assert.equal(withSteps(5).configuration?.rolePolicies?.executor?.maxSteps, 5);
  // The smaller number wins: 5 stays 5, while nine more than the ceiling comes back as the
  // ceiling.
  assert.equal(withSteps(most + 9).configuration?.rolePolicies?.executor?.maxSteps, most);
  assert.equal(withSteps(5).workingLanguage, 'zh-CN');
  // Counts have to be whole and not negative. A bad one is not corrected: the whole run is
  // refused.
  for (const counted of [{ providerTurnCount: -1 }, { roleStepCounts: { executor: 1.5 } }]) {
    assert.throws(() => restoredRun({ ...stored, ...counted }, TEXTS), /AGENT_CONTROLLER_STATE_INVALID/);
  }
});

test('a part of a plan that never heard of the end of its request has failed with it', () => {
  const workflow = { id: 'film', version: '1', stages: [{ id: 'script', goal: 'Write it' }] };
  // The stage has been started and nothing has ended it, while the run around it is stored as
  // failed. Restoring has to bring the two together, and leaves the sequence at 4.
  const plan = startPlanStage(createStageExecutionPlan(workflow), 'script');
  const restored = restoredRun(begun('做一支短剧', { status: 'failed', plan, sequence: 4 }), TEXTS);
  const { stages, workItems } = restored.plan as AgentStageExecutionPlan;
  assert.equal(stages[0]?.status, 'failed');
  assert.equal(workItems[0]?.error?.code, 'RESTORED_FAILED_STAGE');
  assert.equal(restored.sequence, 4);
});

test('what was added since may need other tools when the request is taken up again', () => {
  const input = { id: 'more', text: '再把它剪辑成一分钟，加字幕' };
  // The first event holds the words and the second only their id, so `more` is what ties them
  // together.
  const events = [
    { sequence: 1, at: 1, type: 'user.steering.accepted', detail: { input, requestId: 'x' } },
    { sequence: 2, at: 2, type: 'user.steering.applied', detail: { inputIds: ['more'], requestId: 'x' } },
  ];
  // No capability is stored, and the first text only asks to look at a video. `clip` can therefore
  // come only from the added wish to cut it to a minute.
  const route = { routeKind: 'direct', routeOwner: 'direct', artifact: 'general', requiredCapabilities: [] };
  const left = begun('看看这个视频', { events, stage: 'executor', route, loadedSkills: ['old'] });
  const restored = restoredRun(left, TEXTS);
  assert.deepEqual(restored.route?.requiredCapabilities, ['clip']);
  // The skills loaded for the earlier route are dropped with it.
  assert.deepEqual(restored.loadedSkills, []);
});

test('work on a card that fails isn’t confined to settings of models, and chooses its tools anew', () => {
  const identity: ModelRepairIdentity = {
    projectId: 'film',
    modelId: 'painter',
    agentProvider: 'local',
    agentModel: 'm',
    identityFingerprint: 'f',
  };
  const restored = (members: object) => {
    // `members` adds the failure of a card, or nothing, to the same identity, so the two cases
    // differ in that alone.
    const executionContext = adaptationContext({ ...identity, ...members });
    const route = { routeKind: 'direct', routeOwner: 'direct', artifact: 'x', requiredCapabilities: [] };
    const stored = { executionContext, route, sequence: 7, providerToolNames: ['canvas.get'] };
    const run = restoredRun(begun('Fix it', stored), TEXTS);
    return [run.route?.artifact, run.toolSelectionResetAt, run.providerToolNames];
  };
  const nodeFailure = { nodeId: 'n', operation: 'generate', phase: 'submitted', code: 'X' };
  // With a failed card the route becomes general, the stored tool names go, and the reset is
  // marked at 7, the sequence of the stored run. Without one the route is held to the model's
  // configuration and the tool names stay. The stored artifact `x` survives in neither case.
  assert.deepEqual(restored({ nodeFailure }), ['general', 7, undefined]);
  assert.deepEqual(restored({}), ['model.configuration', undefined, ['canvas.get']]);
});
