// The page's own database. It may be missing, full or switched off: whoever uses it does without then.

/** Opens the database when it is first asked for; answers nothing where there is none. */
export function createPageDatabase(
  factory: IDBFactory | undefined,
  name: string,
  create: (database: IDBDatabase) => void,
): () => Promise<IDBDatabase | undefined> {
  let opening: Promise<IDBDatabase | undefined> | null = null;
  return () => {
    // After a failure the next call tries again: what is typed for hours should not go without a copy.
    const forget = () => {
      opening = null;
    };
    opening ??= new Promise<IDBDatabase | undefined>((resolve) => {
      try {
        const request = factory?.open(name, 1);
        if (!request) {
          resolve(undefined);
          return;
        }
        request.onupgradeneeded = () => create(request.result);
        request.onerror = () => {
          forget();
          resolve(undefined);
        };
        request.onblocked = () => resolve(undefined);
        request.onsuccess = () => {
          const database = request.result;
          database.onversionchange = () => {
            database.close();
            forget();
          };
          database.onclose = forget;
          resolve(database);
        };
      } catch {
        resolve(undefined);
      }
    });
    return opening;
  };
}

export function databaseAnswer<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
