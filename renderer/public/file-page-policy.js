// The local server sends the page's security policy along with it. A page that a window loads from a file has nobody to
// do so and gets it here, before any module loads. It may not connect to or frame its own origin: that is every file of
// this machine.
if (location.protocol === 'file:') {
  const loopback = 'http://127.0.0.1:* http://localhost:*';
  const policy = document.createElement('meta');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = [
    "default-src 'none'",
    "script-src 'self'",
    `connect-src blob: https: ${loopback} ws://127.0.0.1:* ws://localhost:*`,
    `frame-src blob: ${loopback} http://*.localhost:*`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob: file:",
    "worker-src 'self' blob:",
    `media-src 'self' blob: file: ${loopback}`,
    "font-src 'self' data:",
    "base-uri 'self'",
    "form-action 'none'",
  ].join('; ');
  document.head.append(policy);
}
