// What pages of strangers may reach, as the server says it with each: their scripts run in frames of the workspace.

/**
 * Neither hints, nor ways from one browser to another, nor another address for the frame lead out of such a page. A script that
 * tries the second stands still from then on, so it is nothing for pages that may reach the web.
 */
const NOTHING = '()';

/** The page's scripts run, but as nobody: without the origin of the server that sends them. */
export const FRAME_HEADERS = Object.freeze({
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store, max-age=0',
  Pragma: 'no-cache',
  Expires: '0',
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  'Content-Security-Policy': [
    'sandbox allow-scripts',
    "default-src 'none'",
    "script-src 'unsafe-inline' http: https:",
    "style-src 'unsafe-inline' http: https:",
    'img-src http: https: data: blob:',
    'media-src http: https: data: blob:',
    'font-src http: https: data:',
    'connect-src http: https: data: blob:',
    'base-uri http: https:',
    "form-action 'none'",
    "object-src 'none'",
    "frame-src 'none'",
    // Although it comes from here, it reaches no other program of this machine or its network.
    'treat-as-public-address',
  ].join('; '),
});

/** A page that stands still runs our own script alone, and reaches nobody. */
export const stillFrameHeaders = (nonce: string) => ({
  ...FRAME_HEADERS,
  'Content-Security-Policy': `${FRAME_HEADERS['Content-Security-Policy']}, default-src data: blob: 'unsafe-inline'; script-src 'nonce-${nonce}'`,
  'Connection-Allowlist': NOTHING,
  // For browsers that don't know it: names are looked up ahead of a press, and what they are called tells something, too.
  'X-DNS-Prefetch-Control': 'off',
});

/** The page in which motion scripts are previewed brings a stricter policy of its own. This is what it can't say itself. */
export const MOTION_PREVIEW_HEADERS = Object.freeze({
  'Content-Security-Policy': 'treat-as-public-address',
  'Connection-Allowlist': NOTHING,
});
