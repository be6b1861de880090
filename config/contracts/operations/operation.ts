/*
 * One operation of the program, declared once. The command table, the channels between page and host, the server's
 * routes, the page's client and the type `LocalBackend` are made from these descriptors.
 *
 * To add an operation:
 * 1. Declare it in the file of its subject, under the name by which pages call it:
 *      projectCanvasRename: operation({
 *        channel: 'project:canvas-rename',
 *        route: 'POST /api/projects/:projectId/canvases/:canvasId/rename',
 *        input: inProject(record({ canvasId: text, displayName: text })),
 *        answer: answers<{ projectId: string; renamed: boolean }>(),
 *        store: 'renameCanvas',
 *      }),
 * 2. Write what carries it out: the method `renameCanvas` of the project store manager, or a method of a service that
 *    server/composition names (`service: 'goalService.create'`). A service that is still to come answers with its
 *    "…_UNAVAILABLE" code until then.
 *    What the host carries out itself, `answerOperation` puts behind the same check.
 * 3. Call it: `getLocalBackend().projectCanvasRename({ … })`, also where a backend may not offer it: the call then
 *    fails and says so. A control that is better hidden there asks `getLocalBackend().offers('projectCanvasRename')`.
 */
import type { Check } from './inputs.ts';

export type Verb = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/**
 * "GET /api/projects/:projectId/ledger?limit": `:name` stands for one segment and `*name` for the rest of the path. Of
 * a query only the members named here are read; `?agent_only=agentOnly` has another name there. All of them end in the
 * one record that the operation takes; a body is that record, and what query and path name wins over it.
 */
export type Route = `${Verb} /${string}`;

/** A method by its name, and its arguments where they aren't the usual ones. */
export type Call<Input> =
  | string
  | {
      readonly method: string;
      with?(input: Input): readonly unknown[];
      /** What of the method's result goes out. */
      answer?(result: unknown): unknown;
    };

export interface Operation<Input = unknown, Answer = unknown> {
  /** Absent on what only the server offers. */
  readonly channel?: string;
  /** Where there are several, clients use the first. */
  readonly route?: Route | readonly Route[];
  /** A page's view of one canvas fills in that canvas. */
  readonly scope?: 'canvas';
  /** What came from outside is checked by it first. Absent while nothing is known of it. */
  readonly input?: Check<Input>;
  readonly answer?: Answers<Answer>;
  /** Carried out by the project store manager, in the host and in the server. Called with project id and input. */
  readonly store?: Call<Input>;
  /**
   * "name.method" of a service of the server, called with the input. The host passes such calls on. Beside `store`, the
   * service answers the route, and the host asks its own store.
   */
  readonly service?: Call<Input>;
  /**
   * The service answers the description of a file, or a page with its headers. A foreign file came from anywhere: a page
   * among them must not run its scripts as the server's own.
   */
  readonly sends?: 'file' | 'foreign-file' | 'html';
  /** The body is no JSON: the service gets it as `body`, a stream, with a `signal` for the end of the request. */
  readonly takes?: 'stream';
  /** Of JSON; otherwise that of every route. */
  readonly maxBodyBytes?: number;
  /** Of the request, in milliseconds, when it isn't the usual one. */
  readonly timeout?: 'none' | 'long-media' | number;
  /** The status of an error by its code, "*" for any other; 400 without one. */
  readonly statuses?: Readonly<Record<string, number>>;
  /** The code for a body that is no record, where it has one of its own. */
  readonly invalidBody?: string;
  /** Its input says as `fromPhone` whether a phone has sent it. */
  readonly tellsPhones?: true;
  /** Whether a path with a verb of no operation answers 405, not 404. */
  readonly refusesOtherVerbs?: true;
  /** Below this path, whatever no operation takes answers 405, not 404. */
  readonly refusesOthersUnder?: `/${string}/`;
  /** The member of the record that callers give alone, in place of a record. */
  readonly argument?: string;
  /** The operation may be left out when its window closes. */
  readonly exitPersistence?: 'optional-snapshot';
}

/** Only a type: nothing of it is left when the program runs. */
export interface Answers<Answer> {
  readonly type?: Answer;
}

export const answers = <Answer>(): Answers<Answer> => NO_VALUE;
const NO_VALUE = Object.freeze({});

/** An operation of the pages, which reach it through `localBackend`. */
export type PageOperation<Input = unknown, Answer = unknown> = Operation<Input, Answer> & {
  readonly channel: string;
};

export function operation<Input, Answer>(
  declared: PageOperation<Input, Answer>,
): PageOperation<Input, Answer> {
  return Object.freeze(declared);
}

/** An operation that has no channel: the desktop's pages ask the server for it as others do. */
export function serverOperation<Input, Answer>(
  declared: Operation<Input, Answer> & { readonly route: Route | readonly Route[] },
): Operation<Input, Answer> {
  return Object.freeze(declared);
}
