// The payload files of one project: beside single values they hold its agent conversations and runs, whose journals
// follow the database.
import { rmSync } from 'node:fs';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { type PayloadFileReference, PayloadFiles } from '../database/payload-files.ts';
import {
  conversationBodyHash,
  patchConversationView,
  putConversation,
  readConversation,
  readConversationView,
} from './conversation-checkpoints.ts';
import { commitSessionIndex, mergeSessionDirectory, runJournalDirectory } from './session-journals.ts';

export class ProjectPayloadFiles extends PayloadFiles {
  /** Moves everything of one journal folder into another; both paths are absolute. */
  mergeSessionDirectory(source: string, target: string): void {
    mergeSessionDirectory(source, target);
  }

  removeSession(conversationId: string): void {
    for (const folder of [
      this.sessionDirectory(conversationId),
      this.archivedSessionDirectory(conversationId),
    ]) {
      rmSync(this.folder(folder), { recursive: true, force: true });
    }
  }

  /** Brings the journals up to date with a saved database. What fails stays pending for the next time. */
  commitSessionIndex(db: ProjectDatabase): void {
    commitSessionIndex(this, db);
  }

  putConversation(conversation: JsonObject): string {
    this.pendingConversationIds.add(String(conversation.id));
    return putConversation(this, conversation);
  }

  readConversation(column: string): unknown {
    return readConversation(this, column);
  }

  /** What a writer shows to prove which content it last saw; the view takes no part in it. */
  conversationBodyHash(column: string): string {
    return conversationBodyHash(this, column);
  }

  readConversationView(column: string): JsonObject {
    return readConversationView(this, column);
  }

  /** Replaces draft, scroll position and the other view fields, and leaves the messages untouched. */
  patchConversationView(column: string, view: unknown): string {
    const { id } = JSON.parse(column) as PayloadFileReference;
    const reference = patchConversationView(this, column, view);
    this.pendingConversationIds.add(String(id));
    return reference;
  }

  putRun(run: JsonObject): string {
    const { kind, requestId, projectId, threadKey, provider, status, stage, sequence } = run;
    const identity = isObject(run.identity)
      ? { threadKey: run.identity.threadKey, callId: run.identity.callId }
      : undefined;
    this.pendingRunIds.add(String(requestId));
    return this.put(run, `${runJournalDirectory(this, run)}/checkpoints`, {
      kind,
      requestId,
      projectId,
      threadKey,
      provider,
      identity,
      status,
      stage,
      sequence,
    });
  }
}
