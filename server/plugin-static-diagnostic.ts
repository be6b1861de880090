// Times the delivery of plug-in pages for whoever looks into slow editors. Off unless the environment asks for it.
import { createWriteStream } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { monitorEventLoopDelay } from 'node:perf_hooks';

/** Notes that a request has come to a point on its way. */
export type MarkDelivery = (point: string) => void;

export type PluginStaticDiagnostic = (path: string, res: ServerResponse) => MarkDelivery;

const SAMPLE_INTERVAL_MS = 1000;

export function createPluginStaticDiagnostic(env: NodeJS.ProcessEnv): PluginStaticDiagnostic | undefined {
  const { QL_PLUGIN_STATIC_DIAGNOSTIC: isOn, QL_PLUGIN_STATIC_DIAGNOSTIC_PATH: file } = env;
  if (isOn !== '1' || !file) return undefined;
  const log = createWriteStream(file, { flags: 'a' });
  // A full disk must not end the server.
  log.on('error', () => {});
  const write = (entry: object) => log.write(`${JSON.stringify({ at: Date.now(), ...entry })}\n`);

  const delay = monitorEventLoopDelay();
  delay.enable();
  setInterval(() => {
    write({ event: 'event-loop-delay', meanMs: delay.mean / 1e6, maxMs: delay.max / 1e6 });
    delay.reset();
  }, SAMPLE_INTERVAL_MS).unref();

  let requests = 0;
  return (path, res) => {
    requests += 1;
    const request = requests;
    const begin = performance.now();
    const mark: MarkDelivery = (event) => write({ event, request, path, ms: performance.now() - begin });
    mark('begin');
    res.once('finish', () => mark('finish'));
    res.once('close', () => mark('close'));
    return mark;
  };
}
