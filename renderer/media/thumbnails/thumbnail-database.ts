// Small pictures from one start to the next. Without the database they are made again.
import { createPageDatabase, databaseAnswer } from '../../persistence/page-database.ts';

export interface StoredThumbnail {
  key: string;
  blob: Blob;
  createdAt: number;
}

/**
 * Neither method rejects when the database fails: `read` then answers undefined, as for a key it
 * doesn't have, and `store` just ends.
 */
export interface ThumbnailDatabase {
  read(key: string): Promise<Blob | undefined>;
  store(key: string, blob: Blob): Promise<void>;
}

const NAME = 'fabrio-canvas-thumbnails-v1';
const STORE = 'frames';
const INDEX = 'createdAt';
const MAX_BYTES = 600_000;
const MAX_RECORDS = 2000;

export function createThumbnailDatabase(
  factory: IDBFactory | undefined,
  maxRecords = MAX_RECORDS,
): ThumbnailDatabase {
  const openThumbnailDatabase = createPageDatabase(factory, NAME, (database) => {
    // The index sorts the records by age, which is what `dropOldest` walks along.
    database.createObjectStore(STORE, { keyPath: 'key' }).createIndex(INDEX, INDEX);
  });

  return Object.freeze<ThumbnailDatabase>({
    async read(key) {
      try {
        const database = await openThumbnailDatabase();
        const record =
          database && (await databaseAnswer(database.transaction(STORE).objectStore(STORE).get(key)));
        const blob = (record as StoredThumbnail | undefined)?.blob;
        // An empty blob counts as not found, so that the picture is made again.
        return blob && blob.size > 0 ? blob : undefined;
      } catch {
        return undefined;
      }
    },
    async store(key, blob) {
      if (blob.size === 0 || blob.size > MAX_BYTES) return;
      try {
        const database = await openThumbnailDatabase();
        if (!database) return;
        // Writing, counting and dropping share one transaction, so the count includes the new
        // record. Waiting for anything but its own requests in between would let the transaction
        // close.
        const store = database.transaction(STORE, 'readwrite').objectStore(STORE);
        store.put({ key, blob, createdAt: Date.now() } satisfies StoredThumbnail);
        // With 2000 records and a new key the count is 2001, and one goes. Writing a key again
        // replaces its record and adds none.
        const surplus = (await databaseAnswer(store.count())) - maxRecords;
        if (surplus > 0) await dropOldest(store.index(INDEX), surplus);
      } catch {
        // The picture is made again when it is next needed.
      }
    },
  });
}

/**
 * Goes from the oldest record upwards. The cursor comes once more after the last deletion, finds
 * `left` at 0 and ends the promise; running out of records ends it too.
 */
function dropOldest(index: IDBIndex, count: number): Promise<void> {
  return new Promise((resolve, reject) => {
    let left = count;
    const request = index.openCursor();
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const cursor = request.result;
      if (!cursor || left === 0) {
        resolve();
        return;
      }
      left -= 1;
      cursor.delete();
      cursor.continue();
    };
  });
}
