// An operation on the project store: the same check and the same arguments in the host and in the server.
import { failure } from '../failure.ts';
import { projectIdFrom } from '../identifiers.ts';
import type { Call, Operation } from './operation.ts';

/** Answers what the manager's method answers, which may be a promise. A bad payload throws before the manager is touched. */
export function callStore(operation: Operation, manager: object, payload?: unknown): unknown {
  const input = operation.input ? operation.input(payload) : payload;
  return carryOut(operation.store!, manager, input, (given) => [projectIdFrom(given), given]);
}

/** Calls a method of whoever carries an operation out, with the usual arguments or its own. */
export function carryOut<Input>(
  call: Call<Input>,
  carrier: object,
  input: Input,
  usual: (input: Input) => readonly unknown[],
): unknown {
  const { method, with: own = usual, answer } = typeof call === 'string' ? { method: call } : call;
  const member = (carrier as Readonly<Record<string, unknown>>)[method];
  if (typeof member !== 'function') throw failure('PROJECT_OPERATION_UNAVAILABLE');
  const result = member.apply(carrier, own(input));
  return answer ? Promise.resolve(result).then(answer) : result;
}
