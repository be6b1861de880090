// What open editors are busy with: calls, long work of their own, and requests of agents. An editor that works stays open,
// also while the user is on another canvas.

export interface Flight<Surface> {
  readonly controller: AbortController;
  readonly surface: Surface;
}

export interface SurfaceActivity<Surface> {
  readonly flights: Map<string, Flight<Surface>>;
  readonly manual: Map<symbol, Surface>;
  readonly actions: Map<string, Surface>;
  readonly requests: Map<string, Set<Surface>>;
  /** Ends what a closed editor was doing. Its calls count until their handlers settle. */
  release(surface: Surface): void;
  active(): Iterable<Surface>;
}

export function createSurfaceActivity<Surface>(): SurfaceActivity<Surface> {
  const flights = new Map<string, Flight<Surface>>();
  const manual = new Map<symbol, Surface>();
  const actions = new Map<string, Surface>();
  const requests = new Map<string, Set<Surface>>();

  return {
    flights,
    manual,
    actions,
    requests,
    release(surface) {
      for (const flight of flights.values()) if (flight.surface === surface) flight.controller.abort();
      for (const owners of [manual, actions] as Map<unknown, Surface>[]) {
        for (const [key, owner] of owners) if (owner === surface) owners.delete(key);
      }
      for (const [key, owners] of requests) {
        owners.delete(surface);
        if (owners.size === 0) requests.delete(key);
      }
    },
    *active() {
      yield* manual.values();
      for (const { surface } of flights.values()) yield surface;
      yield* actions.values();
      for (const owners of requests.values()) yield* owners;
    },
  };
}
