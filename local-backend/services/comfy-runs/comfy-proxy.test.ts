/*
 * Runs the proxy against a real child process: a copied ComfyUI folder is started on a free port,
 * and the tests share one request function whose connection store resolves to that process. The
 * before hook polls /queue until the server answers, so no test asks too early; the after hook
 * kills the process and then removes the folder. The tests cover a picture sent and read back,
 * refusals by error code, and a very large node catalogue.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ProxiedRequest } from '../../../config/contracts/comfy/run-requests.ts';
import { until } from '../../../journeys/until.ts';
import { copyComfyFolder } from '../../../stand-ins/comfy/comfy-folder.ts';
import { freePort } from '../../processes/free-port.ts';
import { createComfyProxyService } from './comfy-proxy.ts';
import { createComfyRunEndpoints } from './run-endpoints.ts';

/**
 * One more node for the copied nodes.py, appended before the process starts so that the server
 * loads it. Its 100 inputs each offer the same 5000 names of 48 characters; written out per input
 * that is 500,000 names, or roughly 25 MB of JSON.
 */
const STACK = `
MODELS = [f"styles/character_{number:05d}_very_detailed.safetensors" for number in range(5000)]


@node("loaders", {f"model_{number}": [MODELS] for number in range(100)}, ("MODEL",))
def Stack(run, **models):
    return (None,)
`;
const { root, remove } = copyComfyFolder();
appendFileSync(join(root, 'ComfyUI', 'nodes.py'), STACK);
const port = await freePort();
const origin = `http://127.0.0.1:${port}`;
const program = [join(root, 'ComfyUI', 'main.py'), '--cpu', '--port', String(port)];
const comfy = spawn(join(root, 'python_embeded', 'python.exe'), program);
const endpoint = { mode: 'local-comfyui', origin, serviceId: 'near' } as never;
/**
 * The service asked for is ignored here, so an expectedOrigin is compared with the local origin in
 * each test.
 */
const { request } = createComfyProxyService({ connectionStore: { resolve: () => endpoint } });

before(async () => void (await until(() => request({ path: '/queue' }), 'a ready ComfyUI')));
after(() => {
  comfy.kill();
  remove();
});

test('a page puts a picture into ComfyUI and sees it again', async () => {
  const dataBase64 =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const upload = { dataBase64, name: 'start.png', subfolder: 'pages' };
  const sent = (await request({ method: 'POST', path: '/upload/image', upload })) as {
    json: { name: string };
  };
  // The name is taken from the answer because the proxy uploads with overwrite set to false, and
  // ComfyUI may then store the picture under another name.
  const path = `/view?filename=${sent.json.name}&subfolder=pages&type=input`;
  const seen = (await request({ path })) as { dataBase64: string; mimeType: string };
  assert.deepEqual([seen.dataBase64, seen.mimeType], [dataBase64, 'image/png']);
});

test('other routes, folders and ComfyUIs are closed to pages', async () => {
  const upload = { dataBase64: '', name: 'a.png', subfolder: '../models' };
  // The last two cases use permitted routes, so they show the selection check and the upload check
  // rather than the route check.
  const refused: [ProxiedRequest, RegExp][] = [
    [{ path: '/free', method: 'POST' }, /COMFY_PROXY_ROUTE_FORBIDDEN/],
    [{ path: '/history/../free' }, /COMFY_PROXY_ROUTE_FORBIDDEN/],
    [{ path: '/queue', expectedOrigin: 'http://other.test' }, /COMFY_PROXY_SELECTION_CHANGED/],
    [{ path: '/upload/image', method: 'POST', upload }, /COMFY_PROXY_UPLOAD_INVALID/],
  ];
  for (const [asked, code] of refused) await assert.rejects(request(asked), code);
});

test('who has thousands of models, and nodes that offer each of them a hundred times, can use them', async () => {
  const { json } = createComfyRunEndpoints({ comfyOrigin: origin, fetchImpl: fetch } as never);
  const path = '/object_info';
  // Without nodeTypes the proxy reads the catalogue whole, so its size bound has to leave room for
  // the Stack node.
  const answers = [await json(endpoint, path), ((await request({ path })) as { json: object }).json];
  for (const answer of answers) assert.ok('Stack' in answer);
});
