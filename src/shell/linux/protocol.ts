/*
 * Connects the application's schemes with the handlers that serve them. Schemes are announced to
 * the host and remembered, so that `restore` can announce them to a new one. Handlers stay in this
 * process: the host passes each request to `answer`, which picks one by scheme.
 */
import type { Protocol, SchemeAnswer, SchemePrivileges, SchemeRequest } from '../desktop.ts';
import type { SchemeReply } from '../linux-host/protocol.ts';
import type { HostProcess } from './hostProcess.ts';

type Handler = (request: SchemeRequest) => SchemeAnswer | Promise<SchemeAnswer>;

const notFound: SchemeAnswer = { status: 404, headers: {}, body: null };

/** Answers the requests of pages to the application's own schemes. */
export class LinuxProtocol implements Protocol {
  readonly #host: HostProcess;
  readonly #privileges = new Map<string, SchemePrivileges>();
  readonly #handlers = new Map<string, Handler>();

  constructor(host: HostProcess) {
    this.#host = host;
  }

  registerSchemesAsPrivileged(schemes: { scheme: string; privileges: SchemePrivileges }[]): void {
    // A scheme registered twice keeps the later privileges. The call of `restore` then announces
    // the whole list, earlier schemes included.
    for (const { scheme, privileges } of schemes) this.#privileges.set(scheme, privileges);
    this.restore();
  }

  handle(scheme: string, handler: Handler): void {
    this.#handlers.set(scheme, handler);
  }

  restore(): void {
    for (const [scheme, privileges] of this.#privileges) this.#host.tell('addScheme', scheme, privileges);
  }

  async answer(request: SchemeRequest): Promise<SchemeReply> {
    // `URL` gives the protocol with its colon, as in `app:`, while handlers are stored under
    // `app`. A scheme without a handler gets the 404.
    const handler = this.#handlers.get(new URL(request.url).protocol.slice(0, -1));
    const { status, headers, body } = handler ? await handler(request) : notFound;
    // The bytes travel as base64 text; a null body stays null.
    return { status, headers, body: body && Buffer.from(body).toString('base64') };
  }
}
