// The rules by which the host holds its local server.
import { type IdleVerdict, inspectAgentBridgeChildren, probeAgentBridgeIdle } from './agent-bridge-idle.ts';
import { reusableManagedRuntime } from './agent-bridge-status.ts';
import type { Helper, HelperProcess } from './helper-leases.ts';
import type { RuntimeState } from './runtime-state-store.ts';

export interface AgentBridgeHelperOptions {
  /** Answers the ready server. */
  ensureAgentBridge(): Promise<RuntimeState>;
  /**
   * Makes idleMs infinite, while doubtMs keeps the configured time.
   */
  keepAgentBridgeReady?: boolean;
  idleMs: number;
  bridgeIdleProbe?(process: { pid: number; port: number }): Promise<IdleVerdict>;
  bridgeChildrenProbe?(process: { pid: number }): Promise<IdleVerdict>;
}

export function createAgentBridgeHelper(
  options: AgentBridgeHelperOptions,
  process: HelperProcess,
): Helper<unknown, unknown> {
  const { ensureAgentBridge, keepAgentBridgeReady, idleMs } = options;
  const { bridgeIdleProbe = probeAgentBridgeIdle, bridgeChildrenProbe = inspectAgentBridgeChildren } =
    options;
  const unverified = (): IdleVerdict => ({ verified: false });
  return {
    idleMs: keepAgentBridgeReady ? Number.POSITIVE_INFINITY : idleMs,
    doubtMs: idleMs,
    async ensure() {
      // A server that this process owns and that is ready is answered as it is; if either
      // condition fails, ensureAgentBridge is asked instead.
      return (process.isOwned() && reusableManagedRuntime(process.state())) || ensureAgentBridge();
    },
    async isIdle() {
      // A missing pid or port becomes 0, which the default probes answer with unverified.
      const { pid = 0, port = 0 } = process.state();
      const ownWord = await bridgeIdleProbe({ pid, port }).catch(unverified);
      // The children are inspected only when the server's own word is unverified, so a verified
      // busy stands. A probe that rejects counts as unverified, and isIdle then answers false.
      const verdict = ownWord.verified ? ownWord : await bridgeChildrenProbe({ pid }).catch(unverified);
      return verdict.verified && verdict.idle;
    },
  };
}
