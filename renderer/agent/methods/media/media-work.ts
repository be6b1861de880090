// What the workspace does with the media of a card, in the same way as when a person asks for it there.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import type { MediaGenerationResult } from '../../../media-generation/generation-request.ts';
import type { DialogueWork } from './dialogue-work.ts';

export interface MediaWork {
  /** Dialogues of several voices. */
  readonly dialogue?: DialogueWork;
  /** The model far away that has made the agent's last one here: “another one” is made by it, until its user uses another himself. */
  paidModel(kind: CloudMediaKind): MediaRoute | undefined;
  /** Makes what the card says. */
  generate(nodeId: string, run: MediaRun): Promise<MediaGenerationResult>;
  /** Has a recording said again in a voice of the library, or in the one that its card has chosen. */
  changeVoice(nodeId: string, voiceId: string | undefined, run: MediaRun): Promise<MediaGenerationResult>;
  /** The recording as its model gets it for that. */
  voicedCard(nodeId: string, voiceId: string | undefined): Promise<CanvasNode>;
  /** Applies a tool to what the card shows. */
  edit(nodeId: string, actionId: string, settings: JsonObject, run: MediaRun): Promise<MediaGenerationResult>;
}

export interface MediaRun {
  /** The agent's, by which its progress is found. */
  readonly requestId: string;
  /** The service that may be paid for it, as its user was told. */
  readonly paidTo: string | undefined;
  readonly signal: AbortSignal;
}
