import type { IncomingMessage, ServerResponse } from 'node:http';
import { type FailureValues, finding, refusal } from '../../config/contracts/failure.ts';
import { json } from '../json-answer.ts';

const LEFT_TO_SEND_MS = 2000;

/**
 * Answers before anything of the body is read. What still comes of it is thrown away for a moment, since the answer would
 * be lost with the connection; whoever goes on sending is cut off.
 */
export function refuse(
  req: IncomingMessage,
  res: ServerResponse,
  status: number,
  code: string,
  values: FailureValues = {},
): void {
  res.setHeader('Cache-Control', 'no-store');
  json(res, status, refusal(finding(code, values)));
  if (req.complete) return;
  const cut = setTimeout(() => req.complete || req.socket.destroy(), LEFT_TO_SEND_MS);
  cut.unref();
  req.socket.once('close', () => clearTimeout(cut));
}
