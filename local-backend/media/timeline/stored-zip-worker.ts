// Writes one archive on a thread of its own, and ends.
import { workerData } from 'node:worker_threads';
import { type StoredZipPlan, writeStoredZip } from './stored-zip.ts';

export interface StoredZipWork {
  readonly destination: number;
  readonly plan: StoredZipPlan;
}

const { destination, plan } = workerData as StoredZipWork;
writeStoredZip(destination, plan);
