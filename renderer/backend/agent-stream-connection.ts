// Whether the page hears of what is said and done elsewhere: the stream of the local server may break off, and comes back.
export interface AgentStreamConnection {
  readonly status: 'connected' | 'reconnecting';
  /** Since it was last connected. */
  readonly attempt: number;
  readonly changedAt: number;
}

const INITIAL: AgentStreamConnection = { status: 'connected', attempt: 0, changedAt: 0 };

export function createAgentStreamConnection() {
  const listeners = new Set<() => void>();
  let state = INITIAL;
  const tell = () => {
    for (const listener of [...listeners]) listener();
  };
  function commit(status: AgentStreamConnection['status'], attempt: number): void {
    if (status === state.status && attempt === state.attempt) return;
    state = { status, attempt, changedAt: Date.now() };
    tell();
  }
  return Object.freeze({
    getSnapshot: () => state,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    markConnected: () => commit('connected', 0),
    markReconnecting: () => commit('reconnecting', state.attempt + 1),
    reset(): void {
      state = INITIAL;
      tell();
    },
  });
}

/** Of this page. */
export const agentStreamConnectionState = createAgentStreamConnection();
