/** The agents' packaged instructions, as every page reads them at its start. */
export interface AgentProfileBundle {
  readonly source: 'packaged-resource' | 'unavailable';
  readonly rootName: 'agent-profiles/v0.1';
  readonly manifest: Readonly<Record<string, unknown>> | null;
  /** The Markdown texts by their paths below the profile's folder. */
  readonly documents: Readonly<Record<string, string>>;
  /** Why the profile is unavailable. */
  readonly error?: string;
}
