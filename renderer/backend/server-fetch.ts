import { failure } from '../../config/contracts/failure.ts';

/** `fetch`, except that it says so when the server can't be reached. */
export async function serverFetch(url: string, options: RequestInit): Promise<Response> {
  try {
    return await fetch(url, options);
  } catch (error) {
    if (!(error instanceof TypeError)) throw error;
    throw failure('local_backend_unreachable', {}, { cause: error });
  }
}
