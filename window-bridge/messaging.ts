/** The window's way to the host, as the desktop runtime hands it to the bridge script. */
export interface Messaging {
  /** Rejects with the handler's error: its message, and its code and values where it has them. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): () => void;
  /** What the host gave the page at its start, by channel. */
  readonly values: Readonly<Record<string, unknown>>;
  /** Empty for a file that has no path. */
  filePath(file: File): Promise<string>;
  /** The file that an answer of the host names by this id; it can be taken once. */
  takeLentFile(id: number): File | undefined;
}
