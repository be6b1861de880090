// What the desktop host has written reaches those who follow a project through this server: a browser, and a phone.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { refusal } from '../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { isWholeNumber, objectOf } from '../../config/contracts/json-values.ts';
import type { ProjectEventBus } from '../../local-backend/services/projects/project-event-bus.ts';
import { json } from '../json-answer.ts';
import { readBody } from '../read-body.ts';

const NOTICE_BYTES = 256 * 1024;
const NOTICE_PATH = /^\/api\/remote-mobile\/(canvas|conversation)-changed$/;

export interface RemoteMobileController {
  claims(method: string, path: string): boolean;
  answer(req: IncomingMessage, res: ServerResponse, path: string): Promise<void>;
}

export function createRemoteMobileHttpController(
  eventBus: Pick<ProjectEventBus, 'publish'>,
): RemoteMobileController {
  return Object.freeze({
    claims: (method, path) => method === 'POST' && NOTICE_PATH.test(path),
    async answer(req, res, path) {
      try {
        const notice = readNotice(await readBody(req, NOTICE_BYTES), path.endsWith('/canvas-changed'));
        // The event brings no document: who shows that canvas reads it, and the window that wrote it has it.
        if (notice) eventBus.publish(notice.projectId, notice.kind, notice.change);
        json(res, 200, { ok: true });
      } catch (error) {
        json(res, 400, refusal(error));
      }
    },
  } satisfies RemoteMobileController);
}

/** Nothing for a conversation: only a phone reads those while they are written elsewhere. */
function readNotice(text: string, isCanvas: boolean) {
  const { projectId, canvasId, revision, kind } = objectOf(JSON.parse(text || '{}'));
  const isValid =
    isId(projectId) && isWholeNumber(revision) && revision >= 0 && (!isCanvas || isId(canvasId));
  if (!isValid) throw new Error('invalid_project_change');
  if (!isCanvas) return undefined;
  return {
    projectId,
    kind: typeof kind === 'string' ? kind : 'desktop.canvas-changed',
    change: { canvasId, revision },
  };
}

const isId = (value: unknown): value is string => typeof value === 'string' && PROJECT_ID.test(value);
