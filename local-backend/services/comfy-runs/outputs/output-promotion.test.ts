// What people do with the first results of a run while the others still come.
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { duplicateCanvasNode } from '../../../../config/canvas-model/edits/duplicate-nodes.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  awaitsItsNode,
  type ComfyRunOutput,
  comfyOutputMediaType,
} from '../../../../config/contracts/comfy/comfy-run.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { createProjectFileStorage } from '../../../files/project-file-storage.ts';
import { createTestMedia } from '../../../media/test-media.ts';
import { canvas, textNode } from '../../../repositories/database/test-project.ts';
import { createProjectStoreManager } from '../../../repositories/manager/manager.ts';
import { createFileService } from '../../files/file-service.ts';
import { createCanvasService } from '../../projects/canvas-service.ts';
import { createProjectEventBus } from '../../projects/project-event-bus.ts';
import { createComfyRunRepository } from '../run-repository.ts';
import { createAudioSource } from './audio-source.ts';
import { createComfyOutputPromotionService, type PromotionCollaborators } from './output-promotion.ts';

/**
 * The run id is fixed because the ids of the results are derived from the run and their index, so
 * a repeated promotion in one test has to meet the same ids again.
 */
const projectId = 'film';
const runId = '11111111-2222-4333-8444-555555555555';
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const card: CanvasNode = {
  id: 'card',
  type: 'image',
  position: { x: 0, y: 0 },
  size: { width: 300, height: 200 },
  data: { status: 'generating', slots: [], currentSlotIndex: 0 },
};

/** A finished run of two pictures for the card; the second can't be fetched at first. */
async function halfPromoted(context: TestContext, second = 'two.png') {
  // One temporary folder serves the project store, the run repository and the file storage, so
  // what one call leaves behind is there for the next one.
  const root = mkdtempSync(join(tmpdir(), 'fabrio-promotion-'));
  const repository = createProjectStoreManager(root);
  const runRepository = createComfyRunRepository(root);
  // The stores are closed before their folder is deleted, so nothing still holds files in it.
  context.after(() => {
    repository.close();
    runRepository.dispose();
    rmSync(root, { recursive: true, force: true });
  });
  await repository.createProject(projectId, canvas(textNode('a'), card));
  const outputs = ['one.png', second].map(
    (filename): ComfyRunOutput => ({
      nodeId: '9',
      kind: 'images',
      filename,
      subfolder: '',
      type: 'output',
      mediaType: comfyOutputMediaType(filename),
    }),
  );
  // The run is stored as succeeded, with both outputs and the card as its source. So promotion
  // passes its status check and has the card as the empty node that the first picture may fill.
  await runRepository.create(projectId, {
    schemaVersion: 1,
    runId,
    projectId,
    workflowId: 'user:fox.json',
    promptId: 'q',
    outputs,
    sourceNodeId: 'card',
    status: 'succeeded',
    createdAt: 1,
    updatedAt: 1,
  });
  const fileStorage = createProjectFileStorage(undefined, { projectsRoot: root });
  // These three switches are read on each call, so a test can change how the outside world behaves
  // after the service was built.
  let isAway = true;
  let answer: Response | undefined;
  let isDiskFull = false;
  const fileService = createFileService(repository, fileStorage);
  const { promote } = createComfyOutputPromotionService({
    projectRepository: repository,
    runRepository,
    fileStorage,
    fileService: {
      // The disk fills up only at the commit. By then the download is staged, which is the state
      // in which a failure record can keep the file for the next try.
      async commit(...asked: Parameters<typeof fileService.commit>) {
        if (isDiskFull) throw new Error('ENOSPC: no space left on device');
        return fileService.commit(...asked);
      },
    },
    canvasService: createCanvasService(repository, createProjectEventBus()),
    audioSource: createAudioSource(repository),
    mediaProbe: { inspect: async () => ({ width: 64, height: 64 }), probe: async () => ({ duration: 1 }) },
    runService: {
      // The receipt is read anew for each call, so a second promotion sees the failure or the
      // finished outputs that the first one wrote.
      status: () => runRepository.get(projectId, runId),
      recordPerformanceMilestone: async () => {},
      withOutputRuntime: async (_: unknown, work: (endpoint: object) => unknown) =>
        work({ mode: 'local-comfyui', origin: 'http://127.0.0.1:8188' }),
    },
    // Only the second file is ever away. A set answer goes out for whichever file is asked, as the
    // same Response object, whose body can be read only once; a test that needs another download
    // has to set a new one.
    async fetchImpl(url: URL) {
      const filename = url.searchParams.get('filename')!;
      if (isAway && filename === second) throw new Error('ECONNRESET');
      if (answer) return answer;
      // The file name after the picture's bytes gives the two results different contents, and so
      // different hashes.
      return new Response(Buffer.concat([PICTURE, Buffer.from(filename)]));
    },
  } as unknown as PromotionCollaborators);
  const nodes = async () => (await repository.openProject(projectId)).document.nodes;
  // Outputs are settled in order, so one.png is on the canvas when the fetch of the second fails.
  // The run has no finished outputs yet, so the next call walks through both again.
  await assert.rejects(promote({ projectId, runId }), /ECONNRESET/);
  isAway = false;
  return {
    nodes,
    promote: () => promote({ projectId, runId }),
    isAwaited: async () => awaitsItsNode(await runRepository.get(projectId, runId)),
    answerWith(given: Response) {
      answer = given;
    },
    fillDisk(isFull: boolean) {
      isDiskFull = isFull;
    },
    // The change goes through the store as a patch against the revision just read, as an edit
    // between two promotions would. It replaces the whole node list, so the callback has to return
    // the nodes that stay, too.
    async edit(change: (nodes: CanvasNode[]) => CanvasNode[]) {
      const { document, revision } = await repository.openProject(projectId);
      const patch = [{ op: 'replace' as const, path: '/nodes', value: change(document.nodes) }];
      const told = { action: 'canvas.node.update', summary: '更新节点内容', payload: {} };
      const answer = await repository.canonicalPatch(projectId, {
        expectedRevision: revision,
        patch,
        ...told,
      });
      assert.ok(answer.ok);
    },
  };
}

const isCard = ({ id }: CanvasNode) => id === 'card';
/**
 * The file name in the provenance tells which result a node shows, whatever id or name the node
 * has. Nodes without one are filtered out by the tests.
 */
const fileOf = ({ data }: CanvasNode) => objectOf(data.provenance).outputFilename;

/**
 * The last column holds the expected file names in sorted order. The copy carries its provenance
 * along, so one.png shows twice; a deleted card is not brought back, so only two.png shows.
 */
const EDITS: [what: string, change: (nodes: CanvasNode[]) => CanvasNode[], shown: string[]][] = [
  [
    'copied',
    (nodes) => [...nodes, duplicateCanvasNode(nodes.find(isCard)!, 'freeform', 'copy')],
    ['one.png', 'one.png', 'two.png'],
  ],
  ['deleted', (nodes) => nodes.filter((node) => !isCard(node)), ['two.png']],
  [
    'marked as failed, since the others did not come',
    (nodes) =>
      nodes.map((node) => (isCard(node) ? { ...node, data: { ...node.data, status: 'error' } } : node)),
    ['one.png', 'two.png'],
  ],
];
for (const [what, change, shown] of EDITS) {
  test(`the second result of a run arrives although the first was ${what}`, async (context) => {
    const { nodes, edit, promote } = await halfPromoted(context);
    assert.equal(fileOf((await nodes()).find(isCard)!), 'one.png');
    await edit(change);
    const { outputs } = await promote();
    // Both results are answered even when the node of the first is gone, because its asset was
    // already committed.
    assert.equal((outputs as unknown[]).length, 2);
    assert.deepEqual((await nodes()).map(fileOf).filter(Boolean).sort(), shown);
  });
}

// The full disk fails the commit, not the download. The second try has to take the staged file
// from the failure record; if it asked ComfyUI again, the 404 would reject it.
test('a result that found no room is stored later, although ComfyUI has it no more', async (context) => {
  const { promote, nodes, answerWith, fillDisk } = await halfPromoted(context);
  fillDisk(true);
  await assert.rejects(promote(), /ENOSPC/);
  fillDisk(false);
  answerWith(new Response('', { status: 404 }));
  await promote();
  assert.deepEqual((await nodes()).map(fileOf).filter(Boolean), ['one.png', 'two.png']);
});

test('a result that can never be brought in is tried once, not whenever its canvas opens', async (context) => {
  const { promote, isAwaited, answerWith } = await halfPromoted(context);
  assert.equal(await isAwaited(), true, 'ComfyUI was only away');
  // The body has four bytes, but the header announces 101 MiB (105,906,176 bytes). The refusal
  // therefore rests on the header, before anything is staged.
  answerWith(new Response('film', { headers: { 'content-length': String(101 * 1024 ** 2) } }));
  await assert.rejects(promote(), /comfy_output_too_large/);
  assert.equal(await isAwaited(), false);
  answerWith(new Response(PICTURE));
  assert.equal(((await promote()).outputs as unknown[]).length, 2, 'whoever asks for it gets another try');
});

/**
 * Each row gives the output's name, the ending its stored paths must have, and the ffmpeg
 * arguments that make a real file of that type.
 */
const UNUSUAL: [second: string, held: RegExp, ...made: string[]][] = [
  ['bell.opus', /\.ogg$/, '-i', 'sine=440:d=0.1', '-c:a', 'libopus', '-f', 'opus'],
  ['scan.TIFF', /\.png$/, '-i', 'testsrc=s=64x64', '-frames:v', '1'],
];
for (const [second, held, ...made] of UNUSUAL) {
  test(`${second} of a run comes in as a type that projects hold`, async (context) => {
    const { promote, answerWith } = await halfPromoted(context, second);
    const file = createTestMedia(context).make(second, '-f', 'lavfi', ...made);
    answerWith(new Response(readFileSync(file)));
    const { outputs } = await promote();
    // The answer keeps the order of the run's outputs, so index 1 is the unusual file and index 0
    // is one.png from the first try.
    const { artifactPath, outputPath } = objectOf((outputs as unknown[])[1]);
    for (const path of [artifactPath, outputPath]) assert.match(String(path), held);
    // Latin-1 maps each byte to one character, so the first PNG byte, 0x89, can be compared; UTF-8
    // would turn it into a replacement character. The check covers the content, since a new ending
    // alone would not convert a file.
    const start = readFileSync(String(outputPath)).toString('latin1', 0, 4);
    assert.equal(start, second === 'bell.opus' ? 'OggS' : '\x89PNG');
  });
}
