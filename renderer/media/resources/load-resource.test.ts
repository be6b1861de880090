import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letRun } from '../running-pages.ts';
import { loadResource } from './load-resource.ts';

test('a web page is shown with its words, whichever letters it is written in', async () => {
  // Raw bytes follow the encoded text, which makes pages that are no valid UTF-8.
  const bytes = (text: string, ...more: number[]) => [...new TextEncoder().encode(text), ...more];
  const pages = [
    bytes('<p>海'),
    bytes('<p>', 0xba, 0xa3),
    bytes('<meta charset="big5"><p>', 0xae, 0xfc),
    bytes('<meta charset="utf-8"><p>海', 0xba),
  ];
  const shown: string[] = [];
  for (const page of pages) {
    const localBackend = {
      runtimeKind: 'web-local-backend',
      projectReadWebFile: async () => new Blob([Uint8Array.from(page)], { type: 'text/html' }),
      async webPagePrepareFrame({ html }: { html: string }) {
        // Cuts behind '<p>' (3 characters), so that a meta tag in front doesn't count in the
        // comparison.
        shown.push(html.slice(html.indexOf('<p>') + 3));
        return { ok: true, url: 'http://127.0.0.1/frame' };
      },
    };
    // `location` is needed too: the address of the prepared frame is resolved against it.
    Object.assign(globalThis, { window: { localBackend }, location: new URL('http://127.0.0.1/') });
    // '%3A' is read back as a colon, so the asset asked for is 'asset:page'.
    const href = '/files/id/asset%3Apage?projectId=p';
    await loadResource({ id: href, href, label: 'page.html', kind: 'html', projectId: 'p' });
  }
  // The second page names no charset and its letters are found out from the bytes; the third is
  // decoded as the Big5 that it names. The last one names UTF-8, so its stray byte 0xba stays a
  // replacement character.
  assert.deepEqual(shown, ['海', '海', '海', '海\ufffd']);
});

test('a page that an agent has written stands still, until its user has had it run', async () => {
  const nonces: unknown[] = [];
  const provenance = { source: 'project-owned-file' };
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectReadWebFile: async () => new Blob(['<p>Hello'], { type: 'text/html' }),
    // The two assets differ in their provenance alone, so that alone can decide whether a nonce
    // goes along.
    projectReadModels: async () => ({ assets: { 'asset:own': { provenance }, 'asset:page': {} } }),
    projectHoldsWordsOfOthers: async () => false,
    async webPagePrepareFrame({ nonce }: { nonce?: string }) {
      // A nonce is random, so its type is kept: 'undefined' means that the page was sent without
      // one.
      nonces.push(typeof nonce);
      return { ok: true, url: 'http://127.0.0.1/frame' };
    },
  };
  Object.assign(globalThis, { window: { localBackend }, location: new URL('http://127.0.0.1/') });
  for (const id of ['own', 'page']) {
    const href = `/files/id/asset%3A${id}?projectId=p`;
    await loadResource({ id: href, href, label: 'page.html', kind: 'html', projectId: 'p' });
  }
  assert.deepEqual(nonces, ['string', 'undefined']);
});

test('a PDF that an agent has written answers no press, until its user lets it', async (context) => {
  const items = new Map<string, string>();
  const localStorage = {
    // Like a browser's storage, it answers null for a key that was never set.
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectReadWebFile: async () => new Blob(['%PDF-1.7'], { type: 'application/pdf' }),
    projectReadModels: async () => ({ assets: { 'asset:own': { writtenByAgent: true }, 'asset:paper': {} } }),
  };
  // Defined instead of assigned, because a runtime may have a `localStorage` of its own behind an
  // accessor.
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true });
  Object.assign(globalThis, { window: { localBackend }, location: new URL('http://127.0.0.1/') });
  const load = async (id: string) => {
    const href = `/files/id/asset%3A${id}?projectId=p`;
    const loaded = await loadResource({ id: href, href, label: 'notes.pdf', kind: 'pdf', projectId: 'p' });
    // A loaded PDF holds an object URL until it is released.
    context.after(loaded.release);
    return loaded.standingPage;
  };
  assert.equal(await load('paper'), undefined);
  const standing = await load('own');
  assert.ok(standing);
  // What is let run is the very value that `load` gave back, so the first load of 'own' has to
  // come before this.
  letRun(standing);
  assert.equal(await load('own'), undefined);
});
