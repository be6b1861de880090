/*
 * Exercises the way of a motion project from its ZIP to linked modules and audio tracks, with all
 * members made in memory. Real archives are built with a manifest that fits their content, and a
 * refusal case then spoils one thing about them. Compiling and audio start from a plain map of
 * files instead, so they need no archive.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { zipSync } from 'fflate';
import { sha256BytesHexNow } from '../values/sha256.ts';
import { archivePath, isMotionTextMember, readMotionArchiveMembers } from './motion-archive.ts';
import { compileMotionProject, motionAudioTracks, resolveMotionMember } from './motion-program.ts';

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * Puts each name below "work/", where the members of an unpacked project lie.
 */
const filesOf = (members: Record<string, string>) =>
  new Map(Object.entries(members).map(([path, text]) => [`work/${path}`, bytes(text)]));

/**
 * What the manifest claims in place of the truth.
 */
interface Told {
  files?: object[];
  version?: number;
}

/**
 * Sizes and digests are taken from the content, so the package is consistent unless the second
 * argument says otherwise. A given list of files replaces the computed one entirely. The manifest
 * doesn't list itself.
 */
function packed(members: Record<string, string>, told: Told = {}): Uint8Array {
  const contents = Object.fromEntries(Object.entries(members).map(([path, text]) => [path, bytes(text)]));
  const files = Object.entries(contents).map(([path, content]) => ({
    path,
    size: content.length,
    sha256: sha256BytesHexNow(content),
  }));
  const manifest = { format: 'fabrio-motion-project', version: 2, projectType: 'standard', files, ...told };
  return zipSync({ ...contents, 'manifest.json': bytes(JSON.stringify(manifest)) });
}

test('members have names that every system can hold', () => {
  // "console.png" begins like the device name "con" but is allowed, because a device name must end
  // at a dot or at the end of the part.
  const allowed = ['manifest.json', 'work/a.png', 'work/console.png', 'work/x/素材.png'];
  // The trailing slash leaves an empty part, and ".." falls under the ban on a final dot. The last
  // name has 5 + 508 = 513 characters, one more than allowed.
  const refused = [
    'a.png',
    'work/',
    'work/src/',
    'work/../a',
    'work//a',
    'work/con.png',
    'work/x/AUX',
    'work/lpt¹.png',
    'work/a.',
    'work/a ',
    'work/a:b',
    'work\\a',
    `work/${'a'.repeat(508)}`,
  ];
  assert.deepEqual([...allowed, ...refused].filter(archivePath), allowed);
  assert.ok(isMotionTextMember('work/src/motion.js') && !isMotionTextMember('work/node_modules/a.js'));
});

test('a package is refused before it does harm', async () => {
  const entry = { path: 'work/a.txt', size: 1, sha256: sha256BytesHexNow(bytes('a')) };
  // The first archive is one byte below the smallest size. "A.png" and "a.png" clash because case
  // is ignored. An empty list fails on its count already, whereas listing a.txt twice for two
  // files passes the count and fails on the repeated path.
  const cases: [Uint8Array, string][] = [
    [new Uint8Array(21), 'motion_archive_size'],
    [packed({ 'work/../x': 'a' }), 'motion_archive_paths'],
    [packed({ 'work/A.png': 'a', 'work/a.png': 'b' }), 'motion_archive_paths'],
    [packed({ 'work/a.txt': 'a' }, { version: 3 }), 'motion_manifest_unsupported'],
    [packed({ 'work/a.txt': 'a' }, { files: [] }), 'motion_manifest_unsupported'],
    [
      packed({ 'work/a.txt': 'a' }, { files: [{ ...entry, sha256: '0'.repeat(64) }] }),
      'motion_manifest_differs',
    ],
    [packed({ 'work/a.txt': 'a' }, { files: [{ ...entry, size: 2 }] }), 'motion_manifest_differs'],
    [packed({ 'work/a.txt': 'a', 'work/b.txt': 'b' }, { files: [entry, entry] }), 'motion_manifest_differs'],
    [zipSync({ 'work/a.txt': bytes('a') }), 'motion_manifest_missing'],
  ];
  for (const [archive, code] of cases) await assert.rejects(readMotionArchiveMembers(archive), { code });
  // The manifest is taken out of the files once it has been read.
  const { files } = await readMotionArchiveMembers(packed({ 'work/a.txt': 'a' }));
  assert.deepEqual([...files.keys()], ['work/a.txt']);
});

test('modules are linked by name, and what they show comes along', () => {
  // The two scripts import each other, which linking must survive. The same data is imported as
  // JSON and as raw text, and one picture is used by both a script and a stylesheet.
  const files = filesOf({
    'src/main.js': `
      import { b } from './b';
      import picture from './logo.png';
      import data from '../data.json' with { type: 'json' };
      export const again = () => import('../data.json', { with: { type: 'json' } });
      import text from '../data.json?raw';
      import './look.css';
      export const film = new URL('./film.mp4', import.meta.url);
      export const later = () => import('./b.js');`,
    'src/b.js': "import '../src/main.js'; export const b = 1;",
    'src/logo.png': 'png',
    'src/film.mp4': 'mp4',
    'src/look.css': "a { background: url('logo.png') } b { mask: url(#clip) }",
    'data.json': '{"a":1}',
    'unused.png': 'png',
  });
  // The entry is given below "work/" and without its extension; the answer holds the full module
  // name.
  const { entry, modules, assets } = compileMotionProject(files, { entry: 'src/main' });
  assert.equal(entry, 'fbo-module:work/src/main.js');
  // The raw text is a module of its own beside the parsed data. The picture becomes a module that
  // carries its address, while the film, reached only through new URL, is an asset and no module.
  assert.deepEqual(Object.keys(modules).sort(), [
    'fbo-module:work/data.json',
    'fbo-module:work/data.json?raw',
    'fbo-module:work/src/b.js',
    'fbo-module:work/src/logo.png?url',
    'fbo-module:work/src/look.css',
    'fbo-module:work/src/main.js',
  ]);
  assert.match(modules[entry]!, /import\("fbo-module:work\/src\/b\.js"\)/);
  // Data is a script here, and a browser takes no script for data.
  assert.match(modules[entry]!, /import\("fbo-module:work\/data\.json"\)/);
  // No import attribute may be left, neither on the static imports nor on the dynamic one.
  assert.doesNotMatch(modules[entry]!, /with/);
  // The address of an asset is asked for when the script runs, by the member's full path.
  assert.match(modules[entry]!, /new URL\(__fboMotionAsset\("work\/src\/film\.mp4"\)\)/);
  // A reference that is only a fragment points into the document and stays as written.
  assert.match(modules['fbo-module:work/src/look.css']!, /url\(#clip\)/);
  // The picture is listed once despite its two uses, and the file that nothing refers to is left
  // out.
  assert.deepEqual([...assets.keys()].sort(), ['work/src/film.mp4', 'work/src/logo.png']);
});

test('a script reaches nothing outside its project', () => {
  // The second script exists, so "./b.js?inline" is refused for its modifier and not as a missing
  // member.
  const compile = (source: string) =>
    compileMotionProject(filesOf({ 'a.js': source, 'b.js': '' }), { entry: 'a.js' });
  const cases: [string, string][] = [
    ["import 'react'", 'motion_import_bare'],
    ["import '../x.js'", 'motion_reference_outside'],
    ["import './x.js'", 'motion_member_missing'],
    ["import './b.js?inline'", 'motion_import_modifier'],
    ['import(name)', 'motion_import_dynamic'],
  ];
  for (const [source, code] of cases) assert.throws(() => compile(source), { code });
  // The map is empty, yet the code is not that of a missing member: a full address is no valid
  // reference at all.
  assert.throws(() => resolveMotionMember('work/a.css', 'https://x/y.png', new Map()), {
    code: 'motion_reference_invalid',
  });
});

test('sounds have all that mixing needs', () => {
  const files = filesOf({ 'a.wav': 'wav' });
  const tracks = (audio: unknown) => motionAudioTracks(files, { audio });
  // Only the first entry becomes a track, with every field that it left out filled in. The muted
  // one is skipped before its missing file matters, and null is passed over.
  assert.deepEqual(tracks([{ src: 'a.wav', volume: -30 }, { src: 'gone.wav', muted: true }, null]), [
    {
      path: 'work/a.wav',
      stream: 0,
      loop: false,
      start: 0,
      offset: 0,
      volume: -30,
      fadeIn: 0,
      fadeOut: 0,
      pan: 0,
    },
  ]);
  // Each case adds one field to a sound that is otherwise accepted.
  const cases: [object, string][] = [
    [{ loop: true }, 'motion_audio_loop'],
    [{ pan: 2 }, 'motion_audio_range'],
    [{ stream: 0.5 }, 'motion_audio_stream'],
  ];
  for (const [more, code] of cases) assert.throws(() => tracks([{ src: 'a.wav', ...more }]), { code });
});
