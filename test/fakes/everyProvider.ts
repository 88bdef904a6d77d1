/**
 * Loaded into the application before its own program: whatever it asks of a
 * model provider on the internet reaches the fake one on this machine.
 */
const fetchFromAnywhere = globalThis.fetch;
const provider = process.env.VANTREL_TEST_PROVIDER_URL;

globalThis.fetch = (address, options) =>
  fetchFromAnywhere(provider ? provider + new URL(String(address)).pathname : address, options);
