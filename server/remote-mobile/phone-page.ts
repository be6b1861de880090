// The built page as a phone gets it. The build itself stays as it is.

interface ExtraOrigins {
  http: string;
  ws: string;
}

export const WEB_APP_MANIFEST = Object.freeze({
  name: 'Fabrio远程控制台',
  short_name: 'Fabrio',
  start_url: '/?mode=mobile',
  display: 'standalone',
  background_color: '#0f1117',
  theme_color: '#0f1117',
  icons: [{ src: './assets/fabrio-mark.png', sizes: '512x512', type: 'image/png' }],
});

const VIEWPORT =
  '<meta name="viewport" content="width=device-width, initial-scale=1.0, viewport-fit=cover, interactive-widget=resizes-content" />';
const APP_TAGS = [
  '<link rel="manifest" href="./manifest.webmanifest" />',
  '<meta name="apple-mobile-web-app-capable" content="yes" />',
  '<meta name="apple-mobile-web-app-status-bar-style" content="black-translucent" />',
  '<meta name="theme-color" content="#0f1117" />',
].join('');
const VIEWPORT_TAG = /<meta\b[^>]*\bname=["']viewport["'][^>]*>/i;
const DESKTOP_FILES = /<link\b[^>]*\bdata-desktop\b[^>]*>\s*/gi;
const POLICY_TAG = /<meta\b[^>]*\bhttp-equiv=["']Content-Security-Policy["'][^>]*>/i;

export function patchHtmlForMobileGateway(html: string, host: string | undefined): string {
  const withPolicy = html
    .replaceAll(DESKTOP_FILES, '')
    .replace(POLICY_TAG, (tag) => policyForPhone(tag, host));
  const hasViewport = VIEWPORT_TAG.test(withPolicy);
  // The page may be asked for under any path, such as "/mobile/".
  const shown = withPolicy.replace(VIEWPORT_TAG, VIEWPORT).replaceAll(/\b(src|href)="\.\//g, '$1="/');
  const tags = (hasViewport ? '' : VIEWPORT) + (html.includes('manifest.webmanifest') ? '' : APP_TAGS);
  return shown.replace('</head>', `${tags}</head>`);
}

/** Not every phone reads "self" as covering sockets: the page is allowed the very host that it came from. */
export function policyForPhone(policy: string, host: string | undefined): string {
  const origins = originsOf(host);
  if (!origins) return policy;
  return policy
    .replace(/connect-src [^;"]*/, (sources) => `${sources.trimEnd()} ${origins.http} ${origins.ws}`)
    .replace(/media-src [^;"]*/, (sources) => `${sources.trimEnd()} ${origins.http}`);
}

/** Of the header only what a host may consist of: it ends up in a policy. */
function originsOf(header = ''): ExtraOrigins | undefined {
  const host = header.replaceAll(/[^A-Za-z0-9.:[\]-]/g, '');
  return host === '' ? undefined : { http: `http://${host}`, ws: `ws://${host}` };
}
