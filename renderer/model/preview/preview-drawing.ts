// One node in the picture of a canvas: its own picture, or else a card with its title.
import { mediaKindOf } from '../../../config/canvas-model/kinds/kinds.ts';
import type { Box, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { thumbnailsOf } from '../../media/thumbnails/page-thumbnails.ts';
import { nodeThumbnailRequest, type ThumbnailRequest } from '../../media/thumbnails/thumbnail-request.ts';

/**
 * Local paths and `data:` addresses of other types fail here. Leading blanks and capitals are
 * accepted.
 */
const PICTURE_ADDRESS = /^\s*(?:https?:\/\/|blob:|data:image\/)/i;
/**
 * Endings that rule an address out. One without any ending still passes, as many picture addresses
 * have none.
 */
const OTHER_FILE =
  /\.(?:mp4|webm|mov|mkv|m4v|avi|mp3|wav|m4a|ogg|aac|flac|opus|pdf|txt|md|markdown|htm|html|json|csv|doc|docx|xls|xlsx|zip)$/i;
const PADDING = 10;
const FIRST_LINE = 24;
const LINE_HEIGHT = 20;
const LOWEST_LINE = 8;
const NARROWEST_LINE = 24;

export async function drawPreviewNode(
  context: CanvasRenderingContext2D,
  node: CanvasNode,
  box: Box,
  projectId: string,
  signal?: AbortSignal,
): Promise<void> {
  if (mediaKindOf(node.type) === 'image' && (await drawPicture(context, node, box, projectId, signal)))
    return;
  // `drawPicture` also returns false after an abort, and then no card is wanted either.
  if (!signal?.aborted) drawCard(context, node, box);
}

/** False when there is none, or none that loads. */
async function drawPicture(
  context: CanvasRenderingContext2D,
  node: CanvasNode,
  { x, y, width, height }: Box,
  projectId: string,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  // The picture fills the whole box, whatever its own proportions.
  const draw = (picture: HTMLImageElement) => context.drawImage(picture, x, y, width, height);
  const request = nodeThumbnailRequest(projectId, node);
  // Where a thumbnail can be requested its result is final: if it fails, the card follows and the
  // original address is not tried.
  if (request) return withThumbnail(request, draw, signal);
  const address = pictureAddress(node);
  if (!address) return false;
  try {
    const picture = new Image();
    // A picture of elsewhere would lock the surface without its consent.
    picture.crossOrigin = 'anonymous';
    // Set after `crossOrigin`, which has to be in place before the load starts.
    picture.src = address;
    // Rejects when the picture cannot be loaded or decoded, which leads to the card.
    await picture.decode();
    draw(picture);
    return true;
  } catch {
    return false;
  }
}

/** The canvas is drawn after each pause of the user: all its originals would be too much to read every time. */
async function withThumbnail(
  request: ThumbnailRequest,
  draw: (picture: HTMLImageElement) => void,
  signal: AbortSignal | undefined,
): Promise<boolean> {
  const thumbnails = thumbnailsOf(document);
  // Does nothing until there is a lease, so that `finally` can call it even if leasing throws.
  let release = () => {};
  try {
    await new Promise<void>((resolve) => {
      // An abort ends the wait as well, so the lease is given back without waiting for the
      // thumbnail.
      signal?.addEventListener('abort', () => resolve(), { once: true });
      release = thumbnails.lease(request, () => resolve());
    });
    // The wait ends the same way for success, failure and abort; only this lookup tells whether
    // there is a picture.
    const picture = thumbnails.decoded(request.key);
    if (picture) draw(picture);
    return picture !== undefined;
  } finally {
    release();
  }
}

/** The first address that shows a picture. */
export function pictureAddress(node: Pick<CanvasNode, 'data'>): string | undefined {
  // The node's own address goes before those of its slots, and a slot offers its `imageUrl` only
  // if its `url` is missing or empty.
  const { url: own, imageUrl: picture, assetUrl, slots = [] } = dataOf(node);
  return [own, picture, assetUrl, ...slots.map(({ url, imageUrl }) => url || imageUrl)]
    .filter((address) => address !== undefined)
    .find(
      (address) => PICTURE_ADDRESS.test(address) && !OTHER_FILE.test(address.trim().split(/[?#]/, 1)[0]!),
    );
}

function drawCard(context: CanvasRenderingContext2D, node: CanvasNode, { x, y, width, height }: Box): void {
  context.fillStyle = node.type === 'text' ? '#ffffff' : '#fbfcfe';
  context.fillRect(x, y, width, height);
  context.strokeStyle = '#d7dbe3';
  context.lineWidth = 2;
  context.strokeRect(x + 1, y + 1, width - 2, height - 2);
  const { title } = dataOf(node);
  if (!title) return;
  context.fillStyle = '#3c4250';
  context.font = '600 16px "Segoe UI", "Microsoft YaHei", sans-serif';
  const lineWidth = Math.max(width - 2 * PADDING, NARROWEST_LINE);
  let baseline = y + FIRST_LINE;
  // Lines are made on demand, so leaving the loop also ends the measuring of a long title. The
  // font must be set before, as the measuring depends on it.
  for (const line of wrapped(title, (text) => context.measureText(text).width <= lineWidth)) {
    // In a box 60 high the limit is 52: baselines 24 and 44 are drawn, 64 is not.
    if (baseline > y + height - LOWEST_LINE) break;
    context.fillText(line, x + PADDING, baseline);
    baseline += LINE_HEIGHT;
  }
}

/** Breaks anywhere: Chinese has no blanks. */
function* wrapped(text: string, fits: (line: string) => boolean): Generator<string> {
  let line = '';
  for (const letter of text) {
    // An empty line takes any letter, so even a width too small for one letter moves on. If two
    // letters fit, "ab cd" gives "ab" and "cd": the blank at the break is trimmed away.
    if (line && (letter === '\n' || !fits(line + letter))) {
      yield line;
      line = letter.trim();
    } else if (letter !== '\n') line += letter;
  }
  if (line) yield line;
}
