import { http } from '../base/http.ts';
import type { Environment } from '../base/userEnvironment.ts';

/** What runs on this machine is asked directly: no proxy can reach it. */
const thisMachine = ['localhost', '127.0.0.1', '::1', '[::1]'];

/** Sends all requests through the proxy that the usual variables name. Returns a function that undoes it. */
export function setProxyFromEnvironment(environment: Environment): () => void {
  const read = (name: string) => environment[name.toLowerCase()] || environment[name];
  const addressOf = (name: string) => {
    const address = read(name);
    return address && !address.includes('://') ? `http://${address}` : address;
  };
  const addresses = { HTTP_PROXY: addressOf('HTTP_PROXY'), HTTPS_PROXY: addressOf('HTTPS_PROXY') };
  if (!addresses.HTTP_PROXY && !addresses.HTTPS_PROXY) return () => {};
  return http.setGlobalProxyFromEnv({
    ...addresses,
    NO_PROXY: [read('NO_PROXY'), ...thisMachine].filter(Boolean).join(),
  });
}
