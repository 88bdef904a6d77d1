/**
 * Tells the pet that something happened in WPS, and never to which document. Runs in the browser that WPS brings along,
 * which may be old.
 */

const heartbeatIntervalMs = 30000;
/** So many events may wait for a pet that is away. */
const waitingLimit = 60;
/** What the sandbox of WPS has in place of the user's home. */
const sandboxHome = '/Library/Containers/com.kingsoft.wpsoffice.mac/Data';

/** By event of WPS: what to tell the pet. @type {Record<string, string>} */
const followed = {};
let isFollowing = false;

/** WPS calls it when it has loaded the add-in. */
function OnAddinLoad() {
  try {
    if (!isFollowing) follow();
  } catch (_error) {
    // WPS goes on as if nothing of ours was there.
  }
  return true;
}

/** @param {Record<string, string>} events */
// biome-ignore lint/correctness/noUnusedVariables: The script of each component calls it.
function tellPet(events) {
  Object.assign(followed, events);
  OnAddinLoad();
}

function follow() {
  const home = findHome();
  if (home === undefined) return;
  const report = reporter(home);
  isFollowing = true;
  report('runtime.connected');
  setInterval(() => report('runtime.heartbeat'), heartbeatIntervalMs);
  addEventListener('beforeunload', () => report('runtime.disconnected'));
  for (const [name, happening] of Object.entries(followed)) {
    try {
      // The published types know only the events of Writer.
      Application.ApiEvent.AddApiEventListener(/** @type {'DocumentAfterSave'} */ (name), (...details) =>
        report(happening, details),
      );
    } catch (_error) {
      // This WPS does not know that event.
    }
  }
}

/** WPS may name the user's home or that of its sandbox. */
function findHome() {
  const home = Application.Env.GetHomePath().replace(/\/+$/, '');
  return [home, home + sandboxHome].find((place) => Application.FileSystem.Exists(bridgeIn(place)));
}

/** @param {string} home */
const bridgeIn = (home) => `${home}/.vantrel-pal/wps-integration-v1/bridge.json`;

/** @param {string} home @returns {(type: string, details?: unknown[]) => void} */
function reporter(home) {
  const files = Application.FileSystem;
  const bridge = JSON.parse(files.readAsBinaryString(bridgeIn(home)));
  const source = {
    application: 'wps',
    extensionVersion: bridge.extensionVersion,
    hostVersion: bridge.hostVersion,
    installationId: bridge.installationId,
    instanceId: newId(),
  };
  const runtimeSession = newId();
  /** @type {string[]} */
  const written = [];
  let sequence = 0;
  return (happening, details = []) => {
    try {
      // Nobody has read for a long time.
      const [oldest = ''] = written;
      if (written.length === waitingLimit && files.Exists(oldest)) return;
      // Whether a save went well is the only thing said with yes or no.
      const type =
        happening === 'document.save' ? `${happening}.${details.includes(false) ? 'failed' : 'succeeded'}` : happening;
      sequence += 1;
      const eventId = newId();
      const event = {
        schemaVersion: 1,
        eventId,
        semanticKey: newId(),
        source,
        session: { sessionId: type.startsWith('runtime.') ? runtimeSession : newId() },
        sequence,
        occurredAt: new Date().toISOString(),
        type,
        outcome: happening === 'document.save' ? type.split('.')[2] : null,
      };
      const path = `${home}/.vantrel-pal/wps-runtime-outbox/event-${eventId}.json`;
      files.writeAsBinaryString(path, JSON.stringify(event));
      written.push(path);
      if (written.length > waitingLimit) written.shift();
    } catch (_error) {
      // One piece of news less.
    }
  };
}

function newId() {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}
