import { baseUrlProblem } from '../../shared/safeAddresses.ts';
import type { ActiveProvider } from '../base/providerRequest.ts';

const id = 'e2e-local';
const model = 'e2e-model';

/** In development runs a provider on this machine can take the place of the active one, so that tests chat without a key. */
export function resolveE2ELocalProvider(
  testSwitches: Readonly<Record<string, string | undefined>>,
): ActiveProvider | null {
  const { VANTREL_E2E_LOCAL_PROVIDER_URL: address = '' } = testSwitches;
  if (!isLocalAddress(address)) return null;
  const baseURL = new URL(address).href.replace(/\/$/, '');
  return { id, format: 'openai', baseURL, model, apiKey: 'e2e-placeholder', internalE2EFixture: true };
}

const isLocalAddress = (address: string) => !baseUrlProblem(address) && new URL(address).protocol === 'http:';

export function isLocalProvider(choice: {
  providerId: string;
  baseURL: string;
  model: string;
  internalE2EFixture?: boolean;
}): boolean {
  const { providerId, baseURL, internalE2EFixture = false } = choice;
  return internalE2EFixture && providerId === id && choice.model === model && isLocalAddress(baseURL);
}
