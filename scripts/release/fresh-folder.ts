import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** Fills a folder that is empty or not there yet. When that fails, it is so again, and the next try can begin. */
export async function fillFreshFolder<Result>(folder: string, fill: () => Promise<Result>): Promise<Result> {
  const wasThere = existsSync(folder);
  if (wasThere && readdirSync(folder).length > 0) throw new Error(`${folder} is not empty.`);
  try {
    return await fill();
  } catch (error) {
    if (!wasThere) rmSync(folder, { recursive: true, force: true });
    else for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true, force: true });
    throw error;
  }
}
