// The page's client against a small ComfyUI: on this machine, and behind the server's proxy.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { enterSmallInternet } from '../../../local-backend/network/test-public-network.ts';
import { freePort } from '../../../local-backend/processes/free-port.ts';
import { createComfyProxyService } from '../../../local-backend/services/comfy-runs/comfy-proxy.ts';
import { copyComfyFolder } from '../../../stand-ins/comfy/comfy-folder.ts';
import { type ComfyClient, createComfyClient } from './comfy-client.ts';

/** Of another machine, as far as the rules go. */
const FAR = '10.9.8.7';
/**
 * Where the other address can't be set up this is false, and the tests then run against the local
 * client alone.
 */
const isFarThere = enterSmallInternet({ addresses: [FAR], hosts: [] }) !== undefined;
const { root, remove } = copyComfyFolder();
const port = await freePort();
const serviceUrl = `http://127.0.0.1:${port}`;
/**
 * Listening on all interfaces lets the one process answer both on loopback and under the address
 * of the other machine.
 */
const comfy = spawn(join(root, 'python_embeded', 'python.exe'), [
  join(root, 'ComfyUI', 'main.py'),
  '--listen',
  '0.0.0.0',
  '--port',
  String(port),
]);
after(() => {
  comfy.kill();
  remove();
});

/**
 * Shared by all the tests below, so its connection state and callbacks carry over from one to the
 * next.
 */
const local = createComfyClient({ serviceUrl });
/** What a server would keep to itself. */
const endpoint = { mode: 'remote-comfyui', origin: `http://${FAR}:${port}`, serviceId: 'far' } as never;
/**
 * Only `request` is taken over as the proxy. Its connection store gives the same endpoint whatever
 * is asked for.
 */
const { request: proxy } = createComfyProxyService({ connectionStore: { resolve: () => endpoint } });
/**
 * The loopback URL is there to pass the client's check; in remote mode requests go through the
 * proxy, with the origin made from the IP and port.
 */
const remote = createComfyClient({ proxy }).forService('http://localhost', 'remote-comfyui', {
  remoteComfyIp: FAR,
  remoteComfyPort: port,
});

before(async () => {
  // A failed check gives false instead of throwing, so this can simply ask again every 50 ms until
  // the process answers.
  while (!(await local.checkConnection())) await new Promise((resolve) => setTimeout(resolve, 50));
});

/**
 * The `source` node loads the name that `upload` gives its picture, so a prompt runs only after an
 * upload.
 */
const pictures = (prefix: string) => ({
  source: { class_type: 'LoadImage', inputs: { image: 'start.png' } },
  save: { class_type: 'SaveImage', inputs: { images: ['source', 0], filename_prefix: prefix } },
});

async function upload(client: ComfyClient): Promise<void> {
  const png = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  );
  const body = new FormData();
  body.set('image', new File([png], 'start.png'));
  assert.ok((await client.request('/upload/image', { method: 'POST', body })).ok);
}

test('the last picture of one prompt is what the next one loads, also on another machine', async () => {
  for (const client of isFarThere ? [local, remote] : [local]) {
    await upload(client);
    const { prompt_id: id } = (await client.submitPrompt(pictures('Quillion/tails/one'))) as {
      prompt_id: string;
    };
    const { assets } = await client.waitForPrompt(id, { pollIntervalMs: 500 });
    // Just the end of the folder is compared, which leaves the kind of path separator open.
    assert.match(assets[0]!.subfolder, /tails$/);
    const { filename, subfolder } = await client.stageOutputImageForInput(assets[0]!);
    assert.equal(subfolder, 'quillion/continuity');
    assert.match(filename, /^quillion-tail-\d+\.png$/);
    // Remote pictures are shown from the page's memory, local ones straight from ComfyUI's own
    // URL.
    const isBlob = assets[0]!.url.startsWith('blob:');
    assert.equal(isBlob, client === remote);
    client.releaseOutputAssets(assets);
    // Releasing makes the remote client forget that the file was its own, so staging it again is
    // refused. The local client asks for no such knowledge and reads the file once more.
    const again = client.stageOutputImageForInput(assets[0]!);
    if (client === remote) await assert.rejects(again, /COMFY_PROXY_TAIL_NOT_OWNED/);
    else await again;
  }
  // The id is learnt from the proxy's answers, so it stays undefined where the remote round was
  // left out.
  assert.equal(remote.getServiceId(), isFarThere ? 'far' : undefined);
});

test('a prompt is checked against what this ComfyUI has', async () => {
  const prompt = {
    ...pictures('a'),
    odd: { class_type: 'Unheard', inputs: {} },
    words: { class_type: 'CLIPTextEncode', inputs: { text: 'a' } },
    scale: {
      class_type: 'ImageScale',
      inputs: { image: ['source', 0], upscale_method: 'magic', width: 1, height: 1, crop: 'center' },
    },
  };
  // A picture name that ComfyUI doesn't list must not show up among the errors below.
  prompt.source.inputs.image = 'only-just-uploaded.png';
  assert.deepEqual((await local.preflightPrompt(prompt)).errors, [
    '节点 odd 的 class_type Unheard 不存在于当前 ComfyUI',
    '节点 words（CLIPTextEncode）缺少 required 输入 clip',
    '节点 scale（ImageScale）输入 upscale_method 的值 magic 未安装或不受当前 ComfyUI 支持',
  ]);
  assert.equal((await local.preflightPrompt([])).valid, false);
});

test('only this machine is reached without the server, and nothing is stopped that isn’t meant', async () => {
  for (const url of ['https://127.0.0.1', 'http://example.org']) {
    assert.throws(() => createComfyClient({ serviceUrl: url }), /comfy_origin_non_loopback_forbidden/);
  }
  // The URL is the one that works for `local`; the mode alone makes the request fail.
  const adapter = local.forService(serviceUrl, 'local-adapter');
  await assert.rejects(adapter.getQueue(), /适配器不能执行/);
  // The first id breaks the pattern and fails before the queue is read. The second is well formed
  // but neither running nor pending.
  await assert.rejects(local.cancelPrompt('../x'), /prompt ID 无效/);
  await assert.rejects(local.cancelPrompt('gone'), /不在可取消队列中/);
  const states: boolean[] = [];
  local.setCallbacks({ onStatusChange: (connected) => states.push(connected) });
  local.disconnect();
  await local.checkConnection();
  // The `before` hook has left the client connected, so `disconnect` reports false and the next
  // check reports true. Without that earlier connection the first report would be missing, as only
  // changes are told.
  assert.deepEqual(states, [false, true]);
});
