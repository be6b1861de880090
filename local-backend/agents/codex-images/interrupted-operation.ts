// The Codex tool may have made a picture when the application ends, before anything shows it. Whoever asks for the same once
// more gets that one: its user has paid for it.
import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import {
  equalJson,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { createLockMarkerRecovery, markerSnapshot } from '../../processes/lock-markers.ts';
import {
  imageIdsOf,
  keptOutput,
  type OperationPlaces,
  type OperationRecord,
  operationPlaces,
  readOperationRecord,
} from './operation-record.ts';

export interface InterruptedPicture {
  readonly path: string;
  readonly itemId: string;
  /** Somebody keeps the picture now: nobody else is to take it. */
  forget(): void;
}

interface Asked {
  readonly projectId: string;
  readonly request: JsonObject;
  readonly conditioning: readonly unknown[];
}

const OPERATION_FOLDER = /^codex-image-([0-9a-f-]{36})$/i;

const markerOf = ({ folder }: OperationPlaces): string => join(folder, 'at-work.lock');
const markers = (places: OperationPlaces) => createLockMarkerRecovery(markerOf(places), randomUUID());

/** Names this process as the one that is at the operation. Nothing while another one is, else how to end that. */
export const holdOperation = (places: OperationPlaces): (() => void) | undefined =>
  markers(places).claim(markerOf(places));

/** Whoever was at it is gone, and has told nobody what became of it. */
export function isInterrupted(places: OperationPlaces): boolean {
  const seen = markerSnapshot(markerOf(places));
  return seen !== undefined && markers(places).stale(seen);
}

export async function takeInterrupted(
  storage: Pick<ProjectFileStorage, 'roots'>,
  repository: { getAsset(projectId: string, assetId: string): Promise<unknown> },
  { exports }: OperationPlaces,
  asked: Asked,
): Promise<InterruptedPicture | undefined> {
  const { projectId } = asked;
  for (const name of readdirSync(exports)) {
    const [, operationId] = OPERATION_FOLDER.exec(name) ?? [];
    const places = operationId && operationPlaces(storage, projectId, operationId);
    if (!places || !isInterrupted(places)) continue;
    const record = readOperationRecord(places);
    const path = record && isAsked(record, asked) ? keptOutput(places, record) : undefined;
    // The application may also have ended just after the picture had come onto the canvas.
    if (!path || (await repository.getAsset(projectId, imageIdsOf(operationId).assetId))) continue;
    const forget = holdOperation(places);
    if (forget) return { path, itemId: textOf(objectOf(listOf(record?.outputs)[0]).itemId), forget };
  }
  return undefined;
}

/** Where its result was to be placed doesn't matter: the canvas may have changed since. */
const isAsked = (record: OperationRecord, { projectId, request, conditioning }: Asked): boolean =>
  record.projectId === projectId &&
  !record.recovery &&
  equalJson({ ...objectOf(record.request), position: null }, { ...request, position: null }) &&
  equalJson(record.conditioning, conditioning);
