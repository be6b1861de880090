/*
 * Drives the request boundary with bare objects in place of real HTTP messages: only headers,
 * method and url are filled in, since the boundary reads nothing else of a request. One frozen
 * boundary serves all three tests and keeps nothing between calls, so their order doesn't matter.
 * They take up the host, then the token, then the origin, where a fake response records the
 * headers that are set.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { test } from 'node:test';
import { createBridgeRequestBoundary } from './bridgeBrowserOrigins.ts';

const TOKEN = `${'-_'.repeat(21)}A`;
const STREAM = '/files/project-streams/x';

const boundary = createBridgeRequestBoundary({
  port: 17331,
  browserOrigins: ' https://studio.test ,,file://',
  token: TOKEN,
  isPublicRead: ({ url }) => url === STREAM,
});
const request = (headers: Record<string, string>, method = 'GET', url = '/') =>
  ({ headers, method, url }) as unknown as IncomingMessage;

test('only this port of this machine is a host', () => {
  const hosts = { 'LOCALHOST:17331': true, '[::1]:17331': true, '127.0.0.1': false, 'localhost:80': false };
  for (const [host, allowed] of Object.entries(hosts)) {
    assert.equal(boundary.hostAllowed(request({ host })), allowed, host);
  }
  assert.equal(boundary.hostAllowed(request({})), false);
});

test('a token is compared only when it has the form of one', () => {
  // Has 43 characters like the token, but ends in +. Candidates of 42 and 44 characters must be
  // stopped by the form check, because timingSafeEqual throws on buffers of unequal length.
  const standard = `${TOKEN.slice(0, 42)}+`;
  for (const value of [undefined, '', TOKEN.slice(1), `${TOKEN}A`, standard, 'a'.repeat(43), [TOKEN]]) {
    assert.equal(boundary.validBridgeTokenValue(value), false);
  }
  assert.equal(boundary.validBridgeToken(request({ 'x-quillion-token': TOKEN })), true);
});

test('pages pass by their exact origin, and pages from a file by what they bring', () => {
  const preflight = { 'access-control-request-headers': 'content-type , X-Quillion-Token' };
  // Origins are matched letter by letter, unlike hosts, so capitals or a closing slash fail. For
  // the origin null the form of a token is enough: 43 times b is not the token and still passes.
  const cases: [
    allowed: boolean,
    origin: string | undefined,
    headers?: object,
    method?: string,
    url?: string,
  ][] = [
    [true, undefined],
    [true, 'http://127.0.0.1:17331'],
    [true, 'https://studio.test'],
    [false, 'http://LOCALHOST:5173'],
    [false, 'http://localhost:5173/'],
    [false, 'null'],
    [true, 'null', { 'x-quillion-token': 'b'.repeat(43) }],
    [false, 'null', { 'x-quillion-token': 'b' }],
    [true, 'null', preflight, 'OPTIONS'],
    [false, 'null', preflight, 'GET'],
    [true, 'null', {}, 'GET', STREAM],
  ];
  for (const [allowed, origin, headers, method, url] of cases) {
    const sent: Record<string, unknown> = {};
    const res = { setHeader: (name: string, value: unknown) => (sent[name] = value) };
    const req = request({ ...(origin !== undefined && { origin }), ...headers }, method, url);
    const label = JSON.stringify([origin, headers, method]);
    assert.equal(boundary.applyLoopbackCors(req, res as unknown as ServerResponse), allowed, label);
    assert.equal(sent['Access-Control-Allow-Origin'], allowed ? origin : undefined, label);
    assert.equal('Access-Control-Allow-Methods' in sent, allowed, label);
  }
});
