// A server of tools that is a program on this machine.
import { isObject } from '../../../../../config/contracts/json-values.ts';
import {
  type LineProgram,
  type LineProgramCodes,
  openLineDialogue,
} from '../../../../processes/json-lines.ts';
import { createPendingRequests, type McpChannel, messageOf } from './mcp-channel.ts';

const GRACE_MS = 2000;

export interface StdioTarget extends LineProgram {
  codes: LineProgramCodes;
  graceMs?: number;
}

export function openStdioChannel({ codes, graceMs = GRACE_MS, ...program }: StdioTarget): McpChannel {
  const pending = createPendingRequests();
  const { send, endInput, stop, diagnostic } = openLineDialogue(program, codes, graceMs, {
    receive: (message) => isObject(message) && pending.settle(message),
    fail: pending.fail,
  });
  return {
    request(method, params) {
      const { id, answer } = pending.next();
      send(messageOf(method, params, id));
      return answer;
    },
    async notify(method) {
      send(messageOf(method));
    },
    async close() {
      endInput();
      await stop();
    },
    diagnostic,
  };
}
