/** Tells the pet that downloads and visits begin and end, and never what they are. */

const heartbeatMinutes = 0.5;
/** While the pet cannot be reached. */
const retryMinutes = 2;
/** From one page of a site to the next the visit goes on. */
const pageChangeMs = 2000;
const outcomes = { succeeded: 'succeeded', failed: 'failed', cancelled: 'cancelled', ended: 'unknown' };

const newId = () => crypto.randomUUID().replaceAll('-', '');
const instanceId = newId();
const connectionSession = newId();
let sequence = 0;
let host;

/** An open connection keeps this worker alive. */
function connect() {
  const port = chrome.runtime.connectNative('com.vantrel.pal.browser');
  host = port;
  port.onDisconnect.addListener(() => {
    // Whoever does not look at it gets it into the list of errors.
    void chrome.runtime.lastError;
    host = undefined;
    void chrome.alarms.create('heart', { periodInMinutes: retryMinutes });
  });
  void chrome.alarms.create('heart', { periodInMinutes: heartbeatMinutes });
  report('runtime.connected');
}

/** `sessionId` is what a beginning and its end have in common. */
function report(type, sessionId = connectionSession) {
  if (!host) connect();
  sequence += 1;
  host.postMessage({
    schemaVersion: 1,
    extensionVersion: chrome.runtime.getManifest().version,
    instanceId,
    sessionId,
    sequence,
    occurredAt: new Date().toISOString(),
    type,
    outcome: outcomes[type.split('.')[1]] ?? null,
    semanticKey: newId(),
  });
}

/* ---------------------------------------------------------------- downloads */

const downloads = new Map();

function downloadBegins(id) {
  downloads.set(id, newId());
  report('download.started', downloads.get(id));
}

chrome.downloads.onCreated.addListener(({ id, state }) => {
  // The browser also remembers old ones.
  if (state === 'in_progress') downloadBegins(id);
});

chrome.downloads.onChanged.addListener(({ id, state, error }) => {
  if (!state) return;
  if (state.current === 'in_progress') {
    downloadBegins(id);
    return;
  }
  const sessionId = downloads.get(id);
  if (!downloads.delete(id)) return;
  const isUsersWish = error?.current?.startsWith('USER_');
  if (state.current === 'complete') report('download.succeeded', sessionId);
  else report(isUsersWish ? 'download.cancelled' : 'download.failed', sessionId);
});

/* -------------------------------------------------------------------- sites */

const visits = new Map();

/** Each open page of a site holds a port with the name of the site's slot. */
chrome.runtime.onConnect.addListener((page) => {
  const slot = page.name;
  let visit = visits.get(slot);
  if (!visit) {
    visit = { sessionId: newId(), pages: 0 };
    visits.set(slot, visit);
    report('site.started', visit.sessionId);
  }
  clearTimeout(visit.end);
  visit.pages += 1;
  page.onDisconnect.addListener(() => {
    visit.pages -= 1;
    if (visit.pages) return;
    visit.end = setTimeout(() => {
      visits.delete(slot);
      report('site.ended', visit.sessionId);
    }, pageChangeMs);
  });
});

const readSites = async () => (await chrome.storage.local.get({ sites: {} })).sites;

/** Without a port number a pattern would fit every one. */
function patternOf(origin) {
  const { protocol, hostname, port } = new URL(origin);
  return `${protocol}//${hostname}:${port || (protocol === 'https:' ? 443 : 80)}/*`;
}

let watching = Promise.resolve();

/** Lays the scripts into the sites that the user has chosen. One change after the other. */
function watchSites() {
  watching = watching.then(async () => {
    const scripts = Object.entries(await readSites()).map(([slot, origin]) => ({
      id: slot,
      js: [`${slot}.js`],
      matches: [patternOf(origin)],
      runAt: 'document_start',
    }));
    await chrome.scripting.unregisterContentScripts();
    if (scripts.length) await chrome.scripting.registerContentScripts(scripts);
  });
  return watching;
}

chrome.storage.local.onChanged.addListener(watchSites);

/** The browser has a switch of its own for each site. */
chrome.permissions.onRemoved.addListener(async () => {
  const sites = await readSites();
  for (const [slot, origin] of Object.entries(sites)) {
    if (!(await chrome.permissions.contains({ origins: [`${origin}/*`] }))) delete sites[slot];
  }
  await chrome.storage.local.set({ sites });
});

/* -------------------------------------------------------------------- start */

chrome.alarms.onAlarm.addListener(() => report('runtime.heartbeat'));
// An update forgets the scripts.
chrome.runtime.onInstalled.addListener(watchSites);
// Whoever listens is started together with the browser.
chrome.runtime.onStartup.addListener(() => {});
connect();
