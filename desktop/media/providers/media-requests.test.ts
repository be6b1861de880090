/*
 * Drives submitMediaProviderRequest and queryMediaProviderTask from the request to the finished
 * media. Most tests talk to a provider opened for them, whose seen list shows what really went
 * out; those about time hand in a send of their own and move a mocked clock. A submission yields
 * either the media in _media or a task in _cloudTask, whose context has to come back with each
 * query. Many checks count requests, because an order that is sent twice is paid for twice.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type {
  CloudReference,
  CloudTaskContext,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { queryMediaProviderTask, submitMediaProviderRequest } from './media-requests.ts';
import { declareProtocol } from './plans/test-protocol.ts';
import { answerJson, openTestProvider } from './test-provider.ts';

/**
 * The common part of the requests. It lacks a providerId, which each test adds, and what a test
 * spreads after it replaces its members.
 */
const picture = {
  source: 'canvas',
  kind: 'image',
  route: { modelId: 'some-model' },
  input: { prompt: 'rain' },
} as const;

test('a picture comes with the answer, or from the address in it, and no key with either', async (context) => {
  // The provider answers with whatever stands here at the time, so the test changes it between
  // submissions.
  let body: object = {};
  const { baseUrl, seen, send, settingsFor } = await openTestProvider(context, ({ url }, response) => {
    if (url === '/picture.png') response.writeHead(200, { 'content-type': 'image/png' }).end('png');
    else answerJson(response, body);
  });
  const settings = settingsFor({});
  const submit = () => submitMediaProviderRequest(settings, { ...picture, providerId: 'custom' }, send);
  // Names decide what is hidden: tokenTotal contains token, so even its harmless 3 becomes
  // [REDACTED]. The picture must come through all the same.
  body = { data: [{ b64_json: 'cG5n' }], api_key: 'the-key', usage: { access_token: 'x', tokenTotal: 3 } };
  const { response, taskField } = await submit();
  assert.deepEqual([response._media, taskField], [{ base64: 'cG5n', contentType: 'image/png' }, null]);
  assert.deepEqual(
    [response.api_key, response.usage],
    ['[REDACTED]', { access_token: '[REDACTED]', tokenTotal: '[REDACTED]' }],
  );
  body = { data: [{ url: `${baseUrl}/picture.png` }] };
  assert.equal(((await submit()).response._media as { base64: string }).base64, 'cG5n');
  // The last request is the one for the picture. Its address comes out of an answer and may belong
  // to another host, so the key must not go along.
  assert.equal(seen.at(-1)?.headers.authorization, undefined);
  body = { data: [{ url: 'http://127.0.0.1/x.png' }] };
  await assert.rejects(submit(), { message: 'media_provider_response_invalid' });
});

test('a picture that was paid for is fetched again when its address fails at first', async (context) => {
  // Each request for the picture takes one fault: first a 503, then 0 for a cut connection. With
  // the list empty, the third gets a 200.
  const faults = [503, 0];
  const { baseUrl, seen, send, settingsFor } = await openTestProvider(context, ({ url }, response) => {
    if (url !== '/picture.png') return answerJson(response, { data: [{ url: `${baseUrl}/picture.png` }] });
    const fault = faults.shift();
    if (fault === 0) response.destroy();
    else response.writeHead(fault ?? 200).end('png');
  });
  const submit = () =>
    submitMediaProviderRequest(settingsFor({}), { ...picture, providerId: 'custom' }, send);
  assert.equal(((await submit()).response._media as { base64: string }).base64, 'cG5n');
  assert.deepEqual(
    seen.map(({ method }) => method),
    ['POST', 'GET', 'GET', 'GET'],
    'it is ordered once',
  );
  // If a 403 were tried again, the list would be empty and the next try would succeed. The
  // rejection therefore shows that it ends the fetching at once.
  faults.push(403);
  await assert.rejects(submit(), { message: 'media_provider_output_http_403' });
});

test('a picture at an address may be larger than an answer', async (context) => {
  // Whole answers and fetched files have separate limits, and this size must pass the one for
  // files. Buffer.byteLength works out the decoded length from the base64 text without decoding
  // it.
  const size = 26 * 1024 ** 2;
  const { baseUrl, send, settingsFor } = await openTestProvider(context, ({ url }, response) => {
    if (url === '/picture.png') response.end(Buffer.alloc(size));
    else answerJson(response, { data: [{ url: `${baseUrl}/picture.png` }] });
  });
  const asked = { ...picture, providerId: 'custom' };
  const { response } = await submitMediaProviderRequest(settingsFor({}), asked, send);
  assert.equal(Buffer.byteLength((response._media as { base64: string }).base64, 'base64'), size);
});

test('who has his photo changed by a service doesn’t tell it where he lives', async (context) => {
  const { seen, send, settingsFor } = await openTestProvider(context, (_, response) =>
    answerJson(response, { data: [{ b64_json: 'cG5n' }] }),
  );
  // These notes become a metadata segment of a JPEG, with a place in them.
  const notes = 'http://ns.adobe.com/xap/1.0/\0 52.5200 N 13.4050 E';
  // The length of a segment counts its own two bytes: 49 characters of notes give 51, which fits
  // the low byte after the \0. In latin1 each character becomes one byte, so the markers stay as
  // written.
  const photo = Buffer.from(
    `\xff\xd8\xff\xe1\0${String.fromCharCode(notes.length + 2)}${notes}\xff\xd9`,
    'latin1',
  );
  const images = [{ base64: photo.toString('base64'), mimeType: 'image/jpeg' } as CloudReference];
  const input = { prompt: 'in the rain', operation: 'edit', images } as const;
  const asked = { ...picture, route: { modelId: 'gpt-image-2' }, providerId: 'openai-image', input };
  await submitMediaProviderRequest(settingsFor({}), asked, send);
  const [{ body } = { body: '' }] = seen;
  // The first check matters as much as the second: without a picture in the body, the missing
  // place would prove nothing.
  assert.deepEqual([body.includes('\xff\xd8\xff'), body.includes('52.52')], [true, false]);
});

test('who has his voice changed by a service doesn’t tell it in which street he recorded it', async (context) => {
  const { seen, send, settingsFor } = await openTestProvider(context, (_, response) => {
    response.writeHead(200, { 'content-type': 'audio/mpeg' }).end('mp3');
  });
  const title = 'TIT2\0\0\0\x0c\0\0\0Long Lane 12';
  // The size in an ID3 header leaves out the header's own ten bytes, so it is the 23 of the title,
  // and the sound begins at byte 33. Each size byte holds seven bits, so one is enough up to 127.
  const recording = Buffer.from(
    `ID3\x04\0\0\0\0\0${String.fromCharCode(title.length)}${title}sound`,
    'latin1',
  );
  // The street stands in the tag and in the file name, so the one check for Long Lane covers both
  // ways out.
  const input = {
    audioBase64: recording.toString('base64'),
    voiceId: 'anna',
    operation: 'voice-change',
    filename: 'Long Lane 12',
  };
  const route = { modelId: 'eleven_multilingual_sts_v2' };
  const asked = { ...picture, kind: 'audio', route, providerId: 'elevenlabs', input } as const;
  await submitMediaProviderRequest(settingsFor({}), asked, send);
  const [{ body } = { body: '' }] = seen;
  assert.deepEqual([body.includes('sound'), body.includes('Long Lane')], [true, false]);
  assert.match(body, /filename="reference\.mp3"/);
});

test('what is refused was never sent', async (context) => {
  const { seen, send, settingsFor } = await openTestProvider(context, (_, response) =>
    answerJson(response, {}),
  );
  // The change is spread last, so a test can replace any member, the source included.
  const submit = (change: object) =>
    submitMediaProviderRequest(settingsFor({}), { ...picture, providerId: 'openai-image', ...change }, send);
  const gpt = { route: { modelId: 'gpt-image-2' } };
  await assert.rejects(submit({ source: 'page' }), { message: 'media_request_source_invalid' });
  await assert.rejects(submit({ ...gpt, input: { prompt: 'rain', size: '1000x1000' } }), {
    message: 'GPT_IMAGE_SIZE_INVALID',
  });
  // Both refusals have to come before the sending: once a request has left, nobody can be sure
  // that it costs nothing.
  assert.equal(seen.length, 0);
});

test('a film is ordered once, asked for until it is there, and fetched', async (context) => {
  // Each query takes one state, so the first finds the task running and the second finds it done,
  // with the address of the film.
  const states = ['RUNNING', 'SUCCEEDED'];
  const { baseUrl, seen, send, settingsFor } = await openTestProvider(
    context,
    ({ method, url }, response) => {
      if (url === '/film.mp4')
        return void response.writeHead(200, { 'content-type': 'video/mp4' }).end('film');
      if (method === 'POST') return answerJson(response, { id: 'task-1' });
      const status = states.shift();
      answerJson(response, { status, output: status === 'SUCCEEDED' ? [`${baseUrl}/film.mp4`] : null });
    },
  );
  const settings = settingsFor({});
  const film = {
    source: 'canvas',
    kind: 'video',
    providerId: 'runway',
    route: { modelId: 'gen4_turbo' },
  } as const;
  const { response } = await submitMediaProviderRequest(
    settings,
    { ...film, input: { prompt: 'rain' } },
    send,
  );
  const task = response._cloudTask as { taskId: string; state: string; context: CloudTaskContext };
  assert.deepEqual([task.taskId, task.state], ['task-1', 'queued']);
  // The context from the submission is handed back unless a test gives another one.
  const ask = (context: CloudTaskContext = task.context) =>
    queryMediaProviderTask(settings, { providerId: 'runway', taskId: task.taskId, context }, send);
  assert.equal(((await ask()).response._cloudTask as { state: string }).state, 'RUNNING');
  const done = (await ask()).response;
  // The query that finds the task done also fetches the film, so the caller needs no further step.
  assert.deepEqual(done._media, { base64: Buffer.from('film').toString('base64'), contentType: 'video/mp4' });
  assert.equal(seen.filter(({ method }) => method === 'POST').length, 1);
  const before = seen.length;
  // A context that names another provider than the query is refused without asking anybody, so
  // seen doesn't grow.
  await assert.rejects(ask({ ...task.context, providerId: 'luma' }), {
    message: 'MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH',
  });
  assert.equal(seen.length, before);
});

test('an order has time to get there with what goes along, over a slow line as well', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const { id: providerId } = declareProtocol('video', 'luma', {
    models: ['m'],
    submit: '/make',
    imageRoles: ['first-frame'],
  });
  const settings = { provider: () => ({ providerId, baseUrl: 'https://api.test', apiKey: 'the-key' }) };
  // Tells whether a request that gets no answer has been aborted after the given time.
  const isGivenUpAfter = async (ms: number, images: CloudReference[]) => {
    const { promise: sent, resolve: tellSent } = Promise.withResolvers<AbortSignal>();
    // Hands out the signal as soon as something is sent, then stays silent like a dead line: only
    // the abort ends it.
    const send: typeof fetch = (_, init) => {
      tellSent(init!.signal!);
      return new Promise((_resolve, reject) => init!.signal!.addEventListener('abort', reject));
    };
    const input = { prompt: 'rain', images };
    const asked = { source: 'canvas', kind: 'video', providerId, route: { modelId: 'm' }, input } as const;
    const ordered = submitMediaProviderRequest(settings, asked, send).catch(() => {});
    // Should the submission fail before it sends anything, sent would never resolve; the race
    // turns that into a failed test instead of a hanging one.
    const signal = await Promise.race([sent, ordered.then(() => assert.fail('nothing was sent'))]);
    context.mock.timers.tick(ms);
    // Read before the clock moves on, because the next tick is there to end the request in any
    // case. Without that, waiting for ordered would never end.
    const { aborted } = signal;
    context.mock.timers.tick(900_000);
    await ordered;
    return aborted;
  };
  // 16 Mi characters of base64 are 12 MiB of picture.
  const base64 = 'A'.repeat(16 * 1024 ** 2);
  const frame = { kind: 'image', role: 'first-frame', mimeType: 'image/png', base64 } as const;
  // A bare prompt is given up within 30 seconds, while the order with the picture still runs after
  // 120: the time allowed grows with what is sent.
  assert.equal(await isGivenUpAfter(30_000, []), true);
  assert.equal(await isGivenUpAfter(120_000, [frame]), false);
});

test('a redirect to somebody else gets neither key nor request', async (context) => {
  const other = await openTestProvider(context, (_, response) => answerJson(response, {}));
  const { send, settingsFor } = await openTestProvider(context, (_, response) => {
    // A 307 asks for the same method and body at the new address, so following it would hand the
    // whole order to the other server.
    response.writeHead(307, { location: `${other.baseUrl}/` }).end();
  });
  const submitted = submitMediaProviderRequest(settingsFor({}), { ...picture, providerId: 'custom' }, send);
  await assert.rejects(submitted, /^Error: media_provider_http_307/);
  assert.equal(other.seen.length, 0);
});

test('an error shows no key, also where the provider repeats it in a sentence', async (context) => {
  const { send, settingsFor } = await openTestProvider(context, (_, response) => {
    // The member is called message, which doesn't sound like a secret, so hiding by name is not
    // enough: both values have to be found inside the sentence.
    answerJson(response, { error: { message: 'Bad key the-key, or its-secret' } }, 401);
  });
  const settings = settingsFor({ credentialFields: { secretKey: 'its-secret' } });
  await assert.rejects(submitMediaProviderRequest(settings, { ...picture, providerId: 'custom' }, send), {
    message: 'media_provider_http_401:{"error":{"message":"Bad key [REDACTED], or [REDACTED]"}}',
  });
});

test('a film that is too large is refused before its body is read', async (context) => {
  const { baseUrl, send, settingsFor } = await openTestProvider(context, ({ url }, response) => {
    // Only the headers go out and the body never comes. A reader that waited for it would get
    // nowhere, so the announced 600 MiB must be enough to refuse.
    if (url === '/film.mp4') response.writeHead(200, { 'content-length': 600 * 1024 * 1024 }).flushHeaders();
    else answerJson(response, { status: 'SUCCEEDED', output: [`${baseUrl}/film.mp4`] });
  });
  const endpoint = '/v1/text_to_video';
  // Written by hand in place of the context that a submission returns, so the test can start with
  // the query.
  const task = { providerId: 'runway', modelId: 'gen4_turbo', kind: 'video', endpoint } as const;
  const asked = queryMediaProviderTask(
    settingsFor({}),
    { providerId: 'runway', taskId: '1', context: task },
    send,
  );
  await assert.rejects(asked, { message: 'media_provider_output_size_invalid' });
});

test('a cloud workflow that can not take its references gets none of them', async (context) => {
  const { seen, send, settingsFor } = await openTestProvider(context, ({ url }, response) => {
    // The names follow the count of requests seen, so the first upload is up-1 and the second
    // up-2.
    if (url.endsWith('/upload')) answerJson(response, { code: 0, data: { fileName: `up-${seen.length}` } });
    else answerJson(response, { code: 0, data: { taskId: '7' } });
  });
  const field = (nodeId: string, source: string, more: object = {}) => ({
    nodeId,
    fieldName: 'value',
    fieldValue: 'x',
    source,
    ...more,
  });
  // One field for the prompt and two for pictures, so the workflow has room for exactly two
  // references.
  const fields = [
    field('1', 'prompt'),
    ...['2', '3'].map((id) => field(id, 'reference', { referenceKind: 'image' })),
  ];
  const workflowApi = { version: 1, providerId: 'runninghub', kind: 'image', fields } as never;
  const image = { kind: 'image', base64: 'cG5n', mimeType: 'image/png' } as const;
  const submit = (count: number) =>
    submitMediaProviderRequest(
      settingsFor({}),
      {
        ...picture,
        providerId: 'runninghub',
        route: { modelId: 'm', workflowId: '42', workflowApi },
        input: { prompt: 'rain', images: Array(count).fill(image) },
      },
      send,
    );
  // Three pictures for two fields: the count has to be checked before the first upload, or some
  // would already be with the provider.
  await assert.rejects(submit(3), { message: 'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED' });
  assert.equal(seen.length, 0);
  const { response } = await submit(2);
  assert.equal((response._cloudTask as { taskId: string }).taskId, '7');
  // The uploads come first and the order last. Its values stand in the order of the fields, each
  // picture under its uploaded name.
  const { nodeInfoList } = JSON.parse(seen.at(-1)!.body);
  assert.deepEqual(
    nodeInfoList.map(({ fieldValue }: { fieldValue: string }) => fieldValue),
    ['rain', 'up-1', 'up-2'],
  );
});

/** Sends the parts one by one, a long time apart; one that isn't whole never ends. */
function slowFile(context: TestContext, parts: string[], isWhole: boolean, { signal }: RequestInit) {
  const source: UnderlyingDefaultSource<Uint8Array> = {
    // A Response made by hand knows nothing of the signal, so the stream has to fail by itself on
    // an abort; otherwise the reader would wait forever.
    start: (controller) => signal!.addEventListener('abort', () => controller.error(signal!.reason)),
    pull(controller) {
      const part = parts.shift();
      if (part === undefined && isWhole) return controller.close();
      // 50 seconds stay under the minute of silence that readAsset allows, and 61 exceed it. The
      // clock moves before the part arrives, as if the reader had waited for it.
      context.mock.timers.tick(part === undefined ? 61_000 : 50_000);
      if (part !== undefined) controller.enqueue(Buffer.from(part));
      return undefined;
    },
  };
  // With no room for reading ahead, pull runs only when the reader asks. Otherwise the clock would
  // move on for parts whose arrival hasn't renewed the timer yet.
  return new Response(new ReadableStream(source, { highWaterMark: 0 }));
}

test('a film may take long while it comes, and is given up when nothing comes any more', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const ask = (isWhole: boolean) => {
    const status = { status: 'SUCCEEDED', output: ['https://cdn.example.com/film.mp4'] };
    const send = async (url: unknown, init: RequestInit = {}) =>
      String(url).endsWith('.mp4')
        ? slowFile(context, ['fi', 'l', 'm'], isWhole, init)
        : Response.json(status);
    const profile = { providerId: 'runway', baseUrl: 'https://api.test', apiKey: 'the-key' };
    const endpoint = '/v1/text_to_video';
    const task = { providerId: 'runway', modelId: 'gen4_turbo', kind: 'video', endpoint } as const;
    const query = { providerId: 'runway', taskId: '1', context: task };
    return queryMediaProviderTask({ provider: () => profile }, query, send as typeof fetch);
  };
  // Three parts take 150 seconds, well over a minute, but each one starts the minute anew.
  const { response } = await ask(true);
  assert.equal((response._media as { base64: string }).base64, Buffer.from('film').toString('base64'));
  // After the same three parts comes silence, and the timer aborts the reading.
  await assert.rejects(ask(false), { name: 'AbortError' });
});

test('so may a picture that was paid for', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  // Seven letters, one part each, make 350 seconds, this time within a submission instead of a
  // query.
  const send = async (url: unknown, init: RequestInit = {}) =>
    String(url).endsWith('.png')
      ? slowFile(context, [...'picture'], true, init)
      : Response.json({ data: [{ url: 'https://cdn.example.com/picture.png' }] });
  const profile = { providerId: 'custom', baseUrl: 'https://api.test', apiKey: 'the-key' };
  const asked = { ...picture, providerId: 'custom' };
  const { response } = await submitMediaProviderRequest(
    { provider: () => profile },
    asked,
    send as typeof fetch,
  );
  assert.equal((response._media as { base64: string }).base64, Buffer.from('picture').toString('base64'));
});
