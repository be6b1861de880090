// The door for phones as a program of its own: it finds a running server by itself, also one that starts later.
import { join } from 'node:path';
import { createRemoteMobileGateway, discoverActiveBridgeCredential } from './remote-mobile/gateway.ts';
import { gatewayBanner } from './remote-mobile/gateway-banner.ts';
import { phoneTokenFile, resolveRemoteSessionToken } from './remote-mobile/pairing-token.ts';
import { listReachableAddresses } from './remote-mobile/reachable-addresses.ts';

const { env, argv } = process;
const root = join(import.meta.dirname, '..');
const host = env.QUILLION_REMOTE_HOST || '0.0.0.0';
const port = Number(env.QUILLION_REMOTE_PORT) || 4179;
const preferredBridgePort = Number(env.QUILLION_AGENT_PORT) || undefined;

const rotate = argv.includes('--rotate-token');
const suppliedToken = env.QUILLION_REMOTE_TOKEN;
const remoteToken = resolveRemoteSessionToken({ tokenFile: phoneTokenFile(root), suppliedToken, rotate });
if (rotate && remoteToken === suppliedToken) {
  console.warn(
    '配对令牌未更换：它由环境变量 QUILLION_REMOTE_TOKEN 指定。(QUILLION_REMOTE_TOKEN is set, so the old token still holds.)',
  );
}

const gateway = createRemoteMobileGateway({
  remoteToken,
  preferredBridgePort,
  distDir: env.QUILLION_RENDERER_DIST || join(root, 'dist', 'page'),
  uiUpstreamUrl: env.FABRIO_RENDERER_URL?.startsWith('http') ? env.FABRIO_RENDERER_URL : undefined,
});

gateway.server.listen(port, host, () => {
  const server = discoverActiveBridgeCredential(preferredBridgePort);
  // For the terminal of whoever started it: the links carry the token.
  console.log(
    gatewayBanner({ host, port, server, token: gateway.sessionToken, reachable: listReachableAddresses() }),
  );
});

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void gateway.close().finally(() => process.exit(0)));
}
