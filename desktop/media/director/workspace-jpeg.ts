// The two pictures of a comparison: small JPEG files within the project, reached through no link.
import { lstat, readFile, realpath } from 'node:fs/promises';
import { isAbsolute, join, win32 } from 'node:path';
import { isText } from '../../../config/contracts/json-values.ts';
import { isInside } from '../../../local-backend/files/contained-path.ts';
import { STAGING_PATH } from '../../../local-backend/services/director/snapshot-staging.ts';
import { DirectorCompareError } from './compare-error.ts';

/**
 * relativePath is the given path with its separators made into "/", while path is the resolved
 * file on disk.
 */
export interface WorkspaceJpeg {
  readonly relativePath: string;
  readonly path: string;
  readonly size: number;
  readonly width: number;
  readonly height: number;
}

const MAX_PATH = 320;
const MAX_JPEG_BYTES = 16 * 1024 ** 2;
const MAX_SIDE = 8192;
/**
 * Needed besides the limit on a side: 8192 by 8192 would be 67,108,864 pixels. At full width 2441
 * rows still fit (19,996,672) and 2442 do not.
 */
const MAX_PIXELS = 20_000_000;
/**
 * Takes capture-a-f1.jpg, but not the endings .jpeg or .JPG.
 */
const CAPTURE = /^capture-[A-Za-z0-9_-]+-f\d+\.jpg$/;
/** The start of a frame; the other markers of this range mean something else. */
const FRAME_MARKERS = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf]);

const refused = (code: string, message: string) => new DirectorCompareError(code, 'input', message);

export async function resolveWorkspaceJpeg(
  workspaceRoot: string,
  given: string,
  kind: 'render' | 'reference',
): Promise<WorkspaceJpeg> {
  const segments = segmentsOf(given, kind);
  const relativePath = segments.join('/');
  if (!/\.jpe?g$/i.test(relativePath)) throw refused('INVALID_PATH', `${kind}Path must name a JPEG`);
  const isCapture = relativePath.startsWith(`${STAGING_PATH}/`) && CAPTURE.test(segments.at(-1)!);
  // A render must be a staged capture, while a reference may be any JPEG of the project.
  if (kind === 'render' && !isCapture) {
    throw refused('INVALID_RENDER_ARTIFACT', 'renderPath must be a D-05 separate capture artifact');
  }
  const root = await realpath(workspaceRoot).catch(() => {
    throw refused('WORKSPACE_NOT_READY', 'workspace root is unavailable');
  });
  const unreadable = () => refused('INPUT_NOT_READABLE', `${kind}Path is not readable`);
  // Goes down one segment at a time with lstat, which looks at a link itself. Resolving the whole
  // path at once would follow links without a word. The root was resolved beforehand, so a link
  // above the project does no harm.
  let path = root;
  for (const segment of segments) {
    path = join(path, segment);
    const status = await lstat(path).catch(() => undefined);
    if (!status) throw unreadable();
    if (status.isSymbolicLink()) {
      throw refused('PATH_REPARSE_DENIED', `${kind}Path crosses a symlink or reparse point`);
    }
  }
  const real = await realpath(path).catch(() => {
    throw unreadable();
  });
  // Asks the same of the final path, once it is resolved as a whole.
  if (!isInside(root, real)) throw refused('PATH_OUTSIDE_WORKSPACE', `${kind}Path escapes the workspace`);
  const status = await lstat(real);
  if (!status.isFile()) throw refused('INPUT_NOT_READABLE', `${kind}Path is not a file`);
  // Measured before reading, so an oversized file is never loaded into memory. A file under 4
  // bytes, too short for the opening and closing markers, gets the same code.
  if (status.size < 4 || status.size > MAX_JPEG_BYTES) {
    throw refused('IMAGE_TOO_LARGE', `${kind} JPEG byte size exceeds policy`);
  }
  const { width, height } = jpegDimensions(await readFile(real));
  const fits = width > 0 && height > 0 && Math.max(width, height) <= MAX_SIDE && width * height <= MAX_PIXELS;
  if (!fits) throw refused('IMAGE_TOO_LARGE', `${kind} JPEG dimensions exceed policy`);
  return { relativePath, path: real, size: status.size, width, height };
}

function segmentsOf(given: unknown, kind: string): string[] {
  if (!isText(given) || given.length < 1 || given.length > MAX_PATH || given.includes('\0')) {
    throw refused('INVALID_PATH', `${kind}Path must be a bounded relative JPEG path`);
  }
  // Windows forms are refused on every platform. The pattern adds what win32.isAbsolute lets pass,
  // a drive without a slash such as C:x.jpg.
  if (isAbsolute(given) || win32.isAbsolute(given) || /^[a-z]:/i.test(given)) {
    throw refused('INVALID_PATH', `${kind}Path must be relative`);
  }
  // Both kinds of slash part the segments, and a run of them counts as one. A slash at the end
  // leaves an empty segment, which is refused below together with ".", "..", colons and control
  // characters.
  const segments = given.split(/[/\\]+/);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (segments.some((segment) => /^\.{0,2}$|[:\x00-\x1f]/.test(segment))) {
    throw refused('INVALID_PATH', `${kind}Path contains an unsafe segment`);
  }
  return segments;
}

/**
 * Reads the size from the headers without decoding the picture. Bytes after the closing marker
 * make the file invalid, since the last two must be 0xffd9.
 */
export function jpegDimensions(bytes: Buffer): { width: number; height: number } {
  const isWhole =
    bytes.length >= 4 && bytes.readUInt16BE(0) === 0xffd8 && bytes.readUInt16BE(bytes.length - 2) === 0xffd9;
  if (!isWhole) throw refused('INVALID_JPEG', 'JPEG markers are invalid');
  // The condition keeps offset + 8 within the buffer, the last byte read for the width.
  for (let offset = 2; offset + 8 < bytes.length; ) {
    const marker = bytes[offset + 1]!;
    if (bytes[offset] !== 0xff) offset += 1;
    else if (marker === 0xd8 || marker === 0xd9) offset += 2;
    else {
      // The length counts its own two bytes but not the marker, so less than 2 is malformed. With
      // offset 2 and a length of 31,000 the next segment starts at 31,004.
      const length = bytes.readUInt16BE(offset + 2);
      if (length < 2 || offset + 2 + length > bytes.length) break;
      if (FRAME_MARKERS.has(marker)) {
        // Marker, length and one byte of sample precision come first, so the height is at 5 and
        // the width at 7.
        return { height: bytes.readUInt16BE(offset + 5), width: bytes.readUInt16BE(offset + 7) };
      }
      offset += 2 + length;
    }
  }
  throw refused('INVALID_JPEG', 'JPEG dimensions are unavailable');
}
