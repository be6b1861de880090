/*
 * Runs tool discovery against a fake `send` and calls the two functions that read a tool's result
 * and a resource directly. The helper answers each JSON-RPC request, takes its pages from a
 * callback and counts how often the list was asked for. So the tests see both what was found and
 * when the paging stopped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type CallableConnector,
  discoverMethods,
  requireToolResult,
  resourceContent,
} from './connector-calls.ts';

type Page = { tools: object[]; nextCursor?: string };

/** What is found behind a service that answers with these pages, and how often it was asked. */
async function discovered(pageFor: (cursor: string | undefined) => Page | JsonObject) {
  let asked = 0;
  const send = (async (_url: string, { body }: { body: string }) => {
    const { id, method, params } = JSON.parse(body);
    // `initialize` and the notification get an empty result and don't count, so `asked` is the
    // number of pages.
    if (method !== 'tools/list') return Response.json({ id, result: {} });
    asked += 1;
    const page = pageFor(params.cursor);
    // A page with `error` is laid beside the `id`, where JSON-RPC expects it, not inside `result`.
    return Response.json({ id, ...('error' in page ? page : { result: page }) });
  }) as unknown as typeof fetch;
  const host = { dataRoot: '/', send, environment: () => ({}) };
  const connector: CallableConnector = {
    id: 'tools',
    label: 'tools',
    url: 'http://a.test',
    command: '',
    runAsNode: false,
    transport: 'http' as const,
    args: [],
    methods: [],
    executable: false,
  };
  return { methods: await discoverMethods(host, connector), asked };
}

test('tools are taken page by page, up to a limit and never in a circle', async () => {
  const hundred = await discovered((cursor = '0') => ({
    tools: Array.from({ length: 10 }, (_, index) => ({ name: `t${cursor}-${index}` })),
    nextCursor: String(Number(cursor) + 1),
  }));
  // Ten tools a page: after six there are 60, the seventh makes 70, which ends the paging and is
  // cut to 64.
  assert.deepEqual([hundred.methods.length, hundred.asked], [64, 7]);
  // Random names keep the check for duplicates out of this. The cursor is new after the first
  // answer and known after the second.
  const circle = await discovered(() => ({ tools: [{ name: crypto.randomUUID() }], nextCursor: 'again' }));
  assert.equal(circle.asked, 2);
  const large = { text: 'x'.repeat(70_000) };
  const { methods } = await discovered(() => ({
    tools: [{ name: ' look ', annotations: { readOnlyHint: true, openWorldHint: true }, inputSchema: large }],
  }));
  // The schema of 70,000 characters is too large and gives way to an open one.
  const inputSchema = { type: 'object', properties: {}, additionalProperties: true };
  assert.deepEqual(methods, [
    {
      name: 'look',
      mutates: false,
      isReadOnly: true,
      asksOthers: true,
      description: 'look',
      requiresApproval: false,
      inputSchema,
    },
  ]);
  // A name given twice ends with the same code as an empty list.
  const cases: [JsonObject, string][] = [
    [{ tools: [{ name: 'a/b' }] }, 'connector_discovery_tool_invalid'],
    [{ tools: [{ name: 'a' }, { name: 'a' }] }, 'connector_discovery_no_tools'],
    [{}, 'connector_discovery_no_tools'],
    [{ error: { code: -32601 } }, 'connector_rpc_error:-32601'],
  ];
  for (const [page, message] of cases)
    await assert.rejects(
      discovered(() => page),
      { message },
    );
});

test('a tool that fails gives its code and its words, a large file its beginning', () => {
  // The image comes first, so taking the first entry instead of the first text would fail here.
  const failed = (text: string) => () =>
    requireToolResult({ result: { isError: true, content: [{ type: 'image' }, { type: 'text', text }] } });
  assert.throws(failed(' MISSING_FILE '), { message: 'connector_tool_error:MISSING_FILE' });
  const message = 'connector_tool_error:CONNECTOR_TOOL_FAILED';
  assert.throws(failed('no such file: /home/ada'), {
    message,
    values: { text: message, said: 'no such file: /home/ada' },
  });
  const { blobBase64, ...facts } = resourceContent({ uri: 'a', blob: 'A'.repeat(200_000) });
  // The cut blob is 4 × 43,690 characters, while `blobBytes` still tells of the whole: 200,000 / 4
  // × 3.
  assert.equal(blobBase64?.length, 174_760);
  assert.deepEqual(facts, {
    uri: 'a',
    mimeType: '',
    blobBase64Chars: 200_000,
    blobBytes: 150_000,
    blobTruncated: true,
  });
});
