// What open editors are busy with: calls, long work of their own, and requests of agents. An editor that works stays open,
// also while the user is on another canvas.

export interface Flight<Surface> {
  readonly controller: AbortController;
  readonly surface: Surface;
}

export interface SurfaceActivity<Surface> {
  readonly flights: Map<string, Flight<Surface>>;
  readonly manual: Map<symbol, Surface>;
  readonly requests: Map<string, Set<Surface>>;
  /** Ends what a closed editor was doing. Its calls count until their handlers settle. */
  release(surface: Surface): void;
  active(): Iterable<Surface>;
}

export function createSurfaceActivity<Surface>(): SurfaceActivity<Surface> {
  const flights = new Map<string, Flight<Surface>>();
  const manual = new Map<symbol, Surface>();
  const requests = new Map<string, Set<Surface>>();

  return {
    flights,
    manual,
    requests,
    release(surface) {
      for (const flight of flights.values()) if (flight.surface === surface) flight.controller.abort();
      for (const [token, owner] of manual) if (owner === surface) manual.delete(token);
      for (const [key, owners] of requests) {
        owners.delete(surface);
        if (owners.size === 0) requests.delete(key);
      }
    },
    *active() {
      yield* manual.values();
      for (const { surface } of flights.values()) yield surface;
      for (const owners of requests.values()) yield* owners;
    },
  };
}
