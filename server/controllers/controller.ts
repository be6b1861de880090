// What a controller is: it matches method and path, calls one operation, and leaves the response to others.
import type { BinaryFile } from '../binary-response.ts';

export type ControllerRouteResult =
  | { matched: true; status: number; body: unknown }
  | { matched: true; status: 200; binary: BinaryFile }
  | { matched: true; status: number; html: string; headers: Readonly<Record<string, string>> };

export interface Controller {
  /** Answers null for a path that it doesn't own. Errors pass to the caller. */
  route(method: string, url: URL, body: unknown): Promise<ControllerRouteResult | null>;
}

/** A result as it came from its service: conflicts are results like any other. */
export function answered(body: unknown): ControllerRouteResult {
  return { matched: true, status: 200, body };
}
