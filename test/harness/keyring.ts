import { execFile, spawn } from 'node:child_process';
import { on } from 'node:events';
import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import type { VirtualScreen } from '../../scripts/virtualScreen.mjs';

/** Locks the keyring, as after a login without a password. Nothing asks for that before `startPrompter`. */
export async function lockKeyring({ environment }: VirtualScreen): Promise<void> {
  const call = ['/org/freedesktop/secrets', 'org.freedesktop.Secret.Service.Lock'];
  const keyring = 'array:objpath:/org/freedesktop/secrets/collection/login';
  const send = ['--session', '--print-reply', '--dest=org.freedesktop.secrets', ...call, keyring];
  await promisify(execFile)('dbus-send', send, { env: environment });
}

/** Unlocks it as a login does, over the daemon's control socket. */
export async function unlockKeyring({ folder, runtime }: VirtualScreen): Promise<void> {
  const password = await readFile(join(folder, 'keyring-password'));
  const [credentials, header, unlock] = [1, 12, 1];
  const message = Buffer.alloc(credentials + header);
  message.writeUInt32BE(header + password.length, 1);
  message.writeUInt32BE(unlock, 5);
  message.writeUInt32BE(password.length, 9);
  const socket = connect(join(runtime, 'keyring/control'));
  socket.write(Buffer.concat([message, password]));
  const answer = await buffer(socket);
  if (answer.length !== 8 || answer.readUInt32BE(4) !== 0)
    throw new Error(`The keyring stays locked: ${answer.toString('hex')}`);
}

/** From now on the system asks for the password of a locked keyring. `putAway` cancels the question. */
export async function startPrompter({ environment }: VirtualScreen) {
  const program = spawn('gjs', [join(import.meta.dirname, '../fakes/prompter.js')], {
    env: environment,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const said = on(createInterface(program.stdout), 'line');
  await said.next();
  return { asks: () => said.next(), putAway: () => void program.kill() };
}
