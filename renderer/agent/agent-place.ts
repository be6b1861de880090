// What a conversation needs of the canvas that it stands beside.
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import type { MediaWork } from './methods/media/media-work.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';

export interface AgentPlace {
  projectId: string;
  canvasId: string;
  /** What the page hasn't saved yet. */
  savePage(): Promise<void>;
  /** Who answers where nobody was named. */
  chosenProvider(): Promise<ChosenProvider | undefined>;
  /** What keeps the chosen model from being used. */
  catalogProblem(chosen: ChosenProvider): Promise<string | undefined>;
  /** With that conversation in sight. */
  openCanvas(canvasId: string, conversationId: string): void;
  /** Has media made; absent where nothing can be. */
  media: MediaWork | undefined;
  /** The chosen cards, where the canvas is in sight. */
  selectedNodes(): readonly string[];
  nodes(): readonly CanvasNode[];
  /** Tells whenever they may have changed; answers how to end that. */
  onNodes(tell: () => void): () => void;
  /** On the canvas, where that is in sight. */
  showNodes(nodeIds: readonly string[]): void;
  /** While it is in sight. */
  canvasSettings(): JsonObject | undefined;
}
