// What a cloud service has made and been paid for reaches the canvas once, however often it is delivered.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, unlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

const home = mkdtempSync(join(tmpdir(), 'fabrio-provider-'));
/**
 * Both servers get the same folder, so that two processes work on the same projects.
 */
const env = { QUILLION_PROJECT_ROOT: home, QUILLION_PROJECTS_ROOT: home };
let server: TestServer;
let other: TestServer;

before(async () => {
  // Made beforehand, as the two servers start at the same time and would otherwise both find it
  // absent.
  mkdirSync(join(home, '.quillion'), { recursive: true });
  [server, other] = await Promise.all([startTestServer(env), startTestServer(env)]);
});
// Both servers must have stopped before the folder they share is removed.
after(async () => {
  await Promise.all([server.stop(), other.stop()]);
  server.remove();
  other.remove();
  rmSync(home, { recursive: true, force: true });
});

/**
 * One PNG frame of a single colour, which ffmpeg writes to standard output. Different colours give
 * different bytes, which is how a changed output is played.
 */
const picture = (color: string): string =>
  execFileSync('ffmpeg', [
    ...['-v', 'error', '-f', 'lavfi', '-i', `color=${color}:s=64x32`, '-frames:v', '1'],
    ...['-f', 'image2pipe', '-c:v', 'png', '-'],
  ]).toString('base64');

/**
 * Makes a project with one idle card and a task that belongs to it. `deliver` repeats the same
 * task unless `more` changes a field, and `to` picks the server that receives it.
 */
async function canvas(projectId: string) {
  const card = {
    id: 'card',
    type: 'image',
    position: { x: 0, y: 0 },
    size: { width: 300, height: 200 },
    data: { status: 'idle', aspectRatio: '1:1', slots: [], currentSlotIndex: 0 },
  };
  const created = await server.ask('/api/projects', {
    projectId,
    initialDocument: { nodes: [card], edges: [] },
  });
  assert.ok(created.ok !== false, created.error);
  const task = {
    projectId,
    kind: 'image',
    sourceNodeId: 'card',
    providerId: 'openai-image',
    modelId: 'gpt-image-1',
    providerTaskId: 'job/1',
    providerTaskSourceNodeId: 'card',
  };
  return {
    deliver: (base64: string, more = {}, to = server): Promise<Answer> =>
      to.ask('/api/media/materialize-generated-bytes', { ...task, base64, ...more }),
    open: () => server.ask(`/api/projects/${projectId}`),
  };
}

test('one task that two processes deliver at once is one picture, and stays it', async () => {
  const { deliver, open } = await canvas('once');
  const red = picture('red');
  // Two deliveries go to one process and one to the other, all at once, so a lock within a single
  // process would not be enough.
  const answers = await Promise.all([deliver(red), deliver(red, {}, other), deliver(red)]);
  for (const answer of answers) assert.equal(answer.ok, true, JSON.stringify(answer));
  assert.equal(new Set(answers.map(({ nodeId }) => nodeId)).size, 1);
  const { document, revision } = await open();
  const shown = document.nodes.filter(({ data }: Answer) => data.assetId === answers[0].assetId);
  assert.equal(shown.length, 1);

  const again = await deliver(red);
  // The revision hasn't moved either, so the repeat has written nothing to the canvas.
  assert.deepEqual([again.assetId, again.revision], [answers[0].assetId, revision]);
  // A task that was delivered keeps its picture; other bytes under the same id are refused.
  assert.equal((await deliver(picture('blue'))).error, 'PROVIDER_TASK_OUTPUT_IDENTITY_CHANGED');
  // Equal bytes from another task make another asset: the task decides, not the content.
  const next = await deliver(red, { providerTaskId: 'job/2' });
  assert.notEqual(next.assetId, again.assetId);
  unlinkSync(again.outputPath);
  const { assets } = await server.ask('/api/assets?projectId=once&include=metadata');
  const stored = assets.find(({ assetId }: Answer) => assetId === again.assetId).metadata.artifactPath;
  // The output and the stored file may be one and the same, in which case the first removal has
  // already done it.
  if (existsSync(stored)) unlinkSync(stored);
  // Although the bytes are in the request, a task once recorded isn't written again when its files
  // are gone.
  assert.equal((await deliver(red)).error, 'PROVIDER_TASK_OUTPUT_UNAVAILABLE');
});

test('a result lands in its card while somebody goes on with the canvas', async () => {
  const { deliver, open } = await canvas('busy');
  let isThere = false;
  // `finally` also runs when the delivery fails, so the loop below can't go on for ever.
  const delivery = deliver(picture('yellow')).finally(() => {
    isThere = true;
  });
  let written = 0;
  for (; !isThere; written += 1) {
    const { revision } = await open();
    const note = { id: `note-${written}`, type: 'text', data: { title: '', text: '' } };
    // The answer isn't looked at, since a note may lose against the delivery. What counts is that
    // the canvas keeps changing.
    await server.ask('/api/canvas/add-node', { projectId: 'busy', expectedRevision: revision, node: note });
  }
  const answer = await delivery;
  // More than one round shows that the canvas was in use while the delivery ran, and the picture
  // still went into the card.
  assert.deepEqual([answer.ok, answer.nodeId, written > 1], [true, 'card', true], JSON.stringify(answer));
});

test('an output that finds its node gone is kept and named; one that is none leaves nothing', async () => {
  const { deliver, open } = await canvas('gone');
  const green = picture('green');
  // JSON leaves out what is undefined, so this delivery names no source node for its task.
  const late = await deliver(green, { sourceNodeId: 'deleted', providerTaskSourceNodeId: undefined });
  assert.deepEqual(
    [late.ok, late.errorCode],
    [false, 'GENERATED_MEDIA_SOURCE_MISSING'],
    JSON.stringify(late),
  );
  // The delivery counts as failed, but the picture is on disk and the answer says where.
  assert.ok(existsSync(late.recoverableOutputPath));
  // The second case is just over 25 MiB: 26,214,401 bytes round up to 8,738,134 groups, or
  // 34,952,536 characters, which decode to 26,214,402 bytes. It names no task, because a task may
  // send more, as the next test shows.
  const refused: [code: string, base64: string, more?: object][] = [
    ['GENERATED_MEDIA_SIZE_INVALID', ''],
    [
      'GENERATED_MEDIA_SIZE_INVALID',
      'A'.repeat(Math.ceil((25 * 1024 ** 2 + 1) / 3) * 4),
      { providerTaskId: undefined },
    ],
    ['GENERATED_MEDIA_TARGET_INVALID', green, { kind: 'file' }],
    ['PROVIDER_TASK_IDENTITY_INVALID', green, { providerTaskSourceNodeId: '../x' }],
  ];
  for (const [code, base64, more] of refused) assert.equal((await deliver(base64, more)).error, code);
  assert.equal((await open()).document.nodes.length, 1);
});

test('a film that was paid for may be longer than what others send', async () => {
  const { deliver } = await canvas('film');
  // Matroska can be written to a pipe, whereas a plain MP4 needs an output that can be rewound.
  const film = execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    'testsrc=s=64x32:d=1',
    '-c:v',
    'libx264',
    '-f',
    'matroska',
    '-',
  ]);
  // The 26 MiB of zeros behind the film take it over the 25 MiB limit without a long encoding.
  const long = Buffer.concat([film, Buffer.alloc(26 * 1024 ** 2)]).toString('base64');
  const { ok, error } = await deliver(long, { kind: 'video' });
  assert.equal(ok, true, error);
  // The same bytes without a task id are too large, so the id is what raises the limit.
  const unasked = await deliver(long, { kind: 'video', providerTaskId: undefined });
  assert.equal(unasked.error, 'GENERATED_MEDIA_SIZE_INVALID');
});

test('a dialogue takes the place of its node’s sound only when it is that dialogue', async () => {
  // The third line is only a space and isn't spoken, so takes for a and b make the script
  // complete.
  const audioDialogueDraft = {
    modelId: 'voices',
    roles: [{ id: 'fox', name: 'Fox', voiceId: 'v' }],
    lines: ['a', 'b', 'c'].map((id) => ({
      id,
      text: id === 'c' ? ' ' : `line ${id}`,
      roleId: 'fox',
      direction: '',
      pauseMs: 0,
    })),
  };
  const node = {
    id: 'talk',
    type: 'audio',
    position: { x: 0, y: 0 },
    size: { width: 300, height: 200 },
    data: { status: 'idle', duration: 0, text: 'talk', audioDialogueDraft },
  };
  const projectId = 'dialogue';
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [node], edges: [] } });
  const wave = execFileSync('ffmpeg', [
    ...['-v', 'error', '-f', 'lavfi', '-i', 'sine=duration=1:sample_rate=24000', '-fflags', '+bitexact'],
    ...['-flags:a', '+bitexact', '-ac', '1', '-c:a', 'pcm_s16le', '-f', 'wav', join(home, 'talk.wav')],
  ]);
  // The sound goes into a file, so nothing may come on standard output.
  assert.equal(wave.length, 0);
  const bytes = readFileSync(join(home, 'talk.wav'));
  // A RIFF header holds at byte 4 the length of everything after that field, which is the file
  // less its first 8 bytes.
  bytes.writeUInt32LE(bytes.length - 8, 4);
  const take = (id: string, start: number) => ({ id, signature: 'a'.repeat(64), start, frames: 12_000 });
  // At 24,000 frames a second each take lasts half a second: a fills 0 to 12,000 and b 12,000 to
  // 24,000, which is the whole sound without a gap.
  const takes = [take('a', 0), take('b', 12_000)];
  // Reads the revision for each attempt, so a refusal is about the dialogue and not about a
  // conflict. A mix given in `more` replaces the whole default one.
  const deliver = async (more: object = {}): Promise<Answer> => {
    const { revision: expectedRevision } = await server.ask(`/api/projects/${projectId}`);
    return server.ask('/api/media/materialize-generated-bytes', {
      projectId,
      kind: 'audio',
      sourceNodeId: 'talk',
      expectedRevision,
      base64: bytes.toString('base64'),
      providerId: 'local-adapter',
      modelId: 'voices',
      operation: 'generate',
      outputBinding: 'replace-source',
      generationRecipe: { sourceNodeId: 'talk', data: node.data },
      audioDialogueMix: { takes },
      ...more,
    });
  };
  // A model other than the draft's, a script whose line a has no take, a take b that starts at
  // 6000 while a lasts until 12,000, and a source asset that doesn't exist.
  const refused: [code: string, more: object][] = [
    ['AUDIO_DIALOGUE_MIX_TARGET_INVALID', { modelId: 'other' }],
    ['AUDIO_DIALOGUE_MIX_SCRIPT_MISMATCH', { audioDialogueMix: { takes: takes.slice(1) } }],
    ['AUDIO_DIALOGUE_MIX_INVALID', { audioDialogueMix: { takes: [takes[0], take('b', 6000)] } }],
    ['AUDIO_DIALOGUE_SOURCE_INVALID', { audioDialogueMix: { takes, source: { assetId: 'asset:x', takes } } }],
  ];
  for (const [code, more] of refused) assert.equal((await deliver(more)).error, code);
  // The refusals come before any output is written, not after it with a clean-up.
  assert.deepEqual(readdirSync(join(home, projectId, 'exports')), [], 'nothing was written');
  const made = await deliver();
  assert.equal(made.ok, true, JSON.stringify(made).slice(0, 400));
  const { document } = await server.ask(`/api/projects/${projectId}`);
  // Still one node: the sound went into the dialogue's own node instead of a new one beside it.
  assert.deepEqual([document.nodes.length, document.nodes[0].data.assetId], [1, made.assetId]);
  const { assets } = await server.ask(`/api/assets?projectId=${projectId}&include=metadata`);
  const { metadata: asset } = assets.find(({ assetId }: Answer) => assetId === made.assetId);
  // The stored mix also names the asset it belongs to, which the request could not know yet.
  assert.deepEqual([asset.label, asset.audioDialogueMix], ['多人配音', { takes, assetId: made.assetId }]);
});
