// Several files of the project, taken out of the program in one archive.

export interface ArchivedFile {
  name: string;
  read(): Promise<Blob>;
}

/** What Windows allows in no name. */
const FORBIDDEN = /[\\/:*?"<>|\p{Cc}]/gu;
/** The rights of a file, and the system whose archives have names that every program reads. */
const ATTRIBUTES = 0o100644 * 0x10000;
const UNIX = 3;

/** Nothing of a name that no system takes. */
export const plainFileName = (name: string): string =>
  name.replaceAll(FORBIDDEN, '_').replace(/(?<![ .])[ .]+$/, '');

/** Without one of its files there is no archive. Media are compressed already: they are stored as they are. */
export async function fileArchive(files: readonly ArchivedFile[]): Promise<Blob> {
  const { Zip, ZipPassThrough } = await import('fflate');
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let failure: Error | null = null;
  const archive = new Zip((error, chunk) => {
    failure ??= error;
    if (chunk) chunks.push(chunk as Uint8Array<ArrayBuffer>);
  });
  const check = () => {
    if (failure) throw failure;
  };
  try {
    for (const { name, read } of files) {
      const entry = Object.assign(new ZipPassThrough(name), { os: UNIX, attrs: ATTRIBUTES });
      const content = await read();
      archive.add(entry);
      for await (const chunk of content.stream()) {
        entry.push(chunk);
        check();
      }
      entry.push(new Uint8Array(), true);
      check();
    }
    archive.end();
    check();
    return new Blob(chunks, { type: 'application/zip' });
  } catch (error) {
    archive.terminate();
    throw error;
  }
}

/** What several cards are called alike gets a number. */
export function distinctNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  return names.map((name) => {
    const [, stem = name, ending = ''] = /^(.*?)(\.[a-z0-9]{1,8})?$/i.exec(name) ?? [];
    let distinct = name;
    for (let count = 2; taken.has(distinct.toLowerCase()); count += 1)
      distinct = `${stem} (${count})${ending}`;
    taken.add(distinct.toLowerCase());
    return distinct;
  });
}
