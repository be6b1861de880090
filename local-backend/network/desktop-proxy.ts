// Has the server's requests take the way that the desktop's proxy settings give, once the desktop has named who tells it.

/**
 * What sends them takes longer to load than most of the server: it comes with the first request. Answers how to go back to the
 * usual way.
 */
export function installDesktopProxy(
  environment: NodeJS.ProcessEnv = process.env,
): (() => Promise<void>) | undefined {
  const { FABRIO_DESKTOP_PROXY_PORT: givenPort = '', FABRIO_DESKTOP_PROXY_TOKEN: token = '' } = environment;
  const port = /^\d{1,5}$/.test(givenPort) ? Number(givenPort) : 0;
  if (port < 1 || port > 65535 || !/^[0-9a-f]{64}$/.test(token)) return undefined;
  const usual = globalThis.fetch;
  let installed: Promise<() => Promise<void>> | undefined;
  const install = async () =>
    (await import('./desktop-proxy-dispatcher.ts')).installDispatcher({ port, token });
  const fetchByProxy: typeof fetch = async (...request) => {
    installed ??= install();
    await installed;
    return usual(...request);
  };
  globalThis.fetch = fetchByProxy;
  return async () => {
    if (globalThis.fetch === fetchByProxy) globalThis.fetch = usual;
    const uninstall = await installed;
    await uninstall?.();
  };
}
