// Saves pages of a small internet in a project, and takes texts and media out of them.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * Starts a tiny site and a server of its own, then checks what saving, picking and extracting do
 * to one project. `save` turns a page into a node with a hash, `pickFrom` turns these into a
 * selection, and `extract` turns the selection into a node linked to its page. The tests share the
 * project `film`, so nodes, revisions and waiting selections carry over from one test to the next,
 * and some counts rest on that. The writing helpers ask for the current revision first, so calls
 * that change the project have to be awaited one by one.
 */
const internet = enterSmallInternet({ addresses: ['11.0.0.1'], hosts: [['site.test', '11.0.0.1']] });
/**
 * A string as `skip` is shown as the reason. Each test here takes these options, as none can run
 * without the site.
 */
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * The line break in the title and the relative picture address are both meant to be resolved:
 * `quay.png` on `/harbour/` becomes `/harbour/quay.png`.
 */
const PAGE =
  '<!doctype html><title>Old\nharbour</title><h1>Harbour</h1><p>Fog over the quay</p><img src="quay.png">';
/**
 * `refreshTo('/gone', 2)` gives `content="2; URL='/gone'"`. The content comes before an unquoted
 * `http-equiv`, so it is found only by a reader that minds neither order nor quotes.
 */
const refreshTo = (address: string, delay = 0) =>
  `<html><meta content="${delay}; URL='${address}'" http-equiv=Refresh>`;

const site = createServer(({ url = '' }, response) => {
  const send = (type: string, body: string | Buffer) =>
    void response.writeHead(200, { 'Content-Type': type }).end(body);
  const refreshes = /^\/refresh\/(\d)$/.exec(url)?.[1];
  if (refreshes) {
    // Counts down: `/refresh/4` leads over 3, 2 and 1 to `/harbour/`, which makes four refreshes,
    // and `/refresh/5` makes five.
    return send('text/html', refreshTo(refreshes === '1' ? '/harbour/' : `/refresh/${+refreshes - 1}`));
  }
  if (url === '/harbour/') return send('text/html; charset=utf-8', PAGE);
  // `/gone` answers 404, so this page can only be saved if its delayed refresh is not followed.
  if (url === '/slow') return send('text/html', refreshTo('/gone', 2));
  // The refreshes stand in a comment and in a script, where they are mere text. Following either
  // would end at a 404. The content type is empty as well.
  if (url === '/hidden')
    return send('', `<html><!-- ${refreshTo('/gone')} --><script>${refreshTo('/gone')}</script>`);
  if (url === '/harbour/quay.png') return send('image/png', PNG);
  if (url === '/text') return send('text/plain', PAGE);
  // A page under the type of a picture: the header alone would let it through.
  if (url === '/false.png') return send('image/png', PAGE);
  // A public address that leads to the machine itself, so the check of the first address is not
  // enough.
  if (url === '/inside') return void response.writeHead(302, { Location: 'http://127.0.0.1/' }).end();
  response.writeHead(404).end();
});

let server: TestServer;
// Others save pages too: what is left behind is told in a folder of one's own.
const ownTemporary = mkdtempSync(join(tmpdir(), 'fabrio-saving-'));
// One of them is heard on each system.
Object.assign(process.env, { TMPDIR: ownTemporary, TEMP: ownTemporary });
before(async () => {
  // Hooks run even when the tests are skipped. `server` then stays unset, hence the `?.` in
  // `after`.
  if (!internet) return;
  // Port 80, because the addresses in the tests name no port.
  await once(site.listen(80, '11.0.0.1'), 'listening');
  server = await startTestServer();
  const initialDocument = { version: '1', nodes: [], edges: [], viewport: { x: 0, y: 0, zoom: 1 } };
  for (const projectId of ['film', 'other']) {
    await server.ask('/api/projects', { projectId, expectedRevision: 0, initialDocument });
  }
});
after(() => {
  server?.remove();
  rmSync(ownTemporary, { recursive: true, force: true });
  // Connections that are kept alive could hold up the end of the site, so they are cut.
  site.closeAllConnections();
  site.close();
});

const open = (): Promise<Answer> => server.ask('/api/projects/film');
const ask = (name: string, payload: object): Promise<Answer> =>
  server.ask(`/api/web-pages/${name}`, { projectId: 'film', ...payload });
/**
 * `more` is spread last, so a test can add fields or put its own in place of these.
 */
const save = async (source: object, more = {}) =>
  ask('create', { expectedRevision: (await open()).revision, source, ...more });
const extract = async (selectionId: string, more = {}) =>
  ask('extract', {
    selectionId,
    expectedRevision: (await open()).revision,
    position: { x: 900, y: 0 },
    ...more,
  });
/**
 * PAGE has no element with this attribute, yet picks with it succeed. The tests thus bear on the
 * form of the selector, not on finding the element.
 */
const element = { selector: '[data-fbo-element-id="a-1"]', tagName: 'P' };
/**
 * Ties the pick to the bytes as saved, by their hash. `picked` comes last, so the refused cases
 * below can replace the hash or the element.
 */
const pickFrom = ({ nodeId, sha256 }: Answer, picked: object) =>
  ask('selection', { sourceNodeId: nodeId, sourceAssetSha256: sha256, sourceElement: element, ...picked });
/**
 * `tmpdir()` reads the environment at each call, so it names the folder set above and sees nothing
 * of other runs.
 */
const leftFolders = () => readdirSync(tmpdir()).filter((name) => name.startsWith('fbo-web-page-'));

test('a page is saved with its title and where it came from', options, async () => {
  // Four refreshes are still followed, and the fragment `#top` is gone from the stored
  // `sourceUrl`.
  const page = await save({ kind: 'url', url: 'http://site.test/refresh/4#top' });
  assert.equal(page.ok, true, JSON.stringify(page));
  assert.match(page.nodeId, /^web_page_[0-9a-f]{32}$/);
  const node = page.document.nodes.find(({ id }: Answer) => id === page.nodeId);
  // No position or size was sent, so these are the defaults.
  assert.deepEqual(
    [node.type, node.position, node.size],
    ['file', { x: 120, y: 120 }, { width: 640, height: 480 }],
  );
  const address = 'http://site.test/harbour/';
  assert.deepEqual(node.data.webPage, {
    version: 1,
    sourceUrl: 'http://site.test/refresh/4',
    finalUrl: address,
    baseUrl: address,
  });
  assert.match(node.data.title, /^Old\s+harbour\.html$/);
  // A copy is made from the stored asset: it keeps the final address and the hash, while the title
  // is trimmed and gets its ending, ' Copy ' becoming 'Copy.html'.
  const copy = await save(
    { kind: 'asset', assetId: page.assetId },
    { title: ' Copy ', position: { x: 0, y: 9 } },
  );
  assert.deepEqual([copy.sourceAssetId, copy.finalUrl, copy.sha256], [page.assetId, address, page.sha256]);
  assert.equal(copy.document.nodes.find(({ id }: Answer) => id === copy.nodeId).data.title, 'Copy.html');
  assert.equal((await save({ kind: 'url', url: 'http://site.test/slow' })).finalUrl, 'http://site.test/slow');
  assert.equal((await save({ kind: 'url', url: 'http://site.test/hidden' })).ok, true);
});

test('what is no public page is not saved, and leaves nothing behind', options, async () => {
  // Noted before the refused saves. The same number at the end shows that none of them wrote to
  // the project.
  const { revision } = await open();
  const cases = {
    'http://site.test/refresh/5': 'BROWSER_IMPORT_TOO_MANY_REDIRECTS',
    'http://site.test/inside': 'BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED',
    'http://127.0.0.1/': 'BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED',
    'http://site.test/text': 'web_page_html_type_invalid',
    'http://site.test/harbour/quay.png': 'web_page_html_type_invalid',
    'http://site.test/gone': 'BROWSER_IMPORT_MEDIA_HTTP_404',
    'site.local': 'WEB_FETCH_PRIVATE_ADDRESS',
  };
  for (const [url, error] of Object.entries(cases))
    assert.equal((await save({ kind: 'url', url })).error, error);
  // `html` next to an address is refused even when it is empty: its presence counts, not its
  // content.
  assert.equal(
    (await save({ kind: 'url', url: 'site.test' }, { html: '' })).error,
    'web_page_params_invalid',
  );
  // A revision ahead of the stored one is as stale as one behind it. The answer names the current
  // revision, with which a client can try again.
  const stale = await ask('create', {
    expectedRevision: revision + 1,
    source: { kind: 'url', url: 'a.test' },
  });
  assert.deepEqual(stale, { ok: false, error: 'revision_conflict', currentRevision: revision });
  assert.equal((await open()).revision, revision);
  assert.deepEqual(leftFolders(), []);
});

test('a text and a picture become nodes that are linked to their page, once each', options, async () => {
  const page = await save({ kind: 'url', url: 'http://site.test/harbour/' });
  const picks = {
    text: { kind: 'text', text: 'Fog over the quay' },
    image: { kind: 'image', mediaUrl: 'quay.png' },
  };
  // The key is also the type that the new node must have.
  for (const [type, picked] of Object.entries(picks)) {
    const { selectionId } = await pickFrom(page, picked);
    const first = await extract(selectionId);
    assert.equal(first.ok, true, JSON.stringify(first));
    const node = first.document.nodes.find(({ id }: Answer) => id === first.nodeId);
    const edge = first.document.edges.find(({ id }: Answer) => id === first.edgeId);
    assert.deepEqual([node.type, node.data.provenance.sourceNodeId], [type, page.nodeId]);
    assert.deepEqual(
      [edge.sourceNodeId, edge.targetNodeId, edge.purpose],
      [page.nodeId, node.id, 'provenance'],
    );
    // `extract` sends the newer revision here, yet the answer repeats the first node and revision:
    // nothing was written a second time.
    const again = await extract(selectionId);
    assert.deepEqual([again.idempotent, again.nodeId, again.revision], [true, first.nodeId, first.revision]);
    // The same pick finds its old selection, already completed, instead of opening a new one.
    const same = await pickFrom(page, picked);
    assert.deepEqual([same.selectionId, same.completed, same.nodeId], [selectionId, true, first.nodeId]);
  }
  // Counts the text nodes of the whole project, so an earlier test that extracts a text would
  // break it.
  const texts = (await open()).document.nodes.filter(({ type }: Answer) => type === 'text');
  assert.equal(texts.length, 1);
  // The pick succeeds because the bytes are looked at only on extraction. The failed extraction
  // leaves the selection waiting, so it can still be cancelled.
  const { selectionId } = await pickFrom(page, { kind: 'image', mediaUrl: '/false.png' });
  assert.equal((await extract(selectionId)).error, 'BROWSER_IMPORT_MEDIA_BYTES_INVALID');
  assert.equal((await ask('cancel', { selectionId })).cancelled, true);
  assert.equal((await extract(selectionId)).error, 'web_page_selection_unavailable');
  assert.deepEqual(leftFolders(), []);
});

test('media within the page are taken as strictly as others', options, async () => {
  const page = await save({ kind: 'url', url: 'http://site.test/harbour/' });
  const data = PNG.toString('base64');
  const good = await pickFrom(page, { kind: 'image', dataUrl: `data:image/png;base64,${data}` });
  // The preview says that the picture is embedded and does not repeat its data.
  assert.deepEqual(good.preview, { kind: 'image', embedded: true });
  assert.equal((await extract(good.selectionId)).kind, 'image');
  // Each row breaks one rule. `AB==` would decode leniently, but its second character stands for
  // the bits 000001: two of them complete the byte and the last four, 0001, should be zero. The
  // upper-case hash shows that hashes are compared letter for letter.
  const refused: [object, string][] = [
    [{ kind: 'image', dataUrl: `data:image/png;codecs=vp8;base64,${data}` }, 'web_page_data_invalid'],
    [{ kind: 'video', dataUrl: `data:image/png;base64,${data}` }, 'web_page_data_invalid'],
    [{ kind: 'image', dataUrl: 'data:image/png;base64,AB==' }, 'web_page_data_invalid'],
    [{ kind: 'image', mediaUrl: 'http://localhost/a.png' }, 'BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED'],
    [{ kind: 'image' }, 'web_page_media_source_invalid'],
    [{ kind: 'text', text: 'x'.repeat(12_001) }, 'web_page_text_invalid'],
    [{ kind: 'text', text: 'x', sourceElement: { ...element, selector: 'p' } }, 'web_page_element_invalid'],
    [{ kind: 'text', text: 'x', sourceAssetSha256: page.sha256.toUpperCase() }, 'web_page_source_changed'],
  ];
  for (const [picked, error] of refused) assert.equal((await pickFrom(page, picked)).error, error);
});

test('a project has twenty selections waiting at most, and a changed page none', options, async () => {
  const page = await save({ kind: 'url', url: 'http://site.test/harbour/' });
  const answers = [];
  // From 0 to 20 makes 21 picks. Each text differs, since a repeated pick would return the
  // selection it already has. The count also needs the tests above to leave none waiting.
  for (let count = 0; count <= 20; count += 1)
    answers.push(await pickFrom(page, { kind: 'text', text: `${count}` }));
  assert.equal(answers.pop()?.error, 'web_page_selection_queue_full');
  const { projectId, assetId } = { projectId: 'film', assetId: page.assetId };
  // 'Sun' is as long as 'Fog', so the size stays the same and only the hash can tell the change.
  const content = PAGE.replace('Fog', 'Sun');
  const written = { projectId, assetId, expectedRevision: (await open()).revision, content };
  assert.equal((await server.ask('/api/files/content', written, 'PUT')).ok, true);
  assert.equal((await extract(answers[0].selectionId)).error, 'web_page_source_changed');
});

test('a page is shown under a name that nobody can guess, as nobody', options, async () => {
  const { framePath } = await server.ask('/api/web-pages/frame', { html: PAGE });
  // Fetched without a token, as a browser loads a frame.
  const frame = await fetch(server.origin + framePath);
  assert.equal(await frame.text(), PAGE);
  // The sandbox does not list `allow-same-origin`, so the page runs with an origin that matches no
  // other.
  assert.match(
    frame.headers.get('content-security-policy') ?? '',
    /^sandbox allow-scripts; default-src 'none'/,
  );
  assert.deepEqual(await server.ask('/api/web-pages/frame-release', { framePath }), { ok: true });
  const gone = await fetch(server.origin + framePath);
  assert.deepEqual([gone.status, await gone.text()], [404, '']);
  assert.equal(
    (await server.ask('/api/web-pages/frame', { html: 'x'.repeat(2_228_225) })).error,
    'web_page_frame_size_invalid',
  );
  // With a payload this is no GET, so the public row for frames does not claim it.
  assert.equal((await server.ask(framePath, {})).error, 'method_not_allowed');
  // Exactly twenty fit, because the first frame was released and the oversized one was never kept.
  for (let count = 0; count < 20; count += 1) await server.ask('/api/web-pages/frame', { html: PAGE });
  assert.equal((await server.ask('/api/web-pages/frame', { html: PAGE })).error, 'web_page_frame_queue_full');
});
