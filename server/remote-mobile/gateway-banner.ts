/*
 * Turns the facts about a started gateway into the text for its terminal: where it listens,
 * whether a local server was found, and the links a phone can open. It only builds the string; the
 * links come from pairingEntries.
 */
import type { ReachableAddress } from '../../config/contracts/remote/remote-mobile-status.ts';
import type { AgentBridgeCredential } from '../../local-backend/runtime/agent-bridge-credential.ts';
import { pairingEntries } from './pairing-addresses.ts';

export interface GatewayBannerFacts {
  host: string;
  port: number;
  token: string;
  server: Pick<AgentBridgeCredential, 'port' | 'pid'> | null;
  reachable: readonly ReachableAddress[];
}

const RULE = '='.repeat(60);
const LINE = '-'.repeat(60);
const ONLY_HERE: ReachableAddress = { name: 'loopback', address: '127.0.0.1', category: 'lan' };

/** What the terminal says once the door is open. */
export function gatewayBanner({ host, port, token, server, reachable }: GatewayBannerFacts): string {
  const isReachable = reachable.length > 0;
  // With no reachable address, loopback takes its place, so the list of links still has something
  // to be made from.
  const ways = pairingEntries({ reachable: isReachable ? reachable : [ONLY_HERE], port, token });
  return [
    RULE,
    'Fabrio · 移动端远程控制网关 (Mobile Remote Gateway)',
    RULE,
    `监听地址 : http://${host}:${port}`,
    `后端状态 : ${
      server
        ? `已发现运行中的 Fabrio后端 (127.0.0.1:${server.port}, PID ${server.pid})`
        : '等待 Fabrio桌面端/网页版启动 (支持随时自动附着)'
    }`,
    LINE,
    '手机直接打开以下链接（优先使用皎月连虚拟内网 IP）：',
    ...ways.flatMap(({ name, category, url }) => {
      // The loopback entry has the category "lan" and would be labelled as Wi-Fi, so its link is
      // printed without a label.
      if (!isReachable) return [url];
      return [`${category === 'overlay' ? '[皎月连/虚拟内网]' : '[局域网 Wi-Fi]   '} (${name})`, url];
    }),
    LINE,
    '提示：在手机浏览器打开后，可点击“添加到主屏幕”获得全屏体验。',
    RULE,
  ].join('\n');
}
