// No Python of the machine fits: one is offered, fetched, proven, and draws the film that was asked for.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../journeys/until.ts';
import { installPythonOffer } from '../stand-ins/python/python-offer.ts';
import { type Answer, startTestServer } from './test-server.ts';

const still = { x: 160, y: 90, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
const text = { id: 'text', name: '', type: 'text', text: '你好', fontSize: 60, width: 200, height: 80 };
/**
 * At 10 frames a second, 0.2 seconds make a film of two frames, which keeps the drawing short.
 */
const scene = {
  version: 1,
  ...{ width: 320, height: 180, fps: 10, duration: 0.2, background: '#ffffff' },
  layers: [{ ...text, color: '#112211', keyframes: [{ time: 0, ...still }] }],
};

test('a drawing with Chinese letters becomes a film on a machine without a fitting Python', async (t) => {
  const offered = await installPythonOffer();
  t.after(offered.remove);
  const server = await startTestServer(offered.env);
  t.after(() => server.remove());
  const projectId = 'drawings';
  const data = { status: 'missing', customNodeTypeId: 'builtin-drawing-animation' };
  const drawing = { id: 'drawing', type: 'file', position: { x: 0, y: 0 }, data };
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [drawing], edges: [] } });
  // The same request is sent at each stage, so only the state of the Python download can change
  // its outcome.
  const draw = () =>
    server.ask('/api/media/transform', {
      ...{ projectId, sourceNodeId: 'drawing', actionId: 'video.draw-animation', settings: { scene } },
    });
  // Starts the download and asks every 50 ms until it is neither waiting nor running. A failed or
  // stopped download is returned like a finished one, so the caller has to check the state.
  const fetched = async (): Promise<Answer> => {
    await server.ask('/api/downloads/start', { id: 'tool:python', licenseAccepted: true });
    for (;;) {
      const [found] = (await server.ask('/api/downloads')).downloads;
      if (!['waiting', 'running'].includes(found.state)) return found;
      await sleep(50);
    }
  };

  const refused = await draw();
  assert.deepEqual([refused.ok, refused.failure?.code], [false, 'python_to_fetch'], JSON.stringify(refused));
  // The host falls silent part of the way, so the download can't finish before it is stopped.
  offered.host.behave({ silentAfter: 100 });
  await server.ask('/api/downloads/start', { id: 'tool:python', licenseAccepted: true });
  // Without this wait the stop could come before the download has asked the host for anything.
  await until(() => offered.host.requests.length > 0, 'the first request');
  await server.ask('/api/downloads/stop', { id: 'tool:python' });
  assert.equal((await server.ask('/api/downloads')).downloads[0].state, 'stopped');
  // An infinite limit lifts the silence for the downloads that follow.
  offered.host.behave({ silentAfter: Number.POSITIVE_INFINITY });
  // The declared hash is 64 times the letter a, which the delivered file does not have. The
  // download must fail, and the drawing after it must still be refused.
  offered.declare('a'.repeat(64));
  const wrong = await fetched();
  assert.deepEqual([wrong.state, wrong.problem?.code], ['failed', 'MODEL_SOURCE_HASH_MISMATCH']);
  assert.equal((await draw()).ok, false);

  // Declared without a made-up hash, the same offer now passes the check, also after one stopped
  // and one failed attempt.
  offered.declare();
  const offer = await server.ask('/api/downloads/offer', { id: 'tool:python' });
  assert.deepEqual(
    offer.files.map(({ name }: Answer) => name),
    ['python.tar.gz', 'Pillow, NumPy, OpenCV, ONNX Runtime'],
  );
  const done = await fetched();
  assert.equal(done.state, 'done', JSON.stringify(done));
  const film = await draw();
  assert.equal(film.ok, true, JSON.stringify(film));
  // Once Python is installed the offer is still answered, but has no files left to fetch.
  assert.deepEqual((await server.ask('/api/downloads/offer', { id: 'tool:python' })).files, []);
});
