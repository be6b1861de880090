// Downloads media from addresses that pages, agents and links name: from the open internet only, bounded, into a new file.
import { open, rm } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { PassThrough, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { failure } from '../../config/contracts/failure.ts';
import { isPositiveWhole } from '../../config/contracts/json-values.ts';
import { mimeEssence } from '../../config/contracts/values/mime-essence.ts';
import { errorCode } from '../files/error-code.ts';
import { pinnedRequest } from './pinned-request.ts';
import { environmentDnsMode, type PublicLookupOptions, publicLookup } from './public-lookup.ts';
import { bareHost, validateRemoteUrl } from './remote-url.ts';
import { isWithinDomain, VIDEO_PLATFORM } from './video-platform.ts';

export interface RemoteMediaRequest {
  url: string;
  /** Must not exist yet. */
  targetPath: string;
  /** `Infinity` for none. */
  maxBytes?: number;
  accept?: string;
  /** Only its origin is sent. */
  referer?: string;
  userAgent?: 'browser';
  /**
   * When it aborts, the download rejects with the signal's own reason.
   */
  signal?: AbortSignal;
  /** A long transfer may run as long as data keeps flowing. */
  inactivityOnly?: boolean;
  /**
   * Counts anew for each request, so redirects and a second attempt extend the whole. It limits
   * the wait for an answer, the silence on the connection and, without `inactivityOnly`, the
   * entire transfer.
   */
  timeoutMs?: number;
  /**
   * Called first with 0 bytes, before the file exists, then for each chunk. A second attempt
   * starts again at 0.
   */
  onProgress?: (progress: RemoteMediaProgress) => void;
}

export interface RemoteMediaProgress {
  /**
   * Counted after decoding, like `maxBytes`.
   */
  receivedBytes: number;
  /**
   * Missing when the server announced no usable length or packed the body.
   */
  totalBytes?: number;
  mimeType: string;
}

export interface RemoteMedia {
  filePath: string;
  size: number;
  mimeType: string;
  finalUrl: string;
}

type Hop = RemoteMediaRequest & Required<Pick<RemoteMediaRequest, 'maxBytes' | 'accept' | 'timeoutMs'>>;

export const DEFAULT_BOUNDED_DOWNLOAD_BYTES = 100 * 1024 * 1024;
const MAX_REDIRECTS = 4;
const MEDIA_TYPES =
  'image/*,video/*,audio/*,application/vnd.apple.mpegurl;q=0.9,application/octet-stream;q=0.2';
/** Failures after which another name service may know an address that can be reached. */
const WORTH_ANOTHER_ADDRESS = /ECONNRESET|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT|CONNECT_TIMEOUT|DNS_UNAVAILABLE/;

export async function downloadRemoteMedia(request: RemoteMediaRequest): Promise<RemoteMedia> {
  // Defaults are settled once for all hops. A referer that isn't a valid public URL fails the
  // download before anything is requested.
  const hop: Hop = {
    ...request,
    maxBytes: request.maxBytes ?? DEFAULT_BOUNDED_DOWNLOAD_BYTES,
    accept: request.accept ?? MEDIA_TYPES,
    timeoutMs: request.timeoutMs ?? 30_000,
    referer: request.referer && `${validateRemoteUrl(request.referer).origin}/`,
  };
  let url = validateRemoteUrl(request.url);
  for (let redirects = 0; ; redirects += 1) {
    const answer = await hopWithSecondChance(url, hop);
    if (!('redirect' in answer)) return { ...answer, finalUrl: url.href };
    // Four redirects are followed, which makes five requests; a fifth redirect fails here.
    if (redirects === MAX_REDIRECTS) throw failure('BROWSER_IMPORT_TOO_MANY_REDIRECTS');
    // Relative targets are resolved against the current URL, and each target is validated anew.
    // Text that can't be parsed is passed on as it is, so that the validation refuses it.
    url = validateRemoteUrl(URL.parse(answer.redirect, url)?.href ?? answer.redirect);
  }
}

async function hopWithSecondChance(url: URL, hop: Hop) {
  try {
    return await runHop(url, hop, {});
  } catch (error) {
    const reason = errorCode(error) ?? String(error);
    // An explicitly chosen DNS mode is respected and gets no second attempt.
    const isRetried = environmentDnsMode() === 'auto' && WORTH_ANOTHER_ADDRESS.test(reason);
    if (hop.signal?.aborted || !isRetried) throw error;
    // Can start from scratch even after a transfer that broke off, because `storeBody` removes its
    // partial file and the target must not exist.
    return runHop(url, hop, { dnsMode: 'public-doh', publicDns: 'alternate' });
  }
}

/** One request: the file, or where it is said to be. */
async function runHop(url: URL, hop: Hop, lookupOptions: PublicLookupOptions) {
  hop.signal?.throwIfAborted();
  const trustedProxyRoute = isPlatformDownload(url, hop);
  const address = await publicLookup(bareHost(url), { ...lookupOptions, trustedProxyRoute });
  // The lookup takes no signal, so an abort during it is noticed only here.
  hop.signal?.throwIfAborted();

  const ending = new AbortController();
  const signal = hop.signal ? AbortSignal.any([hop.signal, ending.signal]) : ending.signal;
  let hasAnswered = false;
  // Before the answer this always ends the request. Afterwards it does so only without
  // `inactivityOnly`, and the idle limit set on the request remains.
  const deadline = setTimeout(() => {
    if (!hasAnswered) ending.abort(failure('BROWSER_IMPORT_MEDIA_CONNECT_TIMEOUT'));
    else if (!hop.inactivityOnly) ending.abort(failure('BROWSER_IMPORT_MEDIA_TIMEOUT'));
  }, hop.timeoutMs);
  const request = pinnedRequest(url, address, { headers: headersOf(hop), signal });
  request.setTimeout(hop.timeoutMs, () => ending.abort(failure('BROWSER_IMPORT_MEDIA_TIMEOUT')));
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      request.on('response', resolve).on('error', reject).end();
    });
    hasAnswered = true;
    const { statusCode = 0, headers } = response;
    // A redirect status without a target isn't followed: it goes on to `storeBody` and fails there
    // as an HTTP error, such as 302.
    if (statusCode >= 300 && statusCode < 400 && headers.location) return { redirect: headers.location };
    // The await matters: without it `finally` would destroy the request while the body is still
    // arriving.
    return await storeBody(response, hop, signal);
  } catch (error) {
    // An abort surfaces as a general stream or request error; the reason says whether it was a
    // timeout or the caller.
    throw signal.aborted ? signal.reason : error;
  } finally {
    clearTimeout(deadline);
    // Also drops the body of a redirect, which nobody reads.
    request.destroy();
  }
}

async function storeBody(response: IncomingMessage, hop: Hop, signal: AbortSignal) {
  const { targetPath, maxBytes, onProgress } = hop;
  const { headers } = response;
  // NaN when the header is missing, which is never greater than `maxBytes`; the counter then
  // enforces the limit alone.
  const announced = Number(headers['content-length']);
  checkAnswer(response, hop, announced);
  const decoder = decoderFor(headers['content-encoding']);
  const mimeType = mimeEssence(headers['content-type']);
  // The announced length counts packed bytes and `receivedBytes` unpacked ones, so the two can't
  // be compared once a decoder is involved.
  const isTotalKnown = !decoder && isPositiveWhole(announced);
  let receivedBytes = 0;
  const report = () =>
    onProgress?.({ receivedBytes, ...(isTotalKnown && { totalBytes: announced }), mimeType });
  report();
  // Stands behind the decoder, so a small packed body can't grow past the limit. The chunk that
  // crosses it is not passed on to the file.
  const counter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      receivedBytes += chunk.length;
      if (receivedBytes > maxBytes) return done(failure('BROWSER_IMPORT_MEDIA_TOO_LARGE'));
      report();
      done(null, chunk);
    },
  });

  // 'wx' fails if the file exists. It stays outside the `try`, whose cleanup would otherwise
  // delete someone else's file.
  const file = await open(targetPath, 'wx');
  try {
    await pipeline(response, decoder ?? new PassThrough(), counter, file.createWriteStream(), { signal });
    if (receivedBytes === 0) throw failure('BROWSER_IMPORT_MEDIA_EMPTY');
  } catch (error) {
    // The stream may have closed the handle already, so an error from closing it again is ignored.
    await file.close().catch(() => {});
    await rm(targetPath, { force: true });
    throw error;
  }
  return { filePath: targetPath, size: receivedBytes, mimeType };
}

function checkAnswer(
  { statusCode, headers }: IncomingMessage,
  { inactivityOnly, maxBytes }: Hop,
  announced: number,
): void {
  if (!statusCode || statusCode < 200 || statusCode > 299) {
    throw failure(`BROWSER_IMPORT_MEDIA_HTTP_${statusCode || 'ERROR'}`);
  }
  if (inactivityOnly && statusCode === 206) {
    const [, last, total] = /^bytes 0-(\d+)\/(\d+)$/i.exec(headers['content-range'] ?? '') ?? [];
    // 'bytes 0-4/5' is whole, as 4 + 1 = 5, while 'bytes 0-4/10' is not. A range that starts later
    // or has an unknown total doesn't match and counts as partial.
    if (!total || Number(last) + 1 !== Number(total)) throw failure('BROWSER_IMPORT_MEDIA_PARTIAL');
  }
  if (announced > maxBytes) throw failure('BROWSER_IMPORT_MEDIA_TOO_LARGE');
}

/**
 * The request asks for no packing, but a server may pack all the same. Several encodings in one
 * header, such as 'gzip, br', are refused.
 */
function decoderFor(encoding = ''): Transform | undefined {
  switch (encoding.trim().toLowerCase()) {
    case '':
    case 'identity':
      return undefined;
    case 'gzip':
    case 'x-gzip':
      return createGunzip();
    case 'br':
      return createBrotliDecompress();
    case 'deflate':
      return createInflate();
    default:
      throw failure('BROWSER_IMPORT_CONTENT_ENCODING_UNSUPPORTED');
  }
}

function headersOf({ accept, referer, userAgent }: Hop): Record<string, string> {
  return {
    Accept: accept,
    'Accept-Encoding': 'identity',
    'User-Agent': userAgent === 'browser' ? 'Mozilla/5.0' : 'Fabrio-BrowserImport/1.0',
    ...(referer && { Referer: referer }),
  };
}

/**
 * Decides whether the system's proxy may carry the connection. The referer has been cut to its
 * origin by now, so any page of that origin matches the home page. An empty port means the default
 * one of https.
 */
function isPlatformDownload(url: URL, { inactivityOnly, referer }: Hop): boolean {
  return (
    inactivityOnly === true &&
    referer === VIDEO_PLATFORM.homePage &&
    url.protocol === 'https:' &&
    url.port === '' &&
    VIDEO_PLATFORM.videoDomains.some((domain) => isWithinDomain(bareHost(url), domain))
  );
}
