/*
 * Keeps scheme privileges and handlers in maps, and lets a test request an address as a page
 * would.
 */
import type { Protocol, SchemeAnswer, SchemePrivileges, SchemeRequest } from '../desktop.ts';

type Handler = (request: SchemeRequest) => SchemeAnswer | Promise<SchemeAnswer>;

export class MemoryProtocol implements Protocol {
  readonly privileges = new Map<string, SchemePrivileges>();
  readonly #handlers = new Map<string, Handler>();

  registerSchemesAsPrivileged(schemes: { scheme: string; privileges: SchemePrivileges }[]): void {
    for (const { scheme, privileges } of schemes) this.privileges.set(scheme, privileges);
  }

  handle(scheme: string, handler: Handler): void {
    this.#handlers.set(scheme, handler);
  }

  /** What a page gets when it requests this address. */
  async fetch(url: string, method = 'GET'): Promise<SchemeAnswer> {
    const handler = this.#handlers.get(new URL(url).protocol.slice(0, -1));
    return handler ? handler({ method, url }) : { status: 404, headers: {}, body: null };
  }
}
