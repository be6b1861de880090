// What a HEIC photo holds, in the form that ffmpeg takes: phones store a photo as tiles, each of them a film of one picture, and note
// beside them how they lie, how the photo is held, and which colours it has.
import { boxesIn, contentOf } from './file-boxes.ts';
import { turnFilters } from './photo-turn.ts';
import { kindsOfItems, piecesOfItems, readerOf } from './picture-items.ts';

export interface HeicPhoto {
  /** The tiles one after the other, row by row, as one film. */
  film: Buffer;
  columns: number;
  rows: number;
  /** Of all tiles together, as far as they are seen. */
  width: number;
  height: number;
  /** The filters that cut and turn it as it is shown. */
  shown: readonly string[];
  /** Which colours its numbers mean: a profile, or the numbers that films have for it. */
  profile?: Buffer;
  marks?: ColorMarks;
  /** Of the camera, in the form of a TIFF file. */
  notes?: Buffer;
}

export interface ColorMarks {
  primaries: number;
  transfer: number;
  matrix: number;
  isFullRange: boolean;
}

type Properties = ReadonlyMap<string, Buffer>;

interface Form {
  columns: number;
  rows: number;
  width: number;
  height: number;
}

const START = Buffer.from([0, 0, 0, 1]);
/** A photo of 200 megapixels has 800. */
const MOST_TILES = 4096;
const NOTHING: Properties = new Map();

/** Nothing for what is no such photo, or a damaged one. */
export function heicPhotoIn(file: Buffer): HeicPhoto | undefined {
  const meta = contentOf(file, 'meta');
  const boxes = meta.subarray(4);
  const kinds = kindsOfItems(meta);
  const contentOfItem = contentsIn(file, meta);
  const propertiesOf = propertiesIn(boxes);
  const named = readerOf(contentOf(boxes, 'pitm'));
  const main = named(4) >>> 24 === 0 ? named(2) : named(4);
  const own = propertiesOf(main);
  const isGrid = kinds.get(main) === 'grid';
  const tiles = isGrid ? tilesOf(main, contentOf(boxes, 'iref')) : [main];
  const form = isGrid ? formOfGrid(contentOfItem(main)) : formOfOne(own);
  const isWhole =
    tiles.length === form.columns * form.rows &&
    tiles.length <= MOST_TILES &&
    form.width * form.height > 0 &&
    tiles.every((tile) => kinds.get(tile) === 'hvc1');
  if (!isWhole) return undefined;
  const film = tiles.map((tile) => [propertiesOf(tile).get('hvcC'), contentOfItem(tile)] as const);
  if (!film.every((tile): tile is [Buffer, Buffer] => Boolean(tile[0]?.length && tile[1].length)))
    return undefined;
  const colors = ['prof', 'rICC', 'nclx'].some((name) => own.has(name)) ? own : propertiesOf(tiles[0]!);
  const profile = colors.get('prof') ?? colors.get('rICC');
  const marks = colors.get('nclx');
  const [notes] = [...kinds].find(([, kind]) => kind === 'Exif') ?? [];
  return {
    film: Buffer.concat(film.map((tile) => filmOf(...tile))),
    ...form,
    shown: [...cutFilters(own.get('clap'), form), ...turnFilters(own.get('irot')?.[0], own.get('imir')?.[0])],
    ...(profile && { profile: profile.subarray(4) }),
    ...(marks && { marks: marksIn(marks) }),
    ...(notes !== undefined && { notes: tiffIn(contentOfItem(notes)) }),
  };
}

/** Nothing of what goes on behind the end of the file, or is more than the whole: a file may name the same bytes any number of times. */
function contentsIn(file: Buffer, meta: Buffer): (item: number) => Buffer {
  const pieces = Map.groupBy(piecesOfItems(file, meta).take(2 * MOST_TILES), ({ item }) => item);
  let left = file.length;
  return (item) => {
    const own = pieces.get(item) ?? [];
    left -= own.reduce((sum, { length }) => sum + length, 0);
    const isThere = left >= 0 && own.every(({ start, length }) => start + length <= file.length);
    return Buffer.concat(isThere ? own.map(({ start, length }) => file.subarray(start, start + length)) : []);
  };
}

/** They stand in one list, and another one says whose they are. */
function propertiesIn(boxes: Buffer): (item: number) => Properties {
  const both = contentOf(boxes, 'iprp');
  // Two kinds of colours may stand side by side.
  const all = [...boxesIn(contentOf(both, 'ipco'))].map(
    ({ name, content }) => [name === 'colr' ? content.toString('latin1', 0, 4) : name, content] as const,
  );
  const owned = new Map<number, Properties>();
  const next = readerOf(contentOf(both, 'ipma'));
  const head = next(4);
  const [ofItem, ofPlace] = [head >>> 24 === 0 ? 2 : 4, (head & 1) + 1];
  for (let items = next(4); items > 0 && !next.isOver(); items -= 1) {
    const item = next(ofItem);
    const places = Array.from({ length: next(1) }, () => next(ofPlace) & (ofPlace === 1 ? 0x7f : 0x7fff));
    owned.set(item, new Map(places.flatMap((place) => (all[place - 1] ? [all[place - 1]!] : []))));
  }
  return (item) => owned.get(item) ?? NOTHING;
}

function tilesOf(grid: number, references: Buffer): number[] {
  const ofItem = references[0] === 0 ? 2 : 4;
  for (const { name, content } of boxesIn(references.subarray(4))) {
    const next = readerOf(content);
    if (name === 'dimg' && next(ofItem) === grid) return Array.from({ length: next(2) }, () => next(ofItem));
  }
  return [];
}

function formOfGrid(content: Buffer): Form {
  const next = readerOf(content);
  const ofSide = (next(2) & 1) === 0 ? 2 : 4;
  const [rows, columns] = [next(1) + 1, next(1) + 1];
  return { rows, columns, width: next(ofSide), height: next(ofSide) };
}

function formOfOne(own: Properties): Form {
  const next = readerOf(own.get('ispe') ?? Buffer.alloc(0));
  next(4);
  return { rows: 1, columns: 1, width: next(4), height: next(4) };
}

/** Its parts say how long they are, those of a film where they begin. What all tiles have in common stands in `setup`. */
function filmOf(setup: Buffer, tile: Buffer): Buffer {
  const parts: Buffer[] = [];
  const common = readerOf(setup);
  const ofLength = (common.take(22)[21]! & 3) + 1;
  for (let lists = common(1); lists > 0 && !common.isOver(); lists -= 1) {
    common(1);
    for (let count = common(2); count > 0 && !common.isOver(); count -= 1) parts.push(common.take(common(2)));
  }
  const own = readerOf(tile);
  while (!own.isOver()) parts.push(own.take(own(ofLength)));
  return Buffer.concat(parts.filter(({ length }) => length > 0).flatMap((part) => [START, part]));
}

/** What is to be seen of it, measured from its middle in fractions. */
function cutFilters(cut: Buffer | undefined, { width, height }: Form): string[] {
  if (!cut || cut.length < 32) return [];
  const [wide, high, right, down] = [0, 8, 16, 24].map((at) => cut.readInt32BE(at) / cut.readInt32BE(at + 4));
  const [left, top] = [(width - wide!) / 2 + right!, (height - high!) / 2 + down!].map(Math.round);
  const isInside = wide! >= 1 && high! >= 1 && left! >= 0 && top! >= 0;
  const isCut = isInside && left! + wide! <= width && top! + high! <= height;
  return isCut ? [cropped(Math.floor(wide!), Math.floor(high!), left, top)] : [];
}

export const cropped = (width: number, height: number, left = 0, top = 0): string =>
  `crop=${width}:${height}:${left}:${top}:exact=1`;

function marksIn(colors: Buffer): ColorMarks {
  const next = readerOf(colors.subarray(4));
  return { primaries: next(2), transfer: next(2), matrix: next(2), isFullRange: next(1) >= 128 };
}

/** Before it stands how far away it begins. */
const tiffIn = (item: Buffer): Buffer => (item.length < 4 ? item : item.subarray(4 + item.readUInt32BE()));
