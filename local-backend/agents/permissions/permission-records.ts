// Reads the record of what agents were allowed and refused: a folder of files, each with a line of JSON for an event.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type {
  PermissionRecord,
  PermissionRecords,
} from '../../../config/contracts/agents/permission-records.ts';
import { isFiniteNumber, isObject, parsedJson } from '../../../config/contracts/json-values.ts';
import { optionalNames } from '../../files/optional-file.ts';

/** By name they are in the order of their time. */
const SEGMENT = /^\d{4}-\d\d-\d\d-\d{8}\.jsonl$/;
const RETENTION_DAYS = 30;
const DAY_MS = 86_400_000;
const MAX_BYTES = 4 * 1024 ** 2;
const SHOWN = 30;

/** It lies beside the configuration of the desktop, where no agent can write. */
export function createPermissionRecords(configurationFile: string, now: () => number = Date.now) {
  const directory = join(dirname(configurationFile), 'workspace-permission-audit');
  return Object.freeze({
    recent(): PermissionRecords {
      const oldest = now() - RETENTION_DAYS * DAY_MS;
      const events: PermissionRecord[] = [];
      const segments = optionalNames(directory).filter((name) => SEGMENT.test(name));
      for (const segment of segments.sort().reverse()) {
        if (events.length === SHOWN) break;
        const lines = readFileSync(join(directory, segment), 'utf8').split('\n').reverse();
        // A line that was cut off is none.
        const records = lines.map(parsedJson).filter(isRecord);
        events.push(...records.filter(({ at }) => at >= oldest).slice(0, SHOWN - events.length));
      }
      return { retentionDays: RETENTION_DAYS, maxBytes: MAX_BYTES, directory, events };
    },
  });
}

const isRecord = (value: unknown): value is PermissionRecord => isObject(value) && isFiniteNumber(value.at);
