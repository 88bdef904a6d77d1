/**
 * Preloaded into the application: redirects its requests to WeChat and to model providers on the internet to the fake
 * ones on this machine.
 */
const fetchFromAnywhere = globalThis.fetch;
const { VANTREL_TEST_PROVIDER_URL: provider, VANTREL_TEST_ILINK_URL: ilink } = process.env;

globalThis.fetch = (address, options) => {
  const { hostname, pathname, search } = new URL(String(address));
  const fake = hostname.endsWith('.weixin.qq.com') ? ilink : provider;
  return fetchFromAnywhere(fake ? fake + pathname + search : address, options);
};
