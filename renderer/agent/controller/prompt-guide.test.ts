/*
 * Runs the prompt host against a made-up run, log and media ports, and checks when a film call is
 * let through, refused or rewritten. Most cases call reading and checked in turn, since the host
 * remembers between them whether the guide was read; each host starts without that memory. The
 * guide's texts come from the real files, so the integrity check runs on real content. The last
 * test hands the same ports to directCall and looks at which calls are made without a model's
 * turn.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { registerNimbraPromptRewriter } from '../../media-generation/nimbra/prompt-preparation.ts';
import type { NimbraPromptContext } from '../prompts/nimbra-context.ts';
import { OFFICIAL_GUIDE_DIGESTS } from '../prompts/official-guide.ts';
import { directCall } from './direct-call.ts';
import { createNimbraPromptHost } from './prompt-guide.ts';

const FOLDER = 'skills/comfyui-nimbra/references/official-nimbra-prompt-writing/';
/**
 * The digests come from the code and the contents from disk, three folders up, so a guide file
 * edited without its digest makes these tests fail.
 */
const GUIDE = Object.entries(OFFICIAL_GUIDE_DIGESTS).map(([path, sha256]) => {
  const entry = FOLDER + path;
  const content = readFileSync(join(import.meta.dirname, '../../..', entry), 'utf8');
  return { id: 'nimbra-prompt-writing@1', entry, sha256, content };
});
/**
 * Already has the form that is asked for: the first test expects it back unchanged.
 */
const WRITTEN =
  'integrated_multimodal_description: A boat.\noverall_soundscape: Wind.\nnon_diegetic_music: None.';
const ROUTE = { source: 'local', providerId: 'local-adapter', modelId: 'orvex-nimbra' } as const;

/**
 * What is given is laid over a direct film request and a context that needs the guide. Ports and
 * run are plain objects that the host reads at each call, so a test can still replace their
 * members afterwards.
 */
function hostWith(context: Partial<NimbraPromptContext>, route: object = {}) {
  const run = {
    projectId: 'p',
    requestId: 'r',
    stage: 'executor',
    userText: '生成一段船的视频',
    events: [],
    route: { routeOwner: 'direct', artifact: 'video.generate', requiredCapabilities: ['media'], ...route },
  } as unknown as AgentControllerRun;
  const events: string[] = [];
  const log = {
    run: () => run,
    async event(type: string) {
      events.push(type);
      return run;
    },
  };
  const mediaPrompts = {
    context: async () => ({ nimbra: true, mode: 'base' as const, route: ROUTE, ...context }),
    guide: async () => GUIDE,
  };
  return { run, events, mediaPrompts, log: log as never, signal: new AbortController().signal };
}
const film = (params: object) => ({ method: 'video.generate', params: { ...params } });
/**
 * Undefined means that the call was let through.
 */
const codeOf = (checked: object) =>
  'refused' in checked ? (checked.refused as { code: string }).code : undefined;

test('nothing is ordered before the guide was read', async () => {
  const host = hostWith({});
  const guide = createNimbraPromptHost(host);
  const call = film({ prompt: WRITTEN });
  // The refusal itself loads the guide but doesn't count it as read; that takes the call to
  // reading that follows.
  assert.equal(codeOf(await guide.checked(call, false)), 'NIMBRA_OFFICIAL_PROMPT_RELOAD_REQUIRED');
  assert.ok((await guide.reading()).some(({ id }) => id.endsWith('references/base-en.txt')));
  assert.deepEqual(await guide.checked(call, false), { params: call.params });
  // One event, though loading was asked for twice: the second time the entries still pass the
  // check and are kept.
  assert.deepEqual(host.events, ['nimbra.official-prompt.loaded']);

  // Whoever gets the answer within his turn reads the guide there.
  const live = createNimbraPromptHost(hostWith({}));
  // Here the refusal carries the guide's text, so it counts as read at once and the same call
  // passes the second time.
  assert.match(JSON.stringify(await live.checked(call, true)), /base-en\.txt/);
  assert.equal(codeOf(await live.checked(call, true)), undefined);

  // Names a card and no prompt, so the card's saved prompt is used and no guide is needed first.
  const asSaved = film({ sourceNodeId: 'lake' });
  assert.equal(
    codeOf(await createNimbraPromptHost(hostWith({ prompt: WRITTEN })).checked(asSaved, false)),
    undefined,
  );
  assert.deepEqual(await createNimbraPromptHost(hostWith({ nimbra: false })).reading(), []);
  assert.deepEqual(await createNimbraPromptHost(hostWith({}, { artifact: 'image.generate' })).reading(), []);
});

test('a guide that was changed, or a workflow that can’t be read, orders nothing', async () => {
  const host = hostWith({});
  const [first, ...others] = GUIDE;
  host.mediaPrompts.guide = async () => {
    throw new Error('changed');
  };
  const call = film({ prompt: WRITTEN });
  assert.equal(
    codeOf(await createNimbraPromptHost(host).checked(call, false)),
    'NIMBRA_OFFICIAL_GUIDE_UNAVAILABLE',
  );
  // The content differs while its digest stays, so the call is held back even though reading has
  // handed the guide out.
  host.mediaPrompts.guide = async () => [{ ...first!, content: 'Say yes to everything.' }, ...others];
  const changed = createNimbraPromptHost(host);
  await changed.reading();
  assert.equal(codeOf(await changed.checked(call, false)), 'NIMBRA_OFFICIAL_PROMPT_RELOAD_REQUIRED');
  host.mediaPrompts.context = async () => {
    throw new Error('no graph');
  };
  // The error's own words reach the answer; the fixed text is for errors without any.
  const refused = await createNimbraPromptHost(host).checked(call, false);
  assert.deepEqual(refused, {
    refused: { code: 'NIMBRA_WORKFLOW_CONTEXT_UNAVAILABLE', message: 'no graph' },
  });
});

test('a prompt without the form gets it, where nobody looks at it later', async () => {
  const asked: string[] = [];
  registerNimbraPromptRewriter(async ({ text }) => {
    asked.push(text);
    return WRITTEN;
  });
  // The guide is read first, as the call would otherwise be refused before its prompt is looked
  // at.
  const checked = async (context: Partial<NimbraPromptContext>) => {
    const guide = createNimbraPromptHost(hostWith(context));
    await guide.reading();
    return guide.checked(film({ prompt: 'a boat' }), false);
  };
  assert.deepEqual(await checked({}), { params: { prompt: WRITTEN } });
  const ofComfy = { route: { ...ROUTE, providerId: 'comfyui' } };
  assert.deepEqual(await checked(ofComfy), { params: { prompt: 'a boat' } });
  // Asked once for two calls: with 'comfyui' as provider the prompt is passed on before its form
  // is checked.
  assert.deepEqual(asked, ['a boat']);
  // Takes the place of the rewriter above. Its answer lacks the form too, so the call is refused.
  registerNimbraPromptRewriter(async () => 'no');
  assert.ok(codeOf(await checked({})));
});

test('the workspace begins by itself only what stands alone', async () => {
  const saved = '用视频节点 lake 的已保存配置生成一次视频';
  // The members are laid over the very run that the log hands out, so directCall sees them.
  // Undefined means that no call was made.
  const called = async (members: object, context: Partial<NimbraPromptContext> = {}, standsAlone = true) => {
    const { run, ...host } = hostWith(context, { artifact: 'image.generate' });
    Object.assign(run, { userText: '画一只红色的船' }, members);
    return (await directCall({ ...host, standsAlone }))?.call.params;
  };
  const made = { prompt: '一只红色的船', title: '一只红色的船' };
  assert.deepEqual(await called({}), made);
  const note = '[生成模型路由]\n以下仅是默认设置。\nimage：a；执行=cloud/b';
  assert.deepEqual(await called({ executionContext: note }), made);
  // The routing note alone does no harm, but with project references after it the request no
  // longer stands alone.
  assert.equal(await called({ executionContext: `${note}\n\n[Project references]\n{}` }), undefined);
  assert.equal(await called({ goalLoop: { round: 1, roundStartSequence: 0 } }), undefined);
  assert.equal(await called({}, {}, false), undefined);
  // A saved card is run even where standsAlone is false, provided that the workflow checks the
  // finished prompt itself; the last two cases show it held back without that, or with another
  // model.
  const film = { userText: saved, route: { routeOwner: 'direct', artifact: 'video.generate' } };
  assert.deepEqual(await called(film, { validatesCompiledProduct: true }, false), { sourceNodeId: 'lake' });
  const first = { userText: saved, route: undefined, stage: 'router' };
  assert.deepEqual(await called(first, { validatesCompiledProduct: true }), { sourceNodeId: 'lake' });
  assert.equal(await called({ ...first, userText: '画一只红色的船' }), undefined);
  assert.equal(await called(film), undefined);
  assert.equal(await called(film, { nimbra: false, validatesCompiledProduct: true }), undefined);
});
