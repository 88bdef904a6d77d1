const requestTimeoutMs = 10_000;

/** Refuses redirects, which could lead anywhere. With `etag` the server answers 304 when nothing has changed. */
export const requestContent = (url: URL, fetch: typeof globalThis.fetch, etag?: string | null): Promise<Response> =>
  fetch(url, {
    redirect: 'error',
    signal: AbortSignal.timeout(requestTimeoutMs),
    ...(etag && { headers: { 'If-None-Match': etag } }),
  });

/** Stops reading as soon as it is too much, whatever the server has announced. */
export async function readBodyWithLimit(response: Response, maxBytes: number, label: string): Promise<Buffer> {
  const tooLarge = () => new Error(`${label} 过大`);
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    throw tooLarge();
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    length += chunk.length;
    // Leaving the loop cancels the stream.
    if (length > maxBytes) throw tooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function parseClientVersion(version: string): number[] {
  if (!/^\d+\.\d+\.\d+$/.test(version)) throw new Error(`无效客户端版本：${version}`);
  return version.split('.').map(Number);
}

export function isClientVersionAtLeast(current: string, minimum: string): boolean {
  const [have, need] = [parseClientVersion(current), parseClientVersion(minimum)];
  const index = have.findIndex((number, place) => number !== need[place]);
  return index === -1 || have[index]! > need[index]!;
}
