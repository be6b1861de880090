/*
 * Checks the drivers from outside, with made-up provider output and no network or program. Small
 * helpers build definitions, output lines and stream frames, and `decode` feeds them to a decoder
 * in pieces of a chosen size. Most tests run a table of cases through one function and pass the
 * input as the assertion message, so a failure names its case. Together they follow a turn from
 * the request or plan, through the stream and the tool calls in it, to the errors a provider may
 * answer with. Each test makes its own decoders, because a decoder keeps the state of one turn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { AgentProviderDefinition } from '../providers/provider-definition.ts';
import { nativeToolInputSchema, splitToolActionDescription } from './action-description.ts';
import { antigravityDriver } from './antigravity-driver.ts';
import { chatCompletionsDriver, requestBody } from './chat-completions-driver.ts';
import { createChatCompletionsDecoder } from './chat-completions-stream.ts';
import type { ChatMessage } from './chat-message.ts';
import { codexDriver } from './codex-driver.ts';
import { withGivenCallIds } from './given-call-ids.ts';
import { buildNativeToolCatalog, declaredProviderToolName, providerToolName } from './native-tools.ts';
import type { HttpTurnPlan, ProviderStreamDecoder } from './provider-driver.ts';
import { providerHttpError, providerResponseError } from './provider-failures.ts';
import { parseArguments } from './tool-call-arguments.ts';

/**
 * The double cast hides every member that is missing, so a test has to give those that its driver
 * reads.
 */
const definition = (members: object) =>
  ({ id: 'p', model: 'm', ...members }) as unknown as AgentProviderDefinition;
/**
 * Strings go in as they are, to stand for banners. Nothing follows the last value, so callers end
 * with `''` to give the last real line its line break; a line buffer would hold it back otherwise.
 */
const lines = (...values: readonly unknown[]) =>
  values.map((value) => (typeof value === 'string' ? value : JSON.stringify(value))).join('\n');
/**
 * Server-sent events with CRLF endings, one delta in each.
 */
const frames = (...deltas: readonly object[]) =>
  deltas.map((delta) => `data: ${JSON.stringify({ choices: [{ delta }] })}\r\n\r\n`).join('');
/** Every event, whatever pieces the text comes in. */
function decode(decoder: ProviderStreamDecoder, text: string, size: number) {
  const events = [];
  // Pieces are cut by string position, so a size of 1 splits every name, escape and line ending
  // that is longer than one character.
  for (let at = 0; at < text.length; at += size) events.push(...decoder.push(text.slice(at, at + size)));
  return events;
}

test('arguments are read as the model meant them, and never made up', () => {
  const clip = {
    type: 'object',
    properties: { type: { enum: ['clip'] }, at: { type: 'number' } },
    required: ['type'],
    additionalProperties: false,
  };
  // `clip` forbids further members and has no `text`, so an operation with only a `text` can be
  // nothing but a `note`. That is why a case below expects its missing `type` to be filled in.
  const note = {
    type: 'object',
    properties: { type: { enum: ['note'] }, text: {} },
    required: ['type', 'text'],
  };
  const schema = {
    type: 'object',
    properties: {
      count: { type: 'integer' },
      on: { type: 'boolean' },
      names: { type: 'array', items: { type: 'string' } },
      operations: { type: 'array', items: { oneOf: [clip, note] } },
    },
  };
  // Null means that no reading is accepted. A comma followed by `{` inside a list item shows that
  // the item was never closed, so a `}` goes in before the comma. `{"count":1` needs only its
  // bracket, but `{"names":["a` stops inside a text, whose end would have to be invented. `"12"`
  // fits an integer and `"1.5"` doesn't.
  const cases: [raw: string, params: object | null][] = [
    ['', {}],
    ['{"count":"12","on":"TRUE","names":"[\\"a\\"]"}', { count: 12, on: true, names: ['a'] }],
    ['{"names":["a\nb"]}', { names: ['a\nb'] }],
    [
      '{"operations":[{"type":"clip","at":1,{"type":"clip"}]}',
      { operations: [{ type: 'clip', at: 1 }, { type: 'clip' }] },
    ],
    ['{"operations":[{"type":"note","text":"x"]}', { operations: [{ type: 'note', text: 'x' }] }],
    ['{"count":1', { count: 1 }],
    ['{"names":["a', null],
    ['{"__raw":"{\\"count\\":3}"}', { count: 3 }],
    ['{"operations":[{"text":"x"}]}', { operations: [{ text: 'x', type: 'note' }] }],
    ['{"count":"1.5"}', null],
    ['[1]', null],
  ];
  for (const [raw, params] of cases) assert.deepEqual(parseArguments(raw, schema).params, params, raw);
  assert.equal(parseArguments('[1]', schema).validation.error, 'arguments must be an object');
  // The same text is refused once it is known to be cut off: the 1 could be the beginning of 12.
  assert.equal(parseArguments('{"count":1', schema, { isCutOff: true }).params, null);
});

// The description is added inside each `oneOf` branch, and the root gets the type `object` that
// the schema lacked.
test('a tool keeps its own arguments beside the words for the user', () => {
  const schema = { oneOf: [{ type: 'object', properties: { a: {} } }] };
  const native = nativeToolInputSchema(schema) as { type: string; oneOf: { properties: object }[] };
  assert.equal(native.type, 'object');
  assert.deepEqual(Object.keys(native.oneOf[0]!.properties), ['a', 'action_description']);
  // A blank description is dropped. Strict `deepEqual` also fails on a member that is present but
  // undefined, so the result must have no description member at all.
  assert.deepEqual(splitToolActionDescription({ a: 1, action_description: ' ' }, schema), {
    params: { a: 1 },
  });
  // Here the member belongs to the tool's own schema, so it has to stay among the arguments.
  const own = { properties: { action_description: { type: 'string' } } };
  assert.deepEqual(splitToolActionDescription({ action_description: 'x' }, own).params, {
    action_description: 'x',
  });
});

test('a returned name means a declared tool or none', () => {
  // 57 characters, more than the 44 that a stem may have. The declared name is therefore cut
  // short, and the uncut form below can be recognised only by comparing it with the method.
  const long = `workflow.${'step'.repeat(12)}`;
  // `canvas.edit` and `canvas:edit` both become `canvas_edit`, so only their digests tell them
  // apart.
  const catalog = buildNativeToolCatalog(
    ['canvas.edit', 'canvas:edit', 'canvas.get', long].map((method) => ({ method })),
  );
  const edit = providerToolName('canvas.edit');
  const get = providerToolName('canvas.get');
  // With a wrong digest `fb_canvas_get_…` still fits one stem and is resolved, while
  // `fb_canvas_edit_…` fits two and comes back unchanged. Where two declared names are embedded,
  // the one furthest right wins.
  const cases: [raw: string, name: string][] = [
    [edit, edit],
    ['canvas.get', get],
    [`fb_workflow_${'step'.repeat(12)}`, providerToolName(long)],
    [`functions.${edit}`, edit],
    [`${edit}<tool_call>${get}`, get],
    ['fb_canvas_get_0000000000', get],
    ['fb_canvas_edit_0000000000', 'fb_canvas_edit_0000000000'],
    ['rm', 'rm'],
  ];
  for (const [raw, name] of cases) assert.equal(declaredProviderToolName(raw, catalog), name, raw);
  // Nothing of `..` survives the cleaning, so the stem falls back to `tool`.
  assert.match(providerToolName('..'), /^fb_tool_[0-9a-f]{10}$/);
});

test('a stream says the same in whatever pieces it comes', () => {
  const name = providerToolName('canvas.edit');
  // Mixes CRLF and LF endings, a comment line, and text after `[DONE]` that must no longer be
  // parsed. The call at index 0 comes after the one at index 1, and its second half has no index
  // and another id. Both halves still have to join: `{"a":"_` and `_"}` give `{"a":"__"}`.
  const text = `: hello\r\n\r\n${frames(
    { reasoning_content: 'ab' },
    { reasoning_content: 'abcd' },
    { content: 'Grüße' },
    { tool_calls: [{ index: 1, function: { name: 'fb_other', arguments: '{}' } }] },
    { tool_calls: [{ index: 0, id: 'one', function: { name: name.slice(0, 6), arguments: '{"a":"_' } }] },
    { tool_calls: [{ id: 'two', function: { name: name.slice(6), arguments: '_"}' } }] },
  )}data: {"choices":[],"usage":{"prompt_tokens":3}}\n\ndata: [DONE]\n\ndata: nonsense\n\n`;
  for (const size of [1, 7, 10_000]) {
    const decoder = createChatCompletionsDecoder([{ method: 'canvas.edit' }]);
    const events = decode(decoder, text, size);
    // Tool call deltas also end in `delta`, but carry `argsDelta` instead of `text`, so the second
    // check leaves them out.
    const told = events.flatMap((event) =>
      event.type.endsWith('delta') && 'text' in event ? [event.text] : [],
    );
    assert.deepEqual(told, ['ab', 'cd', 'Grüße']);
    assert.equal(decoder.isComplete?.(), true);
    const { toolCalls = [], reasoningContent, usage } = decoder.finish();
    // The user is told only what is new, `ab` and then `cd`, while the reasoning for the provider
    // keeps both fragments as sent: `ababcd`.
    assert.deepEqual([reasoningContent, usage], ['ababcd', { prompt_tokens: 3 }]);
    // Calls come out by index, not by arrival. A name that no tool declared gives an empty method.
    assert.deepEqual(
      toolCalls.map(({ givenId, method, params }) => [givenId, method, params]),
      [
        ['one', 'canvas.edit', { a: '__' }],
        [undefined, '', {}],
      ],
    );
  }
  // An event that stops midway fails only at `finish`, since more could still come; a whole event
  // with broken JSON fails at once in `push`.
  const broken = createChatCompletionsDecoder();
  broken.push('data: {"choices"');
  assert.throws(() => broken.finish(), { message: 'AGENT_PROVIDER_STREAM_TRUNCATED' });
  assert.throws(() => createChatCompletionsDecoder().push('data: {\n\n'), {
    message: 'AGENT_PROVIDER_STREAM_INVALID',
  });
});

test('parallel calls stay apart, however their service names and places them', () => {
  const called = (id: string | undefined, index: number | undefined, given: unknown) => ({
    tool_calls: [{ id, index, function: { name: providerToolName('canvas.get'), arguments: given } }],
  });
  const [one, two] = [{ nodeIds: ['a'] }, { nodeIds: ['b'] }];
  // Each row takes away or blurs one of the signs that separate two calls. Under `neither`, only
  // the two complete argument texts are left to go by, and under `objects` the arguments aren't
  // even text.
  const cases: [habit: string, ...fragments: object[]][] = [
    ['a place for each', called('x', 0, JSON.stringify(one)), called('y', 1, JSON.stringify(two))],
    ['no places', called('x', undefined, JSON.stringify(one)), called('y', undefined, JSON.stringify(two))],
    ['one place for all', called('x', 0, JSON.stringify(one)), called('y', 0, JSON.stringify(two))],
    ['one id for all', called('x', 0, JSON.stringify(one)), called('x', 1, JSON.stringify(two))],
    [
      'neither',
      called(undefined, undefined, JSON.stringify(one)),
      called(undefined, undefined, JSON.stringify(two)),
    ],
    ['objects', called('x', undefined, one), called('y', undefined, two)],
  ];
  const ids = cases.flatMap(([habit, ...fragments]) => {
    const decoder = createChatCompletionsDecoder([{ method: 'canvas.get' }]);
    decoder.push(`${frames(...fragments)}data: [DONE]\n\n`);
    const { toolCalls = [] } = decoder.finish();
    const given = toolCalls.map(({ params }) => params);
    assert.deepEqual(given, [one, two], habit);
    return toolCalls.map(({ callId }) => callId);
  });
  // Six replies with two calls each must give twelve different ids, even where the service used
  // one id twice.
  assert.equal(new Set(ids).size, 2 * cases.length);
});

test('an answer that nobody has ended is whole only if it reads so', () => {
  // True if `finish` accepts the answer. Any error other than truncation fails the test instead of
  // counting as false.
  const isWhole = (content: string, ending = '') => {
    const decoder = createChatCompletionsDecoder();
    decoder.push(frames({ content: 'The boat ' }, { content }) + ending);
    try {
      decoder.finish();
      return true;
    } catch (error) {
      assert.equal((error as Error).message, 'AGENT_PROVIDER_STREAM_TRUNCATED');
      return false;
    }
  };
  for (const words of ['lies in the', 'lies in 3,', '停在港口的']) {
    assert.ok(!isWhole(words), words);
    // This ending has neither a space after the colon nor a line break, so `finish` has to read
    // the line that is still held.
    assert.ok(isWhole(words, 'data:[DONE]'), words);
    assert.ok(isWhole(words, 'data: {"choices":[{"delta":{},"finish_reason":"stop"}]}\n\n'), words);
  }
  // Final punctuation, closing brackets, an emoji or a code fence let an answer pass without an
  // end signal; a bare word or a comma doesn't.
  for (const words of ['sails.', '出港了。', '"}', '⛵', 'sails\n```']) assert.ok(isWhole(words), words);
});

test('a line that never ends holds up nobody, and is given up', () => {
  const decoder = createChatCompletionsDecoder();
  const piece = 'x'.repeat(64 * 1024);
  const began = performance.now();
  const endless = () => {
    // The limit of 20 seconds keeps the test from running forever. If it runs out, nothing has
    // been thrown and the assertion fails, so the decoder must give up well before, at a size of
    // its own.
    while (performance.now() - began < 20_000) decoder.push(piece);
  };
  assert.throws(endless, { message: 'AGENT_PROVIDER_STREAM_INVALID' });
});

test('a service hears its own ids, unless they name two calls of a reply alike', () => {
  // Each pair is our id and the one that the service gave; without a second member `given_id` is
  // left out.
  const calls = (...ids: [string, string?][]) => ({
    role: 'assistant',
    tool_calls: ids.map(([id, given]) => ({ id, ...(given && { given_id: given }), type: 'function' })),
  });
  const answer = (id: string) => ({ role: 'tool', tool_call_id: id });
  const idsOf = (message: ChatMessage) =>
    message.tool_call_id ?? listOf(message.tool_calls).map((call) => objectOf(call).id);
  // The first reply has two different given ids, and its answers come in reverse, so they must be
  // matched by id and not by position. In the second both calls were given `a`, so our own ids
  // stay, in the answer too.
  const told = withGivenCallIds([
    ...[calls(['a1', 'a'], ['b1', 'b']), answer('b1'), answer('a1')],
    ...[calls(['a2', 'a'], ['a3', 'a']), answer('a3')],
    // Of an earlier version.
    ...[calls(['old']), answer('old')],
  ]);
  assert.deepEqual(told.map(idsOf), [['a', 'b'], 'b', 'a', ['a2', 'a3'], 'a3', ['old'], 'old']);
  // The extra member must go even where its value wasn't used.
  assert.ok(!JSON.stringify(told).includes('given_id'));
});

test('a request tells how tools are called, and keeps what is private', () => {
  const local = { baseUrl: 'http://127.0.0.1:1/v1//', maxOutputTokens: 9, reasoningEffort: 'high' };
  const planOf = (members: object) =>
    chatCompletionsDriver.buildPlan(definition({ ...local, ...members }), 'hi', undefined) as HttpTurnPlan;
  const plan = planOf({ reasoningEffortsSource: 'server' });
  assert.equal(plan.endpoint, 'http://127.0.0.1:1/v1/chat/completions');
  // `__controllerContext` must not reach the provider. The last message has no reasoning, and the
  // body is expected to carry an empty one for it.
  const messages = [
    { role: 'system', content: 'Rules' },
    { role: 'user', content: 'hi', __controllerContext: { id: 'initial' } },
    { role: 'assistant', content: 'a', reasoning_content: 'r' },
    { role: 'assistant', content: 'b' },
  ];
  const tools = [{ method: 'canvas.edit' }];
  // biome-ignore lint/suspicious/noExplicitAny: a request of any shape
  const body = requestBody(plan, messages, { stream: true, tools, toolChoice: 'required' }) as any;
  assert.match(body.messages[0].content, /^Rules\n\nNative tool binding/);
  assert.deepEqual(body.messages[1], { role: 'user', content: 'hi' });
  assert.equal(body.messages[3].reasoning_content, '');
  assert.deepEqual(
    [body.tool_choice, body.reasoning_effort, body.max_completion_tokens],
    ['required', 'high', 9],
  );
  const plain = requestBody(planOf({}), messages, { stream: false });
  // Checked with `in`, because a member set to undefined would count as present.
  assert.deepEqual(
    ['tools', 'stream_options'].filter((member) => member in plain),
    [],
  );
  // The refusal comes while the body is built, before there is a request to send.
  const picture = { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:' } }] };
  assert.throws(() => requestBody(planOf({ imageInputEnabled: false }), [picture], { stream: true }), {
    code: 'AGENT_PROVIDER_IMAGE_INPUT_DISABLED',
  });
});

test('programs are asked to read only, and their lines become one answer', () => {
  const codex = definition({ command: 'codex', reasoningSummary: 'auto' });
  const plan = codexDriver.buildPlan(codex, 'hi', 'thread');
  assert.deepEqual('args' in plan && plan.args?.slice(0, 3), ['exec', 'resume', 'thread']);
  // Without a `reasoningEffort` the summary setting stands directly before the closing `-`.
  assert.deepEqual('args' in plan && plan.args?.slice(-3), ['-c', 'model_reasoning_summary="auto"', '-']);
  const message = (type: string, text: string) => ({ type, item: { type: 'agent_message', text } });
  // `warning` is no JSON and must vanish. The completed `Hello` repeats the last update and so
  // adds no event, which leaves four events from six lines.
  const output = lines(
    'warning',
    { type: 'thread.started', thread_id: 't' },
    message('item.updated', 'Hel'),
    message('item.updated', 'Hello'),
    message('item.completed', 'Hello'),
    message('item.completed', 'Bye'),
    '',
  );
  const events = decode(codexDriver.createStreamDecoder(plan), output, 5);
  assert.deepEqual(
    events.map((event) => [event.type, 'text' in event ? event.text : '']),
    [
      ['conversation.bound', ''],
      ['assistant.replaced', 'Hel'],
      ['assistant.replaced', 'Hello'],
      ['assistant.delta', 'Bye'],
    ],
  );
  assert.equal(codexDriver.parseFinal(plan, 'no such model', 'old').text, 'no such model');

  const tool = antigravityDriver.buildPlan(definition({ command: 'agy' }), 'hi', undefined, {
    persistent: true,
  });
  assert.ok('args' in tool && tool.args?.includes('--input-format') && !tool.args.includes('--print'));
  // Both lines name conversation `c`, yet it is bound only once, and `finish` prefers it to the
  // fallback `x`.
  const told = lines(
    { conversation_id: 'c', step_update: { step_type: 'agent_response', text_delta: 'Hi' } },
    { event: 'result', result: { conversation_id: 'c', response: 'Hi', status: 'SUCCESS' } },
    '',
  );
  const decoder = antigravityDriver.createStreamDecoder(tool);
  assert.deepEqual(
    decode(decoder, told, 3).map(({ type }) => type),
    ['conversation.bound', 'assistant.delta', 'turn.completed'],
  );
  assert.deepEqual(decoder.finish('x'), { conversationId: 'c', text: 'Hi' });
});

test('what went wrong at a provider is told without its secrets', async () => {
  const error = (members: object) => ({ error: members });
  // Status 429 alone decides nothing: the body can turn it into a used-up quota or a failure of
  // the service, and only otherwise is it a rate limit. A wait of 0.2 seconds is told as 1. The
  // rows with 400 and 422 cover the places where a reason may stand, and the last one expects the
  // token in it to be masked.
  const cases: [status: number, body: unknown, retryAfter: string, code: string, text: RegExp][] = [
    [403, '', '', 'AGENT_PROVIDER_CREDENTIAL_REJECTED', /凭据无效/],
    [429, error({ code: 'insufficient_quota' }), '', 'AGENT_PROVIDER_QUOTA_EXHAUSTED', /的使用额度已用尽/],
    [429, { ...error({}), metadata: { limitName: 'weekly' } }, '', 'AGENT_PROVIDER_QUOTA_EXHAUSTED', /每周/],
    [429, error({ type: 'server_error' }), '', 'AGENT_PROVIDER_UNAVAILABLE', /服务端异常/],
    [429, '<html>', '0.2', 'AGENT_PROVIDER_RATE_LIMIT', /在 1 秒后/],
    [429, '', '3600', 'AGENT_PROVIDER_RATE_LIMIT', /触发限流/],
    [503, '', '', 'AGENT_PROVIDER_HTTP_ERROR', /暂时不可用/],
    [400, { error: 'no such model' }, '', 'AGENT_PROVIDER_HTTP_ERROR', /拒绝原因：no such model/],
    [400, { message: 'too long' }, '', 'AGENT_PROVIDER_HTTP_ERROR', /拒绝原因：too long/],
    [
      422,
      { detail: [{ msg: 'Field required' }] },
      '',
      'AGENT_PROVIDER_HTTP_ERROR',
      /拒绝原因：Field required/,
    ],
    [
      400,
      error({ message: 'Bearer abcdefgh is bad' }),
      '',
      'AGENT_PROVIDER_HTTP_ERROR',
      /拒绝原因：Bearer \[已隐藏\]/,
    ],
  ];
  for (const [status, body, retryAfter, code, text] of cases) {
    const given = typeof body === 'string' ? body : JSON.stringify(body);
    const found = await providerHttpError(
      new Response(given, { status, headers: { 'retry-after': retryAfter } }),
    );
    assert.deepEqual([found.code, found.httpStatus], [code, status]);
    assert.match(found.message, text);
  }
  // This body never closes, so the assertion is reached only if the reader stops by itself after a
  // limited amount.
  const endless = new ReadableStream({
    pull: (sink) => sink.enqueue(new TextEncoder().encode('x'.repeat(9000))),
  });
  assert.equal((await providerHttpError(new Response(endless, { status: 500 }))).httpStatus, 500);
  // Errors can also come inside a reply. The status is then derived from the error's type, and an
  // ordinary reply gives undefined.
  assert.equal(providerResponseError(error({ type: 'authentication_error' }))?.httpStatus, 401);
  assert.equal(providerResponseError(error({ status_code: 500 }))?.code, 'AGENT_PROVIDER_STREAM_ERROR');
  assert.equal(providerResponseError({ choices: [] }), undefined);
});
