/**
 * Plugin that runs inside DeepSeek Harness. It tells the desktop pet what the sessions do, never what about, and serves
 * the small pet in the page. An error in here must never reach DeepSeek Harness. It is bundled into one file, which
 * begins with its `observerDefinition`.
 */

import type { IncomingMessage, ServerResponse } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { bridgeEndpoint, dshWebPetIds, webPetAssetEndpoint } from '../../../shared/dshBridge.ts';
import { Bridge } from './bridge.ts';
import { type HostContext, type ObserverDefinition, type ProjectionRegistry, quietly } from './host.ts';
import { Pages } from './pages.ts';
import { PhaseDirector } from './phases.ts';
import { nativePetProjection, projectionKey } from './projection.ts';
import { Reporter } from './reporter.ts';

declare const observerDefinition: ObserverDefinition;

export const name = 'vantrel-agent-runtime-observer';
export const inject = ['webServer'];

export function apply(context: HostContext): void {
  quietly(() => observe(context));
}

function observe(context: HostContext): void {
  const { env } = process;
  const home = join(homedir(), '.vantrel-pal');
  const now = () => Date.now();
  const phases = new PhaseDirector();
  const pages = new Pages(phases, now);
  const reporter = new Reporter({
    outbox: env.VANTREL_AGENT_RUNTIME_OUTBOX || join(home, 'agent-runtime-outbox'),
    integration: observerDefinition.integration,
    phases,
    now,
  });
  const bridge = new Bridge({
    ...observerDefinition,
    tokenPath: env.VANTREL_DSH_BRIDGE_TOKEN_PATH || join(home, 'agent-runtime-dsh-token'),
    assets: new URL('./assets/', import.meta.url),
    phases,
    pages,
    reporter,
    now,
  });
  quietly(() => reporter.tellRuntime('runtime.connected'));

  let projections: ProjectionRegistry | undefined;
  quietly(() => {
    return context.inject?.(['sessionProjections'], (inner) => {
      quietly(() => {
        const registry = inner.sessionProjections;
        registry.register(nativePetProjection(now));
        projections = registry;
        const forget = () => {
          if (projections === registry) projections = undefined;
        };
        return inner.effect(() => forget, 'vantrel: clear native pet projection registry');
      });
    });
  });

  const serve = (
    label: string,
    path: string,
    answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>,
  ) => {
    const handler = (request: IncomingMessage, response: ServerResponse) => {
      quietly(async () => {
        response.on('error', () => {});
        request.on('error', () => {});
        await answer(request, response).catch(() => response.destroy());
      });
    };
    quietly(() =>
      context.effect(() => {
        try {
          return context.webServer.register({ kind: 'exact', path, handler });
        } catch {
          return () => {};
        }
      }, label),
    );
  };
  serve('vantrel: active bridge handshake', bridgeEndpoint, (request, response) => bridge.answer(request, response));
  for (const id of dshWebPetIds) {
    serve(`vantrel: browser pet asset ${id}`, `${webPetAssetEndpoint}/${id}.webp`, (request, response) =>
      bridge.answerPicture(id, request, response),
    );
  }

  quietly(() =>
    context.on('session/event', (session, event) => {
      quietly(() => {
        let projected: unknown;
        try {
          projected = projections?.snapshot(session)?.values?.[projectionKey];
        } catch {
          // The event itself is enough.
        }
        return reporter.tellEvent(session, event, projected);
      });
    }),
  );
}
