// What Windows would tell of the machine that an update is tried on.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { RunningProcess } from '../../desktop/release/installation-processes.ts';
import { createWindowsReleaseTrust } from '../../desktop/release/trust/release-trust.ts';
import { inspectAs } from './publisher.ts';

export interface Scenario {
  feedUrl: string;
  /** The folder of the maker's certificate. */
  maker: string;
  extractorSha256: Readonly<Record<string, string>>;
  /** Whether the user agrees to quit for the update. */
  quits: boolean;
  /** The new version ends without ever showing anything. */
  newVersionFails?: boolean;
  /** The process that installs the update stops for ever after its first rename. */
  stopsInSwap?: boolean;
}

export const readScenario = (userData: string): Scenario =>
  JSON.parse(readFileSync(join(userData, 'scenario.json'), 'utf8'));

export const trustOf = ({ maker }: Scenario, installedExecutable: string) =>
  createWindowsReleaseTrust({ installedExecutable, inspect: inspectAs(maker) });

/** A program of the stand-ins runs in Node: its path is the first argument. */
export async function readProcesses(): Promise<RunningProcess[]> {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const [, path = ''] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
        return path.endsWith('.exe') ? [{ pid: Number(pid), path }] : [];
      } catch {
        return [];
      }
    });
}

/** Of the stage that a process works in. */
export const userDataOf = (stage: string): string => dirname(dirname(stage));
