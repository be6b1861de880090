// The exports that run, one for each clip editor's card: how far each is, and how it is ended. ffmpeg notes its progress in a file.
import { readFile } from 'node:fs/promises';

export interface RunningExport {
  readonly stop: AbortController;
  /** Once a film or a sound is being made. */
  made?: { readonly notes: string; readonly seconds: number };
}

export function createRunningExports() {
  const running = new Map<string, RunningExport>();
  return Object.freeze({
    async run<Answer>(key: string, work: (own: RunningExport) => Promise<Answer>): Promise<Answer> {
      const own: RunningExport = { stop: new AbortController() };
      running.set(key, own);
      try {
        return await work(own);
      } finally {
        if (running.get(key) === own) running.delete(key);
      }
    },
    /** From 0 to 1; nothing while it isn't known. */
    async progress(key: string): Promise<number | undefined> {
      const made = running.get(key)?.made;
      const notes = made && (await readFile(made.notes, 'utf8').catch(() => ''));
      const [, micros] = notes?.match(/.*^out_time_us=(\d+)$/ms) ?? [];
      return made && micros ? Math.min(1, Number(micros) / 1e6 / made.seconds) : undefined;
    },
    stop(key: string): boolean {
      const own = running.get(key);
      own?.stop.abort(new Error('clip_export_cancelled'));
      return own !== undefined;
    },
  });
}
