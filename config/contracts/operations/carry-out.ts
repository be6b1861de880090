// Brings an operation to whoever carries it out. Host and server do it in the same way: first the check of what came
// from outside, then the method with its arguments. What that answers, a promise or not, passes unchanged.
import { failure } from '../failure.ts';
import { projectIdFrom } from '../identifiers.ts';
import { unavailableCode } from '../unavailable-service.ts';
import type { Call, Operation } from './operation.ts';

export function callStore(operation: Operation, manager: object, payload?: unknown): unknown {
  const { store } = operation;
  const input = checked(operation, payload);
  return call(store!, manager, nameOf(store!), 'PROJECT_OPERATION_UNAVAILABLE', input, () => [
    projectIdFrom(input),
    input,
  ]);
}

/** A service that is still to come answers with its code, whatever it is asked. */
export function callService(
  operation: Operation,
  services: Readonly<Record<string, unknown>>,
  payload?: unknown,
): unknown {
  const { service } = operation;
  const [name = '', method = ''] = nameOf(service!).split('.');
  const carrier = services[name];
  const code = unavailableCode(name);
  if (!carrier) throw failure(code);
  const input = checked(operation, payload);
  return call(service!, carrier, method, code, input, () => (input === undefined ? [] : [input]));
}

const nameOf = (target: Call<unknown>) => (typeof target === 'string' ? target : target.method);

function checked(operation: Operation, payload: unknown): unknown {
  return operation.input ? operation.input.from(payload) : payload;
}

function call(
  target: Call<unknown>,
  carrier: object,
  method: string,
  unavailable: string,
  input: unknown,
  usual: () => readonly unknown[],
): unknown {
  const member = (carrier as Readonly<Record<string, unknown>>)[method];
  if (typeof member !== 'function') throw failure(unavailable);
  const { with: own, answer } = typeof target === 'string' ? {} : target;
  const result: unknown = member.apply(carrier, own ? own(input) : usual());
  return answer ? Promise.resolve(result).then(answer) : result;
}
