/*
 * Types a chat message: a `role`, optional `content`, other JSON members.
 */
import type { JsonObject } from '../../../config/contracts/json-values.ts';

export type ChatMessage = Readonly<{ role: string; content?: unknown } & JsonObject>;
