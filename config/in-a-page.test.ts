/*
 * Checks that the shared rules give the same results in a browser page as in Node. Vite bundles
 * the rule files into one script, a hidden browser evaluates it in a bare page, and one function
 * then runs on both sides: called directly in Node, sent as source text to the page. Before that,
 * the test makes sure that the page has no platform digest.
 */
import assert from 'node:assert/strict';
import { globSync } from 'node:fs';
import { test } from 'node:test';
import { build, type Rolldown } from 'vite';
import { openHiddenBrowser } from '../scripts/hidden-browser.ts';
import * as documentValidator from './canvas-model/document/document-validator.ts';
import * as pluginStateJson from './contracts/values/plugin-state-json.ts';
import * as sha256 from './contracts/values/sha256.ts';

/** By their paths: files of two rooms may have one name. */
const USED = {
  'canvas-model/document/document-validator': documentValidator,
  'contracts/values/plugin-state-json': pluginStateJson,
  'contracts/values/sha256': sha256,
};

/** Runs in Node and, as text, in the page. */
async function digests(contracts: typeof USED) {
  const document = { title: '画布 😀 \ud800', nodes: [], edges: [] };
  const state = { b: 1, 10: [{ z: null, a: 2 }], a: 'é', 9: 0 };
  const { sha256Hex, sha256BytesHex } = contracts['contracts/values/sha256'];
  return {
    document: sha256Hex(contracts['canvas-model/document/document-validator'].requireDocument(document)),
    state: contracts['contracts/values/plugin-state-json'].canonicalPluginStateJSON(state),
    bytes: await sha256BytesHex(new Uint8Array([0, 128, 255])),
    nothing: sha256Hex(''),
  };
}

test('a page without a platform digest runs the same rules to the same result', async () => {
  const script = await bundleContracts();
  const browser = await openHiddenBrowser();
  try {
    const page = await browser.newPage();
    await page.goto('data:text/html,<title>contracts</title>');
    // A data: URL is no secure context, and browsers offer `crypto.subtle` only in one.
    assert.equal(await page.evaluate('typeof crypto.subtle'), 'undefined');
    await page.evaluate(script);
    // Only the function's source reaches the page, so it may use nothing but its argument and
    // globals.
    const inPage = await page.evaluate(`(${digests})(contracts)`);
    const inNode = await digests(USED);
    assert.deepEqual(inPage, inNode);
    // As text "10" sorts before "9", but a JavaScript object lists integer-like keys first, by
    // number: hence 9, 10, a, b.
    assert.equal(inNode.state, '{"9":0,"10":[{"a":2,"z":null}],"a":"é","b":1}');
    assert.match(inNode.nothing, /^e3b0c442.*b855$/);
  } finally {
    await browser.close();
  }
});

/** All shared rules, so that one which needs Node fails here. */
async function bundleContracts(): Promise<string> {
  // The pattern asks for at least one folder, which leaves this test itself out.
  const files = globSync('*/**/*.ts', { cwd: import.meta.dirname }).filter(
    (file) => !file.endsWith('.test.ts'),
  );
  const entry = files
    .map((file) => file.replaceAll('\\', '/').slice(0, -'.ts'.length))
    .map((path) => `export * as '${path}' from './${path}.ts';`)
    .join('\n');
  const everything = `${import.meta.dirname}/everything.js`;
  const built = await build({
    configFile: false,
    root: import.meta.dirname,
    logLevel: 'silent',
    plugins: [
      {
        name: 'everything',
        resolveId: (id) => (id === everything ? id : undefined),
        load: (id) => (id === everything ? entry : undefined),
      },
    ],
    build: { write: false, lib: { entry: everything, formats: ['iife'], name: 'contracts' } },
  });
  const [output] = built as Rolldown.RolldownOutput[];
  // The bundle's own variable may be local to one evaluation; the global is there for the next.
  return `${output!.output[0].code}\nglobalThis.contracts = contracts;`;
}
