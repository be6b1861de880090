// The only file that knows SQLite. A database lives in memory and leaves it as the bytes of a whole image.
import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite';
import { calculates } from './calculating-schema.ts';
import type { PayloadFiles } from './payload-files.ts';

export type Row = Record<string, unknown>;

export class ProjectDatabase {
  readonly #db: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  readonly #changes = new Map<string, number>();
  /** As long as nothing was written since: a save's image is what the next write falls back to. */
  #image: Uint8Array | undefined;
  #beside: ProjectDatabase | undefined;
  /** Where the bodies lie that rows only refer to; for code that is given nothing but the database. */
  payloadFiles: PayloadFiles | undefined;

  /**
   * Opens an image, or an empty database. Damage may show only at a later query. The image may be a stranger's: nothing
   * in it that runs by itself is left.
   */
  constructor(bytes?: Uint8Array) {
    // Loaded with the first database: listing projects goes without the engine, and must not pay for it.
    const sqlite = process.getBuiltinModule('node:sqlite');
    this.#db = new sqlite.DatabaseSync(':memory:');
    try {
      this.#db.exec('PRAGMA trusted_schema = OFF');
      if (bytes) this.#load(bytes);
      this.#db.exec('PRAGMA foreign_keys = ON');
    } catch (error) {
      this.#db.close();
      throw error;
    }
  }

  #load(bytes: Uint8Array): void {
    this.#statements.clear();
    this.#db.deserialize(withoutWriteAheadLog(bytes));
    removeForeignParts(this.#db);
    refuseCalculated(this.#db);
  }

  /**
   * Looks at an image without taking it over. The database in which it does so is kept for the next one: fresh memory costs far
   * more than the look itself.
   */
  examine<T>(bytes: Uint8Array, look: (db: ProjectDatabase) => T): T {
    this.#beside ??= new ProjectDatabase();
    try {
      this.#beside.#load(bytes);
      return look(this.#beside);
    } catch (error) {
      this.#closeBeside();
      throw error;
    }
  }

  #closeBeside(): void {
    this.#beside?.close();
    this.#beside = undefined;
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#db.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  get<R = Row>(sql: string, ...values: SQLInputValue[]): R | undefined {
    if (sql.includes('RETURNING')) this.#countChange((table) => sql.includes(table));
    return this.#statement(sql).get(...values) as R | undefined;
  }

  all<R = Row>(sql: string, ...values: SQLInputValue[]): R[] {
    if (sql.includes('RETURNING')) this.#countChange((table) => sql.includes(table));
    return this.#statement(sql).all(...values) as R[];
  }

  run(sql: string, ...values: SQLInputValue[]): { changes: number; lastInsertRowid: number } {
    const { changes, lastInsertRowid } = this.#statement(sql).run(...values);
    if (changes) this.#countChange((table) => sql.includes(table));
    return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) };
  }

  /** Runs statements that take no values and answer nothing. */
  exec(sql: string): void {
    this.#db.exec(sql);
    this.#countChange();
  }

  /**
   * Another number whenever the table may have changed, so that what was read of it needs no second look. Sees the
   * changes that `run`, `exec` and a rollback make.
   */
  changesTo(table: string): number {
    const count = this.#changes.get(table) ?? 0;
    this.#changes.set(table, count);
    return count;
  }

  #countChange(concerns = (_table: string) => true): void {
    this.#image = undefined;
    for (const [table, count] of this.#changes) if (concerns(table)) this.#changes.set(table, count + 1);
  }

  get inTransaction(): boolean {
    return this.#db.isTransaction;
  }

  /** Commits what `work` wrote, or rolls it back and passes the failure on. Joins a transaction already open. */
  transaction<T>(work: () => T): T {
    if (this.inTransaction) return work();
    this.#db.exec('BEGIN');
    try {
      const answer = work();
      this.#db.exec('COMMIT');
      return answer;
    } catch (error) {
      if (this.inTransaction) this.exec('ROLLBACK');
      throw error;
    }
  }

  /** The whole image, which its receivers leave as it is. Taken outside a transaction, or it may miss what that wrote. */
  serialize(): Uint8Array {
    if (this.inTransaction) return this.#db.serialize();
    this.#image ??= this.#db.serialize();
    return this.#image;
  }

  /** For a database that may rest long: its image is as large as itself. The next one is made when it is needed. */
  forgetImage(): void {
    this.#image = undefined;
    this.#closeBeside();
  }

  close(): void {
    this.#statements.clear();
    this.forgetImage();
    this.#db.close();
  }
}

/** SQLite goes by this text alone, which it always begins in the same way; the columns beside it may say anything. */
const FOREIGN = `sql <> '' AND NOT (sql GLOB 'CREATE TABLE *' OR sql GLOB 'CREATE INDEX *'
  OR sql GLOB 'CREATE UNIQUE INDEX *')`;
const REMOVABLE = `(sql GLOB 'CREATE TRIGGER *' OR sql GLOB 'CREATE VIEW *')`;

/** Of all tables and indexes together; Fabrio's own need a twentieth. */
const MOST_SCHEMA_TEXT = 500_000;

/**
 * Fabrio's databases have tables and indexes only. A trigger could hold up every write for ever, and a view stand where a
 * table belongs; a virtual table can't be removed without running it.
 */
function removeForeignParts(db: DatabaseSync): void {
  const { size } = db.prepare('SELECT total(length(sql)) AS size FROM sqlite_schema').get() as {
    size: number;
  };
  if (size > MOST_SCHEMA_TEXT) throw new Error('project_database_corrupt');
  const found = db.prepare(`SELECT min(${REMOVABLE}) AS removable FROM sqlite_schema WHERE ${FOREIGN}`).get();
  if (found?.removable === null) return;
  if (found?.removable !== 1) throw new Error('project_database_corrupt');
  db.enableDefensive(false);
  db.exec(`PRAGMA writable_schema = ON;
    DELETE FROM sqlite_schema WHERE ${FOREIGN};
    PRAGMA writable_schema = RESET`);
  db.enableDefensive(true);
}

/** Told by its schema alone, before anything is read. */
function refuseCalculated(db: DatabaseSync): void {
  const texts = db.prepare("SELECT sql FROM sqlite_schema WHERE sql <> ''").all();
  if (texts.some(({ sql }) => calculates(String(sql)))) throw new Error('project_database_corrupt');
}

/** An outside tool may leave a file in write-ahead mode, which no database in memory can have. */
function withoutWriteAheadLog(bytes: Uint8Array): Uint8Array {
  if (bytes[18] !== 2 && bytes[19] !== 2) return bytes;
  const copy = Uint8Array.from(bytes);
  copy[18] = 1;
  copy[19] = 1;
  return copy;
}
