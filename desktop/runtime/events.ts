// Named events with their listeners; `on` answers the way to stop listening.

export type Off = () => void;

export interface Events<Map> {
  on<Name extends keyof Map>(name: Name, listener: (event: Map[Name]) => void): Off;
}

export interface EventSource<Map> extends Events<Map> {
  emit<Name extends keyof Map>(name: Name, event: Map[Name]): void;
}

export function createEvents<Map>(): EventSource<Map> {
  const listeners: { [Name in keyof Map]?: Set<(event: Map[Name]) => void> } = {};
  return Object.freeze({
    on<Name extends keyof Map>(name: Name, listener: (event: Map[Name]) => void): Off {
      const those = listeners[name] ?? new Set();
      listeners[name] = those;
      those.add(listener);
      return () => those.delete(listener);
    },
    emit<Name extends keyof Map>(name: Name, event: Map[Name]): void {
      for (const listener of [...(listeners[name] ?? [])]) listener(event);
    },
  });
}

/** An event whose usual course a listener may hold back. */
export interface Preventable {
  prevent(): void;
}

/** Asks the listeners, and answers whether the usual course may follow. */
export function allowed(ask: (event: Preventable) => void): boolean {
  let held = false;
  ask({
    prevent() {
      held = true;
    },
  });
  return !held;
}
