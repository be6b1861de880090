// Small pictures from one start to the next. Without the database they are made again.
export interface StoredThumbnail {
  key: string;
  blob: Blob;
  createdAt: number;
}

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
  let opening: Promise<IDBDatabase | undefined> | null = null;

  function openThumbnailDatabase(): Promise<IDBDatabase | undefined> {
    opening ??= new Promise<IDBDatabase | undefined>((resolve) => {
      try {
        const request = factory?.open(NAME, 1);
        if (!request) {
          resolve(undefined);
          return;
        }
        request.onupgradeneeded = () => {
          request.result.createObjectStore(STORE, { keyPath: 'key' }).createIndex(INDEX, INDEX);
        };
        request.onerror = () => resolve(undefined);
        request.onblocked = () => resolve(undefined);
        request.onsuccess = () => {
          const database = request.result;
          database.onversionchange = () => {
            database.close();
            opening = null;
          };
          resolve(database);
        };
      } catch {
        resolve(undefined);
      }
    });
    return opening;
  }

  return Object.freeze<ThumbnailDatabase>({
    async read(key) {
      try {
        const database = await openThumbnailDatabase();
        const record = database && (await answer(database.transaction(STORE).objectStore(STORE).get(key)));
        const blob = (record as StoredThumbnail | undefined)?.blob;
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
        const store = database.transaction(STORE, 'readwrite').objectStore(STORE);
        store.put({ key, blob, createdAt: Date.now() } satisfies StoredThumbnail);
        const surplus = (await answer(store.count())) - maxRecords;
        if (surplus > 0) await dropOldest(store.index(INDEX), surplus);
      } catch {
        // The picture is made again when it is next needed.
      }
    },
  });
}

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

function answer<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
