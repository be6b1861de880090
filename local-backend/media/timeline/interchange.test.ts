/*
 * Builds the FCPXML, Premiere and SRT documents from one shared timeline and checks what a reader
 * would find in them. The two XML documents go through a separate parser into a tree of plain
 * objects, which the tests search by element name. FCPXML is also held against a table of allowed
 * children and attributes. Subtitles are compared as text, with further small timelines for long
 * times, hidden tracks and missing captions.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { buildFcpxml } from './fcpxml.ts';
import { buildPremiereXml } from './premiere-xml.ts';
import { assetPathsOf, testTimeline } from './test-timeline.ts';
import { buildSrt } from './timeline-subtitles.ts';

/**
 * The shape that the Python script prints as JSON. The text is only what stands before the first
 * child element.
 */
interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  text: string;
  children: XmlElement[];
}

/**
 * Needs python3 on the path. The document is read as bytes from standard input, so the parser
 * itself applies the encoding; malformed XML makes the run fail and with it the test.
 */
const PARSER = `
import json, sys, xml.etree.ElementTree as tree
def told(e): return {'name': e.tag, 'attributes': e.attrib, 'text': e.text or '', 'children': [told(c) for c in e]}
print(json.dumps(told(tree.fromstring(sys.stdin.buffer.read()))))`;

/** By a parser that takes only well-formed documents. */
const parsed = (xml: string): XmlElement =>
  JSON.parse(execFileSync('python3', ['-c', PARSER], { input: xml, encoding: 'utf8' }));

/**
 * Finds elements at any depth, the root included, in document order. The tests rely on that order
 * when they take results by position.
 */
const all = (root: XmlElement, name: string): XmlElement[] => [
  ...(root.name === name ? [root] : []),
  ...root.children.flatMap((child) => all(child, name)),
];

/** What FCPXML 1.10 asks of the elements that we write: their children in order, and the attributes they can't do without. */
const RULES: Readonly<Record<string, readonly [children: RegExp, required: string, optional?: string]>> = {
  fcpxml: [/^(resources )?(library )?$/, 'version'],
  resources: [/^((asset|effect|format|media) )*$/, ''],
  format: [/^$/, 'id', 'name frameDuration width height'],
  effect: [/^$/, 'id uid', 'name'],
  asset: [/^(media-rep )+(metadata )?$/, 'id', 'name start duration hasVideo hasAudio format'],
  'media-rep': [/^(bookmark )?$/, 'src', 'kind'],
  library: [/^(event )*$/, '', 'location'],
  event: [/^(project )*$/, '', 'name'],
  project: [/^sequence $/, '', 'name'],
  sequence: [/^(note )?spine $/, 'format', 'duration tcStart tcFormat'],
  spine: [/^((asset-clip|title) )*$/, '', 'lane offset name'],
  'asset-clip': [/^$/, 'ref', 'name offset start duration lane'],
  title: [/^(text )*(text-style-def )*$/, 'ref duration', 'name offset start lane'],
  text: [/^(text-style )*$/, ''],
  'text-style-def': [/^text-style $/, 'id', 'name'],
  'text-style': [/^$/, '', 'ref font fontSize fontColor alignment'],
};

/**
 * Walks the whole tree and returns one line of text for each breach, so an empty list means that
 * the document keeps to RULES.
 */
function faultsOf({ name, attributes, children }: XmlElement): string[] {
  // The fallback pattern matches no string at all, as an empty one has no word boundary. An
  // element that RULES doesn't name is thus reported even without children.
  const [order, required, optional = ''] = RULES[name] ?? [/^\b$/, ''];
  const given = Object.keys(attributes);
  const known = `${required} ${optional}`.split(' ');
  // Splitting an empty list of required names gives one empty string, which the first condition
  // drops.
  const missing = required.split(' ').filter((attribute) => attribute && !given.includes(attribute));
  // Each child name gets a space after it, so a title with its style reads "text text-style-def "
  // and the patterns can't mistake one name for the start of another.
  const isInOrder = order.test(children.map((child) => `${child.name} `).join(''));
  return [
    ...(isInOrder ? [] : [`${name} holds ${children.map((child) => child.name)}`]),
    ...missing.map((attribute) => `${name} without ${attribute}`),
    ...given
      .filter((attribute) => !known.includes(attribute))
      .map((attribute) => `${name} with ${attribute}`),
    ...children.flatMap(faultsOf),
  ];
}

/**
 * Chosen for its edge cases: starts that fall between two frames, a clip at double speed, two
 * clips of one asset, characters that XML reserves, a caption of no length and one with a NUL.
 */
const timeline = testTimeline(
  {
    v2: [
      {
        id: 'fast',
        mediaId: 'v',
        startTime: 1.5,
        duration: 3,
        speed: 2,
        cropStart: 1,
        title: "Tom & Jerry's",
      },
    ],
    a1: [{ id: 'sound', mediaId: 'a', startTime: 1.5, duration: 1 }],
    v1: [{ id: 'again', mediaId: 'v', startTime: 0, duration: 1 }],
    t1: [
      { id: 'b', startTime: 1, duration: 0, subtitle: ' one\r\n\r\ntwo ' },
      { id: 'a', startTime: 1, duration: 2, title: '<三>\0' },
    ],
  },
  { fps: 25 },
);
/**
 * Puts characters into the path that a file URL or XML can't carry as they are.
 */
const paths = new Map(
  [...assetPathsOf(timeline)].map(([id, path]) => [id, path.replace('film', 'a#b & 片')]),
);

test('FCPXML keeps to the rules of its format', () => {
  // That this parses at all already shows something: the second caption holds "<" and a NUL, and
  // XML 1.0 allows no NUL even when escaped.
  const root = parsed(buildFcpxml(timeline, paths).content);
  assert.deepEqual(faultsOf(root), []);
  const clips = all(root, 'asset-clip').map(({ attributes }) => attributes);
  // Sound and fast both start at 1.5 seconds, frame 38, so the track decides and a1 comes before
  // v2. Only the sound has a lane.
  assert.deepEqual(
    clips.map(({ offset, lane, ref }) => [offset, lane, ref]),
    [
      ['0/25s', undefined, 'r2'],
      ['38/25s', '-1', 'r3'],
      ['38/25s', undefined, 'r2'],
    ],
  );
  assert.equal(clips[2]?.name, "Tom & Jerry's");
  const [video] = all(root, 'media-rep');
  assert.equal(video?.attributes.src, 'file:///projects/a%23b%20&%20%E7%89%87/assets/asset_v.mp4');
  assert.deepEqual(
    all(root, 'title').map(({ attributes }) => attributes.ref),
    ['rTitle', 'rTitle'],
  );
  assert.throws(() => buildFcpxml(timeline, new Map()), { message: 'clip_asset_missing:asset:v' });
});

test('a sequence for Premiere has its tracks, the window of each source, and markers', () => {
  const root = parsed(buildPremiereXml(timeline, paths).content);
  const texts = (element: XmlElement | undefined, names: string[]) =>
    names.map((name) => element?.children.find((child) => child.name === name)?.text);
  const [fast, again, sound] = all(root, 'clipitem');
  // The end is 4.5 × 25 = 112.5, rounded to 113. The source window starts at frame 25 and, at
  // double speed, covers 3 × 2 × 25 = 150 frames, up to 175.
  assert.deepEqual(texts(fast, ['start', 'end', 'in', 'out']), ['38', '113', '25', '175']);
  // Some editors refuse a track that leaves them out.
  for (const track of all(root, 'track')) {
    assert.deepEqual(texts(track, ['enabled', 'locked']), ['TRUE', 'FALSE']);
  }
  const files = [fast, again, sound].map((item) => all(item!, 'file')[0]?.attributes.id);
  // Both clips of the film name the same file id, so one source isn't taken for two.
  assert.deepEqual(files, ['file-1', 'file-1', 'file-2']);
  assert.deepEqual(
    all(root, 'marker').map((marker) => texts(marker, ['name', 'in', 'out'])),
    [
      ['Caption 1', '25', '25'],
      ['Caption 2', '25', '75'],
    ],
  );
});

test('captions become subtitles that players read', () => {
  const cues = '1\n00:00:01,000 --> 00:00:03,000\n<三>\0\n\n2\n00:00:01,000 --> 00:00:01,001\none\ntwo\n';
  // The caption without length lasts one millisecond. Its inner blank line is gone, since a blank
  // line ends a cue in SRT.
  assert.equal(buildSrt(timeline).content, cues);
  // 360,000 seconds are 100 hours, so the hours need a third digit.
  const late = testTimeline({ t1: [{ startTime: 360_000, duration: 1, title: 'late' }] });
  assert.match(buildSrt(late).content, /100:00:00,000 -->/);
  // The line of another language is hidden; that of the narrator is only kept out of the picture.
  const line = (startTime: number, subtitle: string) => ({ startTime, duration: 1, subtitle });
  // Lines of t1 share their times with visible ones of t2 and drop out; the line of t3 stands
  // alone at second 4 and stays, though its track is hidden too.
  const spoken = testTimeline(
    {
      t1: [line(0, 'Morgen'), line(2, 'Ja')],
      t2: [line(0, 'Morning'), line(2, 'Yes')],
      t3: [line(4, 'Later')],
    },
    { trackStates: { t1: { hidden: true }, t3: { hidden: true } } },
  );
  // Takes the lines that begin with a capital letter, which leaves out cue numbers and times.
  assert.deepEqual(buildSrt(spoken).content.match(/^[A-Z].*$/gm), ['Morning', 'Yes', 'Later']);
  const silent = testTimeline({ v1: [{ duration: 1 }] });
  assert.throws(() => buildSrt(silent), { message: 'clip_subtitle_track_empty' });
});
