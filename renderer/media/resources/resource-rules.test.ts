/*
 * Checks the rules that make a kind of preview and an identity out of addresses, names and media
 * types, and those for the camera and rotation of a 3D model. The functions that write addresses
 * feed those that read them, so both sides have to agree on the format.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resourceModelCamera, resourceModelRotation } from './model-view.ts';
import { resourceContentKind, resourceModelFormat, resourcePreviewKind } from './preview-kind.ts';
import {
  resourceAssetHref,
  resourceAssetReadCandidates,
  resourceIdentity,
  workspaceResourceHref,
} from './resource-address.ts';

test('a link gets the preview of its name, its type, or a page', () => {
  // The fourth argument of `workspaceResourceHref` marks a folder, which shows as text even when
  // it is called `a.md`. A web address without a telling ending is taken for a page. The broken
  // escape in `/a%E6.png` must not keep its ending from being read.
  const cases: [kind: string, href: string, name?: string, mimeType?: string][] = [
    ['image', resourceAssetHref('asset:a/b', 'film', '海 边.PNG')],
    ['markdown', workspaceResourceHref('docs/read me.md', 'read me.md', 'film')],
    ['text', workspaceResourceHref('docs/a.md', 'a.md', 'film', true)],
    ['text', `${workspaceResourceHref('a.md', 'a.md')}&kind=text`],
    ['model', '/files/id/x?filename=Chair.GLB'],
    ['model', '/files/id/x', '', 'model/gltf+json; charset=utf-8'],
    ['video', 'asset:x', 'clip.mov'],
    ['html', 'https://example.org/film'],
    ['pdf', 'asset:x', '', 'application/pdf'],
    ['unknown', 'asset:x', 'notes'],
    ['image', '/a%E6.png'],
  ];
  for (const [kind, ...link] of cases) assert.equal(resourcePreviewKind(...link), kind, link.join(' '));
  // The media type outranks the ending.
  assert.equal(resourceModelFormat('a.glb', '', 'model/obj'), 'obj');
});

test('what was served corrects what was asked for, where it says something', () => {
  // `application/octet-stream` says nothing about the content: an image stays one, but a PDF isn't
  // believed without its type. `text/plain` leaves a model as it is.
  const cases = [
    ['image', 'application/octet-stream', 'image'],
    ['pdf', 'application/octet-stream', 'unknown'],
    ['model', 'text/plain', 'model'],
    ['image', 'text/html; charset=utf-8', 'html'],
  ] as const;
  for (const [asked, served, kind] of cases) assert.equal(resourceContentKind(asked, served), kind);
});

test('an address tells again what it was written from', () => {
  const asset = resourceIdentity(resourceAssetHref('asset:a b', 'film', 'x.png'));
  assert.deepEqual(asset, { assetId: 'asset:a b', projectId: 'film' });
  const folder = resourceIdentity(workspaceResourceHref('my docs', 'my docs', 'film', true));
  assert.deepEqual(folder, { projectId: 'film', workspacePath: 'my docs', workspaceDirectory: true });
  assert.deepEqual(resourceIdentity('https://example.org/files/id/x'), {});
  assert.deepEqual(resourceAssetReadCandidates({ rawAssetKey: 'A:asset:1', activeProjectId: 'B' }), {
    assetId: 'asset:1',
    candidates: ['B', 'A'],
  });
});

test('a camera is refused that could see nothing', () => {
  const camera = {
    position: [0, 0, 3],
    target: [0, 0, 0],
    up: [0, 1, 0],
    fov: 50,
    aspect: 1.5,
    near: 0.1,
    far: 100,
    zoom: 1,
  };
  assert.deepEqual(resourceModelCamera(camera), camera);
  // Each fault spoils one field of a valid camera: `near` equals `far`, for one, or the target
  // lies where the camera stands, which leaves no direction to look in.
  for (const fault of [
    { aspect: 25 },
    { fov: 180 },
    { near: 100 },
    { up: [0, 0, 0] },
    { target: [0, 0, 3] },
  ]) {
    assert.throws(() => resourceModelCamera({ ...camera, ...fault }), { message: 'model_camera_invalid' });
  }
  // Angles are brought into the range from 0 up to but not including 360: -90 becomes 270, and
  // full turns become 0.
  assert.deepEqual(resourceModelRotation([-90, 720, 360]), [270, 0, 0]);
});
